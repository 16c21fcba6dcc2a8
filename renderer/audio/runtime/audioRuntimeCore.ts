/*
 * Keeps the runtime's state as one immutable record and tells listeners of each real change, with
 * the record before it. `refresh` pulls the session's status into that record, while
 * `applyUiState` sets what the interface asked for; the two meet in the live input's UI state,
 * where a pending request outlasts a refresh. Transport goes two ways: the position to the clock,
 * duration and seekability to the state. A listener of the core's own, registered first, stores
 * that the introduction is over and which kind of source was used last. A rising load number lets
 * slow loads notice that they were overtaken.
 */
import {
  areAudioSourceSessionsEqual,
  areLiveInputRuntimeStatusesEqual,
  classifyLiveInputError,
  type LiveInputErrorCode,
  type LiveInputRuntimeStatus,
  type LiveInputUiState,
  resolveLiveInputRuntimeStatus,
} from '#engine';
import { type PageStorage, writeStoredJson } from '../../page/pageStorage';
import type { AudioSession } from '../session/audioSession';
import type { AudioSessionStatus, AudioTransportState } from '../session/audioSessionStatus';
import {
  type AudioRuntimeState,
  createAudioRuntimeState,
  INTRODUCTION_KEY,
  LAST_SOURCE_KIND_KEY,
} from './audioRuntimeState';
import { publishTransportClock } from './transportClock';

type StateListener = (state: AudioRuntimeState, previous: AudioRuntimeState) => void;

/** What the interface asked for stands until the session has answered. */
const STANDING_UI_STATES: readonly LiveInputUiState[] = ['starting', 'stopping', 'error'];

/**
 * Published for a live input or when nothing is loaded; its `canSeek: false` is also what ends the
 * runtime's frame loop.
 */
const NO_TRANSPORT: AudioTransportState = { currentTimeSeconds: 0, durationSeconds: 0, canSeek: false };

function readFailure(
  { sourceSession: { kind, phase, terminalReason } }: AudioSessionStatus,
  { isLiveInputActive, liveInputErrorCode }: AudioRuntimeState,
): LiveInputErrorCode | null {
  if (kind !== 'live' || phase !== 'error') return null;
  // Reads the state from before the refresh. When a running input breaks, the first refresh still
  // finds it active; later ones find the code 'processing-failed' and so keep that answer instead
  // of turning to 'start-failed'.
  const wasHeard = isLiveInputActive || liveInputErrorCode === 'processing-failed';
  const reason = { code: terminalReason, message: terminalReason };
  return classifyLiveInputError(reason, wasHeard ? 'processing-failed' : 'start-failed');
}

