import {
  type LiveInputErrorCode,
  type LiveInputRuntimeStatus,
  normalizeLiveInputRuntimeStatus,
} from '#engine';
import { type CanonicalLive, type CanonicalLiveSelection, normalizeCanonicalLiveSelection } from '#shared';

/** A start or stop that no frame has shown yet. */
interface PendingToggle {
  readonly requestId: number | null;
  readonly desiredActive: boolean;
  readonly commandId?: string;
  /** The frame that consumes this version shows it; null until it has taken effect. */
  readonly liveControlVersion: number | null;
}

type Selections = Pick<CanonicalLive, 'requestedSelection' | 'settledSelection'>;
type State = Selections &
  Pick<CanonicalLive, 'requestId' | 'desiredActive' | 'phase' | 'settled'> & {
    readonly errorCode?: LiveInputErrorCode;
  };

const atRest = (selection: CanonicalLiveSelection): State => ({
  requestId: null,
  desiredActive: null,
  phase: 'idle',
  settled: false,
  requestedSelection: selection,
  settledSelection: selection,
});

/**
 * The stage's one account of its live input. A request is settled when a frame has shown it, not when the input runs:
 * what the operator reads is what the hall sees.
 */
export function createLiveInputRecord() {
  let state = atRest(normalizeCanonicalLiveSelection());
  let pending: PendingToggle | null = null;

  const settle = () => {
    const { errorCode: _, ...begun } = state;
    const { desiredActive, requestedSelection, settledSelection } = begun;
    state = {
      ...begun,
      phase: desiredActive ? 'live' : 'idle',
      settled: true,
      settledSelection: desiredActive ? requestedSelection : settledSelection,
    };
    pending = null;
  };

  return {
    read: () => state,
    readPending: () => pending,
    /** The input runs, or is about to. */
    isWanted: () => state.phase === 'starting' || state.phase === 'live',
    reset(selection: CanonicalLiveSelection) {
      state = atRest(selection);
      pending = null;
    },
    begin(toggle: Omit<PendingToggle, 'liveControlVersion'>, selection = state.settledSelection) {
      const { requestId, desiredActive } = toggle;
      // Asked again, a browser in which an input hangs would hang again: another one takes its place first.
      const isHanging = desiredActive && state.errorCode === 'device-unresponsive';
      pending = { ...toggle, liveControlVersion: null };
      state = {
        requestId,
        desiredActive,
        phase: desiredActive ? 'starting' : 'stopping',
        settled: false,
        requestedSelection: selection,
        settledSelection: state.settledSelection,
        ...(isHanging && { errorCode: 'device-unresponsive' }),
      };
      return pending;
    },
    /** It has taken effect: the frame that has consumed this version proves it. */
    awaitProof(liveControlVersion: number) {
      if (pending) pending = { ...pending, liveControlVersion };
    },
    /** Another session wants its own proof. */
    renewProof(nextVersion: () => number) {
      if (pending && pending.liveControlVersion !== null) {
        pending = { ...pending, liveControlVersion: nextVersion() };
      }
    },
    /** A frame is finished: answers the toggle that it was the first to show. */
    prove(liveControlVersion: number): PendingToggle | null {
      const shown = pending;
      if (!shown || shown.liveControlVersion === null || liveControlVersion < shown.liveControlVersion)
        return null;
      settle();
      return shown;
    },
    /** The picture rests: a stop that has taken effect needs no further proof. */
    settleStop(appliedRequestId: number) {
      if (state.phase === 'stopping' && appliedRequestId >= (state.requestId ?? 0)) settle();
    },
    /**
     * An input that was heard and doesn't answer any more hangs with this page's browser, whose place another one takes:
     * the show is still live.
     */
    fail(errorCode: LiveInputErrorCode = 'start-failed') {
      const isHanging = state.phase === 'live' && errorCode === 'device-unresponsive';
      pending = null;
      state = { ...state, phase: isHanging ? 'live' : 'error', settled: true, errorCode };
    },
    changeSelections(change: Partial<Selections>) {
      state = { ...state, ...change };
    },
    /** The renderer's word on the live input, under the names by which the input was asked for. */
    describeRuntime(status: LiveInputRuntimeStatus): LiveInputRuntimeStatus {
      const selection = state.phase === 'starting' ? state.requestedSelection : state.settledSelection;
      const device =
        'type' in selection
          ? { selectedDeviceId: null, selectedDeviceLabel: selection.label }
          : {
              selectedDeviceId: selection.deviceId,
              selectedDeviceLabel: selection.deviceLabel,
              liveInputDeviceKind: selection.liveInputKind,
            };
      return normalizeLiveInputRuntimeStatus({
        ...status,
        ...device,
        ...(state.errorCode && { errorCode: state.errorCode }),
        requestedAnalysisClass: selection.analysisClass,
        acousticIntent: selection.acousticIntent,
      });
    },
  };
}
export type LiveInputRecord = ReturnType<typeof createLiveInputRecord>;
