import {
  type AudioCapturePageBridge,
  type CapturePreparation,
  createCaptureError,
  PREPARE_WINDOW_MESSAGE,
  PREPARED_WINDOW_MESSAGE,
} from '#shared';
import { getAudioSession } from '../getAudioSession';
import type { AudioSession } from '../session/audioSession';
import { type NativeCaptureBridge, openNativeCaptureInput } from './nativeCaptureInput';

const PREPARE_TIMEOUT_MS = 5000;

/** Sends a capture its port, by way of the page's own window. */
const prepare: NativeCaptureBridge['prepare'] = (grant, port) =>
  new Promise((resolve, reject) => {
    const timer = setTimeout(() => settle(createCaptureError('capture-prepare-timeout')), PREPARE_TIMEOUT_MS);
    function settle(error?: unknown) {
      clearTimeout(timer);
      window.removeEventListener('message', hear);
      if (error === undefined) resolve();
      else reject(error);
    }
    function hear({ source, data }: MessageEvent<(CapturePreparation & { type?: unknown }) | null>) {
      if (source !== window || data?.type !== PREPARED_WINDOW_MESSAGE || data.leaseId !== grant.leaseId)
        return;
      if (data.ok) return settle();
      const { code = 'capture-failed', message = 'Capture preparation failed' } = data.error ?? {};
      settle(createCaptureError(code, message));
    }
    window.addEventListener('message', hear);
    try {
      window.postMessage({ type: PREPARE_WINDOW_MESSAGE, grant }, location.origin, [port]);
    } catch (error) {
      settle(error);
    }
  });

/** Gives the page's session the sound of other programs, where there is a desktop that has it. Answers how to end it. */
export function installNativeAudioCaptureProvider(
  desktop: AudioCapturePageBridge | null | undefined,
  session: Pick<AudioSession, 'setNativeInputProvider'> = getAudioSession(),
): () => void {
  if (!desktop) return () => {};
  const bridge: NativeCaptureBridge = { ...desktop, prepare };
  session.setNativeInputProvider({
    openInput: (request) => openNativeCaptureInput({ bridge, ...request }),
    cancel: desktop.cancelOpen,
    async isAvailable(selection) {
      if (selection.type !== 'application') return true;
      const { available, applications } = await desktop.list();
      return (
        available &&
        applications.some(({ applicationToken }) => applicationToken === selection.applicationToken)
      );
    },
  });
  return () => session.setNativeInputProvider(null);
}
