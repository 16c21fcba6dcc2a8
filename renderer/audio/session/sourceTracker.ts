import {
  type AudioSourceEvent,
  type AudioSourceEventType,
  type AudioSourceKind,
  type AudioSourcePhase,
  type AudioSourceSession,
  createAudioSourceSession,
  reduceAudioSourceSession,
} from '#engine';

/**
 * Fences one source operation that has to wait: it is over as soon as the session's kind, phase or id is
 * another, or all was reset: so a later request silently wins over an earlier one.
 */
export interface SourceRequest {
  readonly kind: AudioSourceKind;
  readonly phase: AudioSourcePhase;
  readonly sessionId: number;
  /** Sessions are numbered anew after every reset. */
  readonly resets: number;
}

const SILENT_PHASES: readonly AudioSourcePhase[] = ['empty', 'loading', 'stopped', 'error'];

/** Keeps the page's one source session; nothing else changes it. */
export function createSourceTracker({
  onAnalysisVoid,
}: {
  /** What was analysed so far no longer applies, for the given reason. */
  readonly onAnalysisVoid: (reason: AudioSourceEventType) => void;
}) {
  const listeners = new Set<() => void>();
  let session = createAudioSourceSession();
  let fileTimelineRevision = 0;
  let resets = 0;

  function notify(): void {
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch (error) {
        console.error('[audio-session] A source listener failed.', error);
      }
    }
  }

  function transition(event: AudioSourceEvent): AudioSourceSession {
    const previous = session;
    session = reduceAudioSourceSession(previous, event);
    if (session === previous) return session;
    // Whoever seeks during a pause still sees the last sound, until there is a new one.
    const hasMoved = session.timelineRevision !== previous.timelineRevision && session.phase !== 'paused';
    if (session.sessionId !== previous.sessionId || hasMoved || SILENT_PHASES.includes(session.phase))
      onAnalysisVoid(event.type);
    if (session.kind === 'file') fileTimelineRevision = session.timelineRevision;
    notify();
    return session;
  }

  return {
    read: () => session,
    /** The timeline revision of the latest file session, given back when files are chosen again. */
    readFileTimelineRevision: () => fileTimelineRevision,
    notify,
    transition,
    /** An event that concerns the session as it is now. */
    report(type: AudioSourceEventType, fields: Partial<AudioSourceEvent> = {}): AudioSourceSession {
      return transition({ sessionId: session.sessionId, ...fields, type });
    },
    begin(type: 'file-load-started' | 'live-starting', phase: AudioSourcePhase): SourceRequest {
      const { kind, sessionId } = transition({ type });
      return { kind, phase, sessionId, resets };
    },
    isCurrent: (request: SourceRequest) =>
      session.kind === request.kind &&
      session.phase === request.phase &&
      session.sessionId === request.sessionId &&
      resets === request.resets,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    reset(): void {
      resets += 1;
      transition({ type: 'reset' });
      fileTimelineRevision = 0;
    },
  };
}

export type SourceTracker = ReturnType<typeof createSourceTracker>;
