/*
 * Picks the single notice to show about the audio source from everything that may be wrong or
 * undoable at the moment. The dock's resolver first deals with an open sheet and a lost choice,
 * then hands over to the general one, which tests its conditions from top to bottom and returns at
 * the first match. Small helpers word the errors, the silence and the stopped source. Nothing is
 * stored between calls, so the same request gives the same notice.
 */
import {
  type AudioSourceKind,
  isNativeCaptureSelection,
  type LiveInputDeviceKind,
  type LiveInputErrorCode,
  type LiveInputSelection,
  type LiveInputUiState,
} from '#engine';
import type { SourceUndo } from '../../audio/runtime/audioRuntimeContexts';
import { nameWithinSentence, resolveLiveSourceLabel } from './liveSource';
import type { NoticeRecord } from './SourceNotice';

/** A desktop application, or a page in somebody's browser: the words for its permissions differ. */
export type SourceHost = 'desktop' | 'web';

const SOURCE_NOTICE_ACTIONS = Object.freeze({
  undo: 'undo',
  retry: 'retry',
  chooseSource: 'choose-source',
  systemAudioHelp: 'system-audio-help',
  retryDemo: 'retry-demo',
} as const);
export type SourceNoticeAction = (typeof SOURCE_NOTICE_ACTIONS)[keyof typeof SOURCE_NOTICE_ACTIONS];

/**
 * A button's id says what to do and its label how to say it, so two buttons may share an id.
 */
interface NoticeButton {
  readonly id: SourceNoticeAction;
  readonly label: string;
}

/** The one line above the pill: what went wrong, or what can be taken back. */
export type SourceNoticeRecord = NoticeRecord<SourceNoticeAction>;

export interface SourceNoticeRequest {
  readonly sourceKind: AudioSourceKind;
  /**
   * Counts only while the source kind is live; a leftover error does not show while a file is the
   * source.
   */
  readonly liveUiState: LiveInputUiState;
  readonly liveErrorCode: LiveInputErrorCode;
  readonly liveDeviceKind: LiveInputDeviceKind | null;
  readonly liveInputSelection: LiveInputSelection | null;
  /**
   * Gives a notice only for a live input in the active state.
   */
  readonly silent: boolean;
  /** The name of a source that is gone and expected back. */
  readonly waitingFor: string | null;
  readonly sourceUndo: SourceUndo | null;
  readonly demoError: boolean;
  /** The names of files that couldn't be played. */
  readonly unplayableFiles: readonly string[];
  /** The name of a program that was chosen but isn't running. */
  readonly absentProgram: string | null;
  /** Something was dropped, such as a folder, in which there is nothing to play. */
  readonly droppedNoSongs: boolean;
  readonly platform: SourceHost;
}

/** Long enough to read what needs no answer. */
const READING_MS = 8000;
/**
 * Both retry buttons trigger the same action and differ only in wording.
 */
const TRY_AGAIN: NoticeButton = { id: 'retry', label: 'Try again' };
const RETRY: NoticeButton = { id: 'retry', label: 'Retry' };
const CHOOSE: NoticeButton = { id: 'choose-source', label: 'Choose' };

/**
 * Partial on purpose: a code without an entry, such as start-failed, gets the general message in
 * describeLiveInputError.
 */
const LIVE_INPUT_ERRORS: {
  readonly [Code in LiveInputErrorCode]?: { readonly message: string; readonly action: NoticeButton };
} = {
  'permission-denied': { message: 'Audio input access is off in system settings', action: TRY_AGAIN },
  'source-changed': { message: 'The audio source changed or became unavailable', action: TRY_AGAIN },
  'capture-unavailable': { message: 'Audio capture is unavailable for this source', action: CHOOSE },
  'device-disconnected': { message: 'Disconnected', action: RETRY },
  'device-missing': { message: 'Input not found', action: CHOOSE },
  'device-unavailable': { message: 'Input is in use by another app', action: TRY_AGAIN },
  'device-unresponsive': { message: "The input doesn't answer", action: TRY_AGAIN },
  'processing-failed': { message: 'Audio processing stopped', action: TRY_AGAIN },
};

function describeLiveInputError(
  code: LiveInputErrorCode,
  host: SourceHost,
): { readonly message: string; readonly action: NoticeButton } {
  // Must come before the lookup, whose entry for this code speaks of system settings, which is the
  // desktop's wording.
  if (code === 'permission-denied' && host === 'web')
    return { message: 'Audio access is blocked in this browser', action: TRY_AGAIN };
  return LIVE_INPUT_ERRORS[code] ?? { message: "Couldn't start the input", action: TRY_AGAIN };
}

