import {
  AUDIO_CAPTURE_CHANNELS,
  type AudioCapturePageBridge,
  type CaptureGrant,
  type CaptureSourceList,
  type CaptureStateSnapshot,
  createCaptureError,
  PREPARE_WINDOW_MESSAGE,
  PREPARED_WINDOW_MESSAGE,
} from '#shared';
import type { PageShell } from '#shell/page';
import { connectContract } from './connectContract';

/** The page's way to the sound of other programs. Ports can't be handed to a bridge, so they come by the window. */
export function createAudioCapturePageBridge(
  page: Pick<PageShell, 'invoke' | 'send' | 'sendWithPorts' | 'subscribe' | 'onReconnect'>,
): AudioCapturePageBridge {
  const channels = connectContract(page, AUDIO_CAPTURE_CHANNELS);

  async function ask(operation: string, argument: unknown = null): Promise<unknown> {
    const reply = await channels.command({ operation, argument });
    if (reply?.ok === true) return reply.value;
    const { code = 'capture-failed', message = 'Audio capture request failed' } = reply?.error ?? {};
    throw createCaptureError(code, message);
  }

  window.addEventListener('message', ({ source, data, ports }) => {
    if (source !== window || data?.type !== PREPARE_WINDOW_MESSAGE || ports.length !== 1) return;
    page.sendWithPorts((AUDIO_CAPTURE_CHANNELS.prepare as { tells: string }).tells, [data.grant], ports);
  });
  channels.subscribePrepared((preparation) =>
    window.postMessage({ ...preparation, type: PREPARED_WINDOW_MESSAGE }, location.origin),
  );

  // The samples leave the page as its own line does: with one the other was cut, and nobody could be told.
  const listeners = new Set<(snapshot: CaptureStateSnapshot) => void>();
  let newest: CaptureStateSnapshot | null = null;
  const tell = (snapshot: CaptureStateSnapshot) => {
    newest = snapshot;
    for (const listener of [...listeners]) listener(snapshot);
  };
  channels.subscribeState(tell);
  page.onReconnect(() => newest && tell({ ...newest, phase: 'faulted', reason: 'pcm-port-closed' }));

  return {
    list: () => ask('list') as Promise<CaptureSourceList>,
    open: (request) => ask('open', request) as Promise<CaptureGrant>,
    start: (grant) => ask('start', grant),
    stop: (grant) => ask('stop', grant),
    cancelOpen: (requestId) => ask('cancel', requestId),
    subscribe(listener) {
      // One for each time, so that whoever ends theirs ends no other's.
      const own: typeof listener = (snapshot) => listener(snapshot);
      listeners.add(own);
      return () => void listeners.delete(own);
    },
  };
}
