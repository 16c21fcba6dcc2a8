import type { DesktopUpdatePhase, UpdateDownloadProgress } from '#shared';
import type { DesktopUpdateReadyRecord } from './readyRecord';
import type { VerifiedReleaseCatalog } from './release/releaseCatalog';
import { CLOCK_SKEW_MS } from './release/trustStore';
import type { DesktopUpdateSelection } from './updateSelection';

interface ComingInstaller {
  readonly phase: 'downloading' | 'verifying';
  readonly progress: UpdateDownloadProgress | null;
}

/** How far the installer of the selected version has come. */
type Installer =
  /** It is due once no output works. */
  | { readonly phase: 'waiting-for-safe-output' }
  | ComingInstaller
  | { readonly phase: 'ready-to-install'; readonly record: DesktopUpdateReadyRecord };

/** What is known of updates and what is to be done about them. Everything that people are told follows from it. */
interface UpdateLifecycleState {
  /** What the maker allowed last. */
  readonly authorization: VerifiedReleaseCatalog['authorization'] | null;
  /** What that means for this build. */
  readonly selection: DesktopUpdateSelection | null;
  readonly checkedAtMs: number | null;
  /** The maker is being asked; null once there is an answer. */
  readonly check: {
    /** Somebody who has asked for it also wants what it finds. */
    readonly mayDownload: boolean;
    /** People see nothing of one that begins beside a download. */
    readonly isShown: boolean;
  } | null;
  /** Null: nobody wants it, or it isn't to be had. */
  readonly installer: Installer | null;
  /** Counts the downloads. What an earlier one reports is not heard. */
  readonly generation: number;
  /** What comes only when people ask: the version that they have cancelled, or any, since one could not be installed. */
  readonly leftToPeople: 'nothing' | 'this-version' | 'every-version';
  /** What has failed last, until something is tried again. */
  readonly error: string | null;
  readonly installRecoveryRequired: boolean;
  readonly installObstacle: string | null;
}

export type UpdateLifecycleEvent =
  | {
      readonly type: 'started';
      /** What the last installation has left. */
      readonly after: Pick<UpdateLifecycleState, 'installRecoveryRequired' | 'leftToPeople'>;
    }
  | { readonly type: 'check-wanted'; readonly byPeople?: boolean; readonly mayDownload: boolean }
  | {
      readonly type: 'checked';
      readonly authorization: VerifiedReleaseCatalog['authorization'];
      readonly selection: DesktopUpdateSelection;
      readonly atMs: number;
      readonly isOutputSafe: boolean;
    }
  | { readonly type: 'check-failed'; readonly error: string }
  | { readonly type: 'output-began' | 'output-ended' }
  | { readonly type: 'cancelled' }
  | {
      readonly type: 'progressed';
      readonly generation: number;
      readonly progress: UpdateDownloadProgress;
    }
  | { readonly type: 'downloaded'; readonly generation: number }
  | { readonly type: 'ready'; readonly generation: number; readonly record: DesktopUpdateReadyRecord }
  /** Without an error it has only come to nothing. */
  | { readonly type: 'download-failed'; readonly generation: number; readonly error: string | null }
  | { readonly type: 'start-tried'; readonly obstacle: string | null }
  | { readonly type: 'install-failed' };

export const NO_UPDATES_KNOWN: UpdateLifecycleState = Object.freeze({
  authorization: null,
  selection: null,
  checkedAtMs: null,
  check: null,
  installer: null,
  generation: 0,
  leftToPeople: 'nothing',
  error: null,
  installRecoveryRequired: false,
  installObstacle: null,
});

const WAITING: Installer = { phase: 'waiting-for-safe-output' };
const isWaiting = (installer: Installer | null) => installer?.phase === WAITING.phase;
const isComing = (installer: Installer | null): installer is ComingInstaller =>
  installer !== null && 'progress' in installer;

/** The download that is wanted, also once its installer is ready; null without one. */
export const readDownload = ({ installer, generation }: UpdateLifecycleState): number | null =>
  installer === null || isWaiting(installer) ? null : generation;

export const readReady = ({ installer }: UpdateLifecycleState): DesktopUpdateReadyRecord | null =>
  installer && 'record' in installer ? installer.record : null;

export const readProgress = ({ installer }: UpdateLifecycleState): UpdateDownloadProgress | null =>
  isComing(installer) ? installer.progress : null;

/** A download is the greatest news, and then what has failed. */
export function readPhase({ installer, error, check, selection }: UpdateLifecycleState): DesktopUpdatePhase {
  if (isComing(installer)) return installer.phase;
  if (error !== null) return 'error';
  if (check?.isShown) return 'checking';
  return installer?.phase ?? selection?.phase ?? 'idle';
}