/**
 * Gives a name that fits after "Stopped": a system loopback becomes "system audio", while another
 * device keeps its label as it is.
 */
function nameStoppedSource({ stopped }: SourceUndo): string {
  if (stopped.kind === 'file') return stopped.label || 'the file';
  return nameWithinSentence(resolveLiveSourceLabel(stopped.deviceKind, stopped.label));
}

/**
 * Tells three cases apart: a captured application is named, a plain input is not, and system audio
 * prompts a question about whether something is playing.
 */
function describeSilence(
  selection: LiveInputSelection | null,
  deviceKind: LiveInputDeviceKind | null,
): Pick<SourceNoticeRecord, 'message' | 'action'> {
  // Null here means that the sound comes through an ordinary device, so its kind decides instead.
  const native = isNativeCaptureSelection(selection) ? selection : null;
  if (native?.type === 'application')
    return { message: `No sound from ${resolveLiveSourceLabel(null, '', native)} yet`, action: null };
  if (!native && deviceKind !== 'system') return { message: 'No sound from this input yet', action: null };
  return {
    message: 'No sound yet. Is something playing?',
    // Only a loopback has to be set up by hand.
    action: native ? null : { id: 'system-audio-help', label: 'Help' },
  };
}

/**
 * The order of the checks is the priority. With an undo on offer and a source awaited, the undo is
 * shown, and the waiting line can appear only once the undo is gone from the request. Moving a
 * block changes what users see when conditions overlap.
 */
export function resolveSourceNotice({
  sourceKind,
  liveUiState,
  liveErrorCode,
  liveDeviceKind,
  liveInputSelection,
  silent,
  waitingFor,
  sourceUndo,
  demoError,
  unplayableFiles,
  absentProgram,
  droppedNoSongs,
  platform,
}: SourceNoticeRequest): SourceNoticeRecord | null {
  const isLive = sourceKind === 'live';
  // Comes even before a live error, and an empty name counts as none.
  if (absentProgram)
    return {
      id: 'absent-program',
      message: `${absentProgram} isn't running`,
      action: null,
      timeoutMs: READING_MS,
    };
  if (isLive && liveUiState === 'error')
    return {
      id: `error:${liveErrorCode}`,
      ...describeLiveInputError(liveErrorCode, platform),
      timeoutMs: null,
    };
  if (droppedNoSongs)
    return {
      id: 'no-songs',
      message: 'Nothing to play there. Drop the songs themselves.',
      action: null,
      timeoutMs: READING_MS,
    };
  if (unplayableFiles.length > 0)
    return {
      id: 'unplayable-files',
      message: `Couldn't play ${unplayableFiles.join(', ')}`,
      action: null,
      timeoutMs: READING_MS,
    };
  if (sourceUndo?.stopped)
    return {
      id: 'undo',
      message: `Stopped ${nameStoppedSource(sourceUndo)}`,
      action: { id: 'undo', label: 'Undo' },
      timeoutMs: READING_MS,
    };
  // Has no timeout, as it holds for as long as the source is awaited.
  if (isLive && waitingFor)
    return { id: 'waiting', message: `Reconnecting to ${waitingFor}…`, action: null, timeoutMs: null };
  // While starting or stopping, silence is expected and stays unmentioned.
  if (isLive && liveUiState === 'active' && silent)
    return { id: 'silent', ...describeSilence(liveInputSelection, liveDeviceKind), timeoutMs: null };
  if (demoError)
    return {
      id: 'demo-error',
      message: "The demo couldn't start",
      action: { id: 'retry-demo', label: 'Try again' },
      timeoutMs: null,
    };
  return null;
}

/** An open sheet shows the sources themselves, and a lost choice comes before all that is said about it. */
export function resolveDockNotice(
  sheetOpen: boolean,
  nativeSelectionIssue: string | null,
  isLiveInputActive: boolean,
  request: SourceNoticeRequest,
): SourceNoticeRecord | null {
  if (sheetOpen) return null;
  // An input that is already active makes the lost choice irrelevant, so the general notices
  // apply.
  if (nativeSelectionIssue && !isLiveInputActive)
    return {
      id: 'native-selection-unavailable',
      message: nativeSelectionIssue,
      action: CHOOSE,
      timeoutMs: null,
    };
  return resolveSourceNotice(request);
}
