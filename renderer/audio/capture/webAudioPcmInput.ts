/*
 * Wraps an audio node as an input that goes once from opened through preparing to prepared, and
 * from anywhere to closed. Planning a start only reads the clock and works at any time, while
 * start, resume, pause and end throw until `prepare` has stored its capture. Disposal, stopping
 * and the abort signal all share one path, which runs only once.
 */
import {
  createPcmInputFormat,
  type PcmInputBoundary,
  type PcmInputConnection,
  type PcmInputPreparation,
  type PreparedPcmInput,
} from '#engine';
import { nextWebAudioPcmFrame, scheduledFrame } from './audioFrames';
import { type AudioPcmCapture, createAudioPcmCapture } from './audioPcmCapture';

const CONNECTION: PcmInputConnection = Object.freeze({ recycleMode: 'transfer' });

function readFrame(boundary: PcmInputBoundary | undefined): number {
  if (boundary?.type !== 'scheduled-frame' || !Number.isSafeInteger(boundary.frame) || boundary.frame < 0)
    throw new TypeError('Web Audio requires a scheduled frame boundary');
  return boundary.frame;
}

/**
 * Offers a node of the page's audio graph to the analysis. Opening it starts nothing: only `prepare` puts a
 * tap on the audio thread, and every later command names a frame of the audio clock.
 */
export function openWebAudioPcmInput({
  context,
  source,
  endTime,
  signal,
  recover,
  createCapture = createAudioPcmCapture,
}: {
  readonly context: BaseAudioContext;
  readonly source: AudioNode;
  /** When the source is known to end, in seconds of the context's time. */
  readonly endTime?: number | null;
  readonly signal?: AbortSignal;
  readonly recover?: PreparedPcmInput['recover'];
  readonly createCapture?: typeof createAudioPcmCapture;
}): PreparedPcmInput {
  // An aborted signal fires no further event, so the listener added below would never hear of it.
  signal?.throwIfAborted();
  const format = createPcmInputFormat({ sampleRate: context.sampleRate, channelCount: 2 });
  let phase: 'opened' | 'preparing' | 'prepared' | 'closed' = 'opened';
  let capture: AudioPcmCapture | null = null;
  let startFrame = 0;
  let disposed = false;

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    phase = 'closed';
    signal?.removeEventListener('abort', dispose);
    capture?.dispose();
  }
  signal?.addEventListener('abort', dispose);

  function prepared(): AudioPcmCapture {
    if (phase !== 'prepared' || !capture) throw new Error('PCM input is not prepared');
    return capture;
  }

  async function prepare({ epoch, pcmPort, onEvent }: PcmInputPreparation): Promise<void> {
    if (phase !== 'opened') throw new Error('PCM input cannot be prepared again');
    try {
      if (epoch.sampleRate !== format.sampleRate || epoch.channelCount !== format.channelCount)
        throw new TypeError('PCM input epoch format changed');
      phase = 'preparing';
      const created = await createCapture({
        context,
        source,
        configuration: epoch,
        pcmPort,
        signal,
        onEvent(event) {
          if (!disposed) onEvent(event);
        },
      });
      // While the capture was being made, `dispose` may have run and found nothing to release. The
      // newcomer must then be disposed of here, or nobody would hold it any more.
      if (disposed) {
        created.dispose();
        throw new Error('PCM input preparation was cancelled');
      }
      capture = created;
      phase = 'prepared';
    } catch (error) {
      dispose();
      throw error;
    }
  }

  return {
    format,
    connection: CONNECTION,
    prepare,
    planStart() {
      const frame = nextWebAudioPcmFrame(context);
      const boundary = scheduledFrame(frame);
      // Without the small allowance, 1.1 s at 48000 Hz comes out just above 52800 and would be
      // rounded up to 52801.
      if (endTime === undefined || endTime === null) return { boundary };
      return {
        boundary,
        // A whole frame comes back from seconds as a trace more than itself.
        endBoundary: scheduledFrame(Math.max(frame, Math.ceil(endTime * context.sampleRate - 1e-3))),
      };
    },
    start(boundary) {
      const tap = prepared();
      // Remembered for `end`, which may not fall before the latest start or resume.
      startFrame = readFrame(boundary);
      tap.start({ contextFrame: startFrame });
    },
    resume(boundary) {
      const tap = prepared();
      startFrame = readFrame(boundary);
      tap.resume({ contextFrame: startFrame });
    },
    pause(boundary) {
      // Without a boundary, undefined is handed on instead of a frame; `end` does the same.
      prepared().pause(boundary && { contextFrame: readFrame(boundary) });
    },
    end(boundary) {
      prepared().end(boundary && { contextFrame: Math.max(startFrame, readFrame(boundary)) });
    },
    stop: dispose,
    dispose,
    // Before there is a capture the spread adds nothing. Its own fields replace a `phase` of the
    // same name, but never `livenessTimeMs`, which comes last.
    readProgress: () => ({ phase, ...capture?.read(), livenessTimeMs: context.currentTime * 1000 }),
    recover,
  };
}
