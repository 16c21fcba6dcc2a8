/*
 * Ties a few diagnostic functions to each session from outside, so the session object itself
 * needn't carry them.
 */
import type { ProgramSession } from './contract';

/** What only diagnostics ask of a session. */
interface SessionDetails {
  readonly readClientHandle: () => string | null;
  readonly resetTimings: () => void;
}

/**
 * Keyed weakly: an entry doesn't keep its session alive.
 */
const details = new WeakMap<ProgramSession, SessionDetails>();

export function rememberSession(session: ProgramSession, own: SessionDetails): void {
  details.set(session, own);
}

export function detailsOf(session: ProgramSession): SessionDetails | undefined {
  return details.get(session);
}
