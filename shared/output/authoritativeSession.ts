/*
 * Reduces a loosely typed session record to a snapshot with fixed fields. Texts pass through
 * `normalizeStatusText`, and flags become strict booleans.
 */
import { normalizeStatusText } from './statusFields';

/** The session between the operator's window and the output stage, as one process sees it. */
export interface AuthoritativeSessionSnapshot {
  readonly mode: string | null;
  readonly sessionKind: string | null;
  readonly transportKind: string | null;
  readonly pathKind: string | null;
  readonly fallbackActive: boolean;
  readonly failureReason: string | null;
  readonly helperSessionRequested: boolean;
  readonly helperRunning: boolean;
}

/**
 * Every input may be missing or of any type. A flag holds only when it is exactly true, so 1 or
 * "true" gives false. `mode` and `sessionKind` always carry the same value, both read from
 * `authoritativeSessionMode`.
 */
export function buildOutputAuthoritativeSessionSnapshot(session: {
  readonly authoritativeSessionMode?: unknown;
  readonly transportKind?: unknown;
  readonly pathKind?: unknown;
  readonly failureReason?: unknown;
  readonly externalHelperSessionRequested?: unknown;
  readonly runsInHelperProcess?: unknown;
  readonly fallbackActive?: unknown;
}): AuthoritativeSessionSnapshot {
  const mode = normalizeStatusText(session.authoritativeSessionMode);
  return {
    mode,
    sessionKind: mode,
    transportKind: normalizeStatusText(session.transportKind),
    pathKind: normalizeStatusText(session.pathKind),
    fallbackActive: session.fallbackActive === true,
    failureReason: normalizeStatusText(session.failureReason),
    helperSessionRequested: session.externalHelperSessionRequested === true,
    helperRunning: session.runsInHelperProcess === true,
  };
}
