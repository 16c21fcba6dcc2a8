import type { LiveInputSelection } from './liveInputSelection';

export const AUDIO_SOURCE_KINDS = Object.freeze({ file: 'file', live: 'live' } as const);
export type AudioSourceKind = 'file' | 'live';

export const AUDIO_SOURCE_PHASES = Object.freeze({
  empty: 'empty',
  loading: 'loading',
  ready: 'ready',
  active: 'active',
  paused: 'paused',
  starting: 'starting',
  ended: 'ended',
  stopped: 'stopped',
  error: 'error',
} as const);
export type AudioSourcePhase = keyof typeof AUDIO_SOURCE_PHASES;

const PHASES_OF_SOUND: ReadonlySet<AudioSourcePhase | undefined> = new Set([
  'loading',
  'ready',
  'starting',
  'active',
]);

/** Whether there is a sound, or one is about to begin. */
export const isSoundUnderWay = (phase: AudioSourcePhase | undefined) => PHASES_OF_SOUND.has(phase);

export const AUDIO_SOURCE_EVENTS = Object.freeze({
  select: 'select',
  fileLoadStarted: 'file-load-started',
  fileLoadReady: 'file-load-ready',
  filePlayStarted: 'file-play-started',
  filePaused: 'file-paused',
  fileEnded: 'file-ended',
  fileStopped: 'file-stopped',
  fileError: 'file-error',
  fileTimelineChanged: 'file-timeline-changed',
  liveStarting: 'live-starting',
  liveActive: 'live-active',
  liveStopped: 'live-stopped',
  liveError: 'live-error',
  reset: 'reset',
} as const);
export type AudioSourceEventType = (typeof AUDIO_SOURCE_EVENTS)[keyof typeof AUDIO_SOURCE_EVENTS];

/** The selection that a live session is capturing right now. */
type AudioLiveCapture = LiveInputSelection;

/**
 * Which source the page is on, how far it has come, and which source instance and timeline its analysis
 * belongs to: a new `sessionId` or `timelineRevision` means that earlier analysis no longer applies.
 */
export interface AudioSourceSession {
  readonly kind: AudioSourceKind;
  readonly phase: AudioSourcePhase;
  /** 0 before the first source; every new source instance takes the next number. */
  readonly sessionId: number;
  /** Counts the seeks of the current file; 0 for live input. */
  readonly timelineRevision: number;
  /** Why the session ended, stopped or failed. */
  readonly terminalReason: string | null;
  readonly liveCapture: AudioLiveCapture | null;
}

/** Something that happened to a source; what it concerns is named by `sessionId`, so that late news is dropped. */
export interface AudioSourceEvent {
  readonly type: AudioSourceEventType;
  readonly kind?: AudioSourceKind;
  readonly phase?: AudioSourcePhase;
  readonly sessionId?: number;
  readonly timelineRevision?: number;
  readonly reason?: string;
  readonly capture?: AudioLiveCapture | null;
}

const INITIAL: AudioSourceSession = Object.freeze({
  kind: 'file',
  phase: 'empty',
  sessionId: 0,
  timelineRevision: 0,
  terminalReason: null,
  liveCapture: null,
});

export function createAudioSourceSession(): AudioSourceSession {
  return { ...INITIAL };
}

export function cloneAudioSourceSession(session: AudioSourceSession): AudioSourceSession {
  return { ...session, liveCapture: session.liveCapture && { ...session.liveCapture } };
}

/** Two records that say the same; both are small, and hold only texts and numbers. */
export function areAudioSourceSessionsEqual(a: AudioSourceSession, b: AudioSourceSession): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

const asRevision = (value: unknown) => Math.max(0, Math.floor(Number(value) || 0));

/** The session after an event: a new record when something changed, else the very same one. */
export function reduceAudioSourceSession(
  session: AudioSourceSession | null | undefined,
  event: AudioSourceEvent | null | undefined,
): AudioSourceSession {
  const current = session ?? INITIAL;
  if (!event) return current;

  const open = (
    kind: AudioSourceKind,
    phase: AudioSourcePhase,
    timelineRevision = 0,
  ): AudioSourceSession => ({
    ...INITIAL,
    kind,
    phase,
    sessionId: asRevision(current.sessionId) + 1,
    timelineRevision,
  });
  const update = (kind: AudioSourceKind, change: Partial<AudioSourceSession>): AudioSourceSession => {
    const concerned =
      current.kind === kind && Number.isFinite(event.sessionId) && event.sessionId === current.sessionId;
    if (!concerned) return current;
    const fields = Object.keys(change) as (keyof AudioSourceSession)[];
    return fields.some((field) => change[field] !== current[field]) ? { ...current, ...change } : current;
  };
  const endReason = (fallback: string) => event.reason || fallback;

  switch (event.type) {
    case 'select': {
      const kind = event.kind === 'live' ? 'live' : 'file';
      if (kind === current.kind) return current;
      return kind === 'live'
        ? open(kind, event.phase ?? 'ready')
        : open(kind, event.phase ?? 'empty', asRevision(event.timelineRevision));
    }
    case 'file-load-started':
      return open('file', 'loading');
    case 'live-starting':
      return open('live', 'starting');
    case 'file-load-ready':
      return update('file', { phase: 'ready', terminalReason: null });
    case 'file-play-started':
      return update('file', { phase: 'active', terminalReason: null });
    case 'file-paused':
      return update('file', { phase: 'paused' });
    case 'file-ended':
      return update('file', { phase: 'ended', terminalReason: endReason('natural') });
    case 'file-stopped':
      return update('file', { phase: 'stopped', terminalReason: endReason('stopped') });
    case 'file-error':
      return update('file', { phase: 'error', terminalReason: endReason('error') });
    case 'file-timeline-changed':
      return update('file', { timelineRevision: current.timelineRevision + 1 });
    case 'live-active':
      return update('live', {
        phase: 'active',
        terminalReason: null,
        liveCapture: event.capture ? { ...event.capture } : null,
      });
    case 'live-stopped':
      return update('live', { phase: 'stopped', terminalReason: endReason('stopped'), liveCapture: null });
    case 'live-error':
      return update('live', { phase: 'error', terminalReason: endReason('error'), liveCapture: null });
    case 'reset':
      return createAudioSourceSession();
    default:
      return current;
  }
}