/** Holds what the interface is shown, and follows the audio session with it. */
export function createAudioRuntimeCore({
  session,
  platform,
  storage,
}: {
  readonly session: AudioSession;
  readonly platform: 'desktop' | 'web';
  readonly storage: PageStorage | null;
}) {
  const listeners = new Set<StateListener>();
  let state = createAudioRuntimeState(platform, session.getStatus().sourceSession, storage);
  // Only ever rises. If one load was given 3 and another action then takes 4, the first can see
  // that 3 is no longer current.
  let loadGeneration = 0;

  function update(change: Partial<AudioRuntimeState>): void {
    const previous = state;
    const fields = Object.keys(change) as (keyof AudioRuntimeState)[];
    // Returns without telling anyone if no field differs, which is what lets listeners call
    // `update` themselves without going round forever.
    if (fields.every((field) => Object.is(change[field], previous[field]))) return;
    state = { ...previous, ...change };
    const current = state;
    // Goes over a copy, so listeners may subscribe or leave during the round. An update made by a
    // listener runs to its end first; the listeners after it hear of the nested change before the
    // outer one, each with its own pair of states.
    for (const listener of [...listeners]) listener(current, previous);
  }

  function resolveStatus(
    status: AudioSessionStatus,
    liveInputUiState: LiveInputUiState,
    liveInputErrorCode: LiveInputErrorCode,
  ): LiveInputRuntimeStatus {
    const previousRuntimeStatus = state.liveInputRuntimeStatus;
    const next = resolveLiveInputRuntimeStatus({
      status,
      liveInputUiState,
      liveInputErrorCode,
      previousRuntimeStatus,
    });
    // Every change of a control asks again, and another record would render the whole picture anew.
    const fields = Object.keys(next) as (keyof LiveInputRuntimeStatus)[];
    return fields.every((field) => next[field] === previousRuntimeStatus?.[field])
      ? previousRuntimeStatus!
      : next;
  }

  /** Brings position and duration to whoever shows them; a live input has neither. */
  function syncTransport(): void {
    // A file can stay loaded under a live input, so being loaded isn't enough.
    const isFile = state.isAudioLoaded && !state.isLiveInputActive;
    const transport = isFile ? session.getTransportState() : NO_TRANSPORT;
    publishTransportClock(transport);
    update({ seekDurationSeconds: transport.durationSeconds, canSeek: transport.canSeek });
  }

  // Takes over what the session says now and returns that status. The failure is read before the
  // update, because it depends on whether the state still calls the input active.
  function refresh(): AudioSessionStatus {
    const status = session.getStatus();
    const failure = readFailure(status, state);
    let uiState = state.liveInputUiState;
    // Example: 'idle' becomes 'active' once the session reports an active input, but 'starting'
    // stays 'starting' until `applyUiState` replaces it.
    if (failure) uiState = 'error';
    else if (!STANDING_UI_STATES.includes(uiState)) uiState = status.isLiveInputActive ? 'active' : 'idle';
    // A refresh never clears an error code; `applyUiState` does, by its default of 'none'.
    const errorCode = failure ?? state.liveInputErrorCode;
    const { sourceSession, liveInputRuntimeStatus } = state;
    const runtimeStatus = resolveStatus(status, uiState, errorCode);
    // What says the same stays the same record: the session answers every control that moves, and nobody need render.
    update({
      sourceSession: areAudioSourceSessionsEqual(sourceSession, status.sourceSession)
        ? sourceSession
        : status.sourceSession,
      isAudioLoaded: status.isAudioLoaded,
      isPlaying: status.isPlaying,
      isLiveInputActive: status.isLiveInputActive,
      liveInputWaiting: status.liveInputWaiting,
      liveInputDeviceKind: status.liveInputDeviceKind,
      liveInputAnalysisClass: status.liveInputAnalysisClass,
      liveInputAcousticIntent: status.liveInputAcousticIntent,
      resolvedLiveInputAnalysisClass: status.resolvedLiveInputAnalysisClass,
      liveInputUiState: uiState,
      liveInputErrorCode: errorCode,
      liveInputRuntimeStatus: areLiveInputRuntimeStatusesEqual(liveInputRuntimeStatus, runtimeStatus)
        ? liveInputRuntimeStatus
        : runtimeStatus,
    });
    // Has to follow the update, since it reads from the state whether a file is what plays.
    syncTransport();
    return status;
  }

  function applyUiState(
    liveInputUiState: LiveInputUiState,
    liveInputErrorCode: LiveInputErrorCode = 'none',
    status = session.getStatus(),
  ): void {
    // One update for all three, so no listener sees the new UI state beside a runtime status
    // worked out for the old one.
    update({
      liveInputUiState,
      liveInputErrorCode,
      liveInputRuntimeStatus: resolveStatus(status, liveInputUiState, liveInputErrorCode),
    });
  }

  function subscribe(listener: StateListener): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  /** Names a file that can't be played, or not any more, until people have read it. */
  function tellUnplayable(fileName = state.fileName): void {
    // A name already listed moves to the end: a.mp3 failing again turns [a.mp3, b.mp3] into
    // [b.mp3, a.mp3].
    const others = state.unplayableFiles.filter((name) => name !== fileName);
    update({ unplayableFiles: [...others, fileName] });
  }

  subscribe((current) => {
    const { isAudioLoaded, isLiveInputActive, isIntroductionCompleted, lastSourceKind } = current;
    if (!isAudioLoaded && !isLiveInputActive) return;
    // The update inside calls this listener again, now with the flag set, so the nesting ends
    // there.
    if (!isIntroductionCompleted) {
      writeStoredJson(storage, INTRODUCTION_KEY, true);
      update({ isIntroductionCompleted: true });
    }
    // A file stays loaded under a live input, whose end doesn't make it the choice again.
    if (!isLiveInputActive && current.sourceSession.kind === 'live') return;
    const kind = isLiveInputActive ? 'live' : 'file';
    // `lastSourceKind` dates from the start of this call. If the nested run has already stored the
    // kind, the same value is written once more and the update changes nothing.
    if (kind !== lastSourceKind) {
      writeStoredJson(storage, LAST_SOURCE_KIND_KEY, kind);
      update({ lastSourceKind: kind });
    }
  });

  return {
    session,
    storage,
    // Gives the record of this moment; changes replace it, so read again after an await.
    read: () => state,
    update,
    subscribe,
    refresh,
    applyUiState,
    tellUnplayable,
    /** Every action on the source supersedes the loads before it. */
    supersedeLoads: () => ++loadGeneration,
    // A load compares this with the number it got from `supersedeLoads` and knows by a difference
    // that it was overtaken.
    readLoadGeneration: () => loadGeneration,
    // Resolves even if playback fails; the failure shows only in `unplayableFiles`, under the file
    // name held when it comes in.
    async startPlayback(): Promise<void> {
      try {
        await session.playAudio();
      } catch {
        tellUnplayable();
      }
    },
  };
}

export type AudioRuntimeCore = ReturnType<typeof createAudioRuntimeCore>;
