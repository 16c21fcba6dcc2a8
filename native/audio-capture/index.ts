import { listAudioProcesses } from './audioProcesses';
import type { AudioProcessRecord, CaptureAvailability, CaptureTarget, NativeCapture } from './contract';
import { askSoundServer, type SoundServerState } from './soundServer';
import { createSoundServerCapture } from './soundServerCapture';

export type * from './contract';

/** While something is captured, it is known at all times what is played, and nobody has to wait for an answer. */
let followed: SoundServerState | null = null;

export function getNativeCaptureAvailability(): CaptureAvailability {
  // The records here are of the kind that macOS gives.
  if (process.platform !== 'linux' || process.env.TESSEL_PLATFORM === 'win32')
    return { available: false, reason: 'unsupported' };
  try {
    if (!followed) askSoundServer();
    return { available: true };
  } catch {
    return { available: false, reason: 'sound-server-unavailable' };
  }
}

export function discoverNativeAudioProcesses(): AudioProcessRecord[] {
  return listAudioProcesses(followed ?? askSoundServer());
}

export function createNativeCapture(target: CaptureTarget): NativeCapture {
  return createSoundServerCapture(target, (state) => {
    followed = state;
  });
}