/** Whether the maker has allowed the selected installer only just now. */
export function isAuthorized({ authorization, selection }: UpdateLifecycleState, atMs: number): boolean {
  const target = selection?.nativeTarget;
  if (!authorization || !target) return false;
  const { issuedAt, expiresAt, verifiedAt, disabledNativeTargetIds } = authorization;
  return (
    atMs >= Date.parse(issuedAt) - CLOCK_SKEW_MS &&
    atMs < Date.parse(expiresAt) &&
    Math.abs(atMs - Date.parse(verifiedAt)) <= CLOCK_SKEW_MS &&
    !disabledNativeTargetIds.includes(target.targetId)
  );
}

/** Whoever asks while a check runs waits for its answer. */
function wantCheck(state: UpdateLifecycleState, mayDownload: boolean): UpdateLifecycleState {
  const { check } = state;
  if (check) return { ...state, check: { ...check, mayDownload: check.mayDownload || mayDownload } };
  return { ...state, error: null, check: { mayDownload, isShown: !isComing(state.installer) } };
}

function wantInstaller(
  state: UpdateLifecycleState,
  { isOutputSafe, atMs }: { readonly isOutputSafe: boolean; readonly atMs: number },
): UpdateLifecycleState {
  const isThere = readDownload(state) !== null;
  if (isThere || !state.selection?.nativeTarget || state.leftToPeople !== 'nothing') return state;
  if (!isOutputSafe) return { ...state, installer: WAITING };
  if (!isAuthorized(state, atMs)) return { ...state, installer: null };
  const installer = { phase: 'downloading', progress: null } as const;
  return { ...state, installer, generation: state.generation + 1 };
}

function followCatalog(
  state: UpdateLifecycleState,
  { authorization, selection, atMs }: Extract<UpdateLifecycleEvent, { type: 'checked' }>,
): UpdateLifecycleState {
  const known = { ...state, error: null, check: null, authorization, selection, checkedAtMs: atMs };
  if (selection.nativeTarget?.targetId !== state.selection?.nativeTarget?.targetId) {
    const leftToPeople = state.leftToPeople === 'this-version' ? 'nothing' : state.leftToPeople;
    return { ...known, installer: null, leftToPeople };
  }
  const ready = readReady(state);
  if (!ready) return known;
  const { revision: acceptedIndexRevision, verifiedAt } = authorization;
  const record = Object.freeze({ ...ready, acceptedIndexRevision, verifiedAt });
  return { ...known, installer: { phase: 'ready-to-install', record } };
}

/** What doesn't fit the moment leaves the very same state. */
export function reduceUpdateLifecycle(
  state: UpdateLifecycleState,
  event: UpdateLifecycleEvent,
): UpdateLifecycleState {
  if ('generation' in event && event.generation !== readDownload(state)) return state;
  const { check, installer, leftToPeople } = state;
  switch (event.type) {
    case 'started':
      return wantCheck({ ...state, ...event.after }, true);
    case 'check-wanted': {
      const asked = { ...state, leftToPeople: 'nothing', installObstacle: null } as const;
      return wantCheck(event.byPeople ? asked : state, event.mayDownload);
    }
    case 'checked': {
      const next = followCatalog(state, event);
      return check?.mayDownload ? wantInstaller(next, event) : next;
    }
    case 'check-failed':
      return {
        ...state,
        check: null,
        error: event.error,
        installer: isWaiting(installer) ? installer : null,
      };
    case 'output-began':
      return isComing(installer) ? { ...state, installer: WAITING } : state;
    case 'output-ended':
      return isWaiting(installer) ? wantCheck(state, true) : state;
    case 'cancelled':
      return {
        ...state,
        error: null,
        check: check && { ...check, isShown: false },
        installer: null,
        leftToPeople: leftToPeople === 'nothing' ? 'this-version' : leftToPeople,
      };
    case 'progressed':
      return isComing(installer)
        ? { ...state, installer: { ...installer, progress: event.progress } }
        : state;
    case 'downloaded':
      return isComing(installer) ? { ...state, installer: { ...installer, phase: 'verifying' } } : state;
    case 'ready': {
      const ready = { phase: 'ready-to-install', record: event.record } as const;
      return { ...state, installRecoveryRequired: false, installer: ready };
    }
    case 'download-failed':
      return { ...state, error: event.error, installer: null };
    case 'start-tried':
      return { ...state, installObstacle: event.obstacle };
    case 'install-failed':
      return {
        ...state,
        error: 'update-install-failed',
        installRecoveryRequired: true,
        check: null,
        installer: null,
        leftToPeople: 'every-version',
      };
  }
}
