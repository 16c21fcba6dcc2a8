import { PCM_LOAN_FRAMES } from '#engine';

/** The audio thread renders this many frames at a time, and takes commands only in between. */
const QUANTUM_FRAMES = 128;

const toQuantumEdge = (frame: number) => Math.ceil(frame / QUANTUM_FRAMES) * QUANTUM_FRAMES;

/** An absolute frame of the page's audio clock. */
interface ScheduledFrame {
  readonly type: 'scheduled-frame';
  readonly frame: number;
}

export const scheduledFrame = (frame: number): ScheduledFrame => ({ type: 'scheduled-frame', frame });

/**
 * The frame at which sound and its analysis can begin or end together: on a quantum's edge, and far enough
 * ahead that every command arrives before it. Devices that take more than a block at once need longer.
 */
export function nextWebAudioPcmFrame({
  currentTime,
  sampleRate,
  baseLatency = 0,
}: Pick<BaseAudioContext, 'currentTime' | 'sampleRate'> & { readonly baseLatency?: number }): number {
  // Rounded, since the clock's whole frames come back from seconds as 47999.99… or 48000.00….
  const now = Math.round(currentTime * sampleRate);
  const lead = Math.max(PCM_LOAN_FRAMES, toQuantumEdge(baseLatency * sampleRate));
  return toQuantumEdge(now) + lead;
}
