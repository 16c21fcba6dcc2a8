import type { RendererFeatureFrame } from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';
import type { AudioSessionStatus } from '../../audio/session/audioSessionStatus';
import type { SceneMotionSnapshot } from '../runtime/sceneMotionState';

/** What a surface knows of its source; another page's source tells only a part of it. */
export type SourceStatus = Partial<AudioSessionStatus>;

/** One frame of a picture that follows another page: what to draw, and where that page's source stands. */
export interface ExternalFrameState {
  readonly featureFrame: RendererFeatureFrame;
  readonly status: SourceStatus | null;
  readonly clockMode: string;
  /** Seconds. */
  readonly time: number;
  readonly deltaTime: number;
  readonly frameSequence?: number | null;
  readonly frameIdentity?: string | null;
  readonly frameCreatedAtMs?: number;
  /** The other page's motion, to be applied in place of this one's own. */
  readonly sceneSnapshot?: SceneMotionSnapshot | null;
}

type FrameIdentity = string | number;

/** By what time a frame moves the picture on, and whether it does at all. */
export interface ClockReading {
  readonly status: SourceStatus | null;
  readonly clockMode: string;
  readonly time: number;
  readonly deltaTime: number;
  readonly frameSequence: number | null;
  readonly frameIdentity: FrameIdentity | null;
  readonly shouldAdvance: boolean;
}

/** The page's own sound sets the time; the session keeps the clock. */
export function createSessionFrameClock(audioSession: Pick<AudioSession, 'getStatus' | 'readClockSnapshot'>) {
  return {
    kind: 'session' as const,
    read: ({ elapsedSeconds }: { elapsedSeconds: number }): ClockReading => ({
      status: audioSession.getStatus(),
      ...audioSession.readClockSnapshot(elapsedSeconds),
      frameSequence: null,
      frameIdentity: null,
      shouldAdvance: true,
    }),
  };
}

function readExternalFrameIdentity({
  frameIdentity,
  frameSequence,
  frameCreatedAtMs,
}: ExternalFrameState): FrameIdentity | null {
  if (typeof frameIdentity === 'string') return frameIdentity;
  return frameSequence ?? (Number.isFinite(frameCreatedAtMs) ? `created:${frameCreatedAtMs}` : null);
}

/** Time passes only when another frame arrives from elsewhere. */
export function createExternalFrameClock() {
  let appliedIdentity: FrameIdentity | null = null;
  let appliedTime: number | null = null;

  function measureStep({ time, deltaTime }: ExternalFrameState): number {
    const isForward = appliedTime !== null && Number.isFinite(time) && time >= appliedTime;
    return isForward ? time - appliedTime! : deltaTime;
  }

  return {
    kind: 'external-frame' as const,
    get hasAppliedFrame() {
      return appliedTime !== null;
    },
    read({ externalFrameState: frame }: { externalFrameState: ExternalFrameState | null }): ClockReading {
      if (!frame) {
        return {
          status: null,
          clockMode: 'external-hold',
          time: appliedTime ?? 0,
          deltaTime: 0,
          frameSequence: null,
          frameIdentity: null,
          shouldAdvance: false,
        };
      }
      const frameIdentity = readExternalFrameIdentity(frame);
      const shouldAdvance = frameIdentity === null || frameIdentity !== appliedIdentity;
      return {
        status: frame.status,
        clockMode: frame.clockMode,
        time: frame.time,
        deltaTime: shouldAdvance ? measureStep(frame) : 0,
        frameSequence: frame.frameSequence ?? null,
        frameIdentity,
        shouldAdvance,
      };
    },
    commit({ frameIdentity, time }: { frameIdentity: FrameIdentity | null; time: number }) {
      appliedIdentity = frameIdentity;
      appliedTime = Number.isFinite(time) ? time : null;
    },
    reset() {
      appliedIdentity = null;
      appliedTime = null;
    },
  };
}
