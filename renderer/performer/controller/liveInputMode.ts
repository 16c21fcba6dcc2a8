import { isNativeCaptureSelection, type LiveInputSelection } from '#engine';
import { acceptConcreteAuthoritativeStatus } from '#shared';
import type { AppMode } from '../status/performSupport';
import type { FollowOutput, OutputControllerState, OutputView } from './outputState';

const readSession = ({ stageStatus }: OutputView) =>
  acceptConcreteAuthoritativeStatus(stageStatus)?.sinkSessionId ?? null;

/** Names what is wrong with the stage's live input, once for each time; null while nothing is. */
function describeFault({ stageSyncEnabled, stageStatus }: OutputView): string | null {
  if (!stageSyncEnabled) return 'stage-sync-off';
  const status = acceptConcreteAuthoritativeStatus(stageStatus);
  if (!status) return 'no-stage-session';
  const { phase, requestId } = status.canonicalLive;
  return phase === 'error' ? `fault:${status.sinkSessionId}:${requestId ?? ''}` : null;
}

/** Keeps what the operator wants of the live input, from Listen to Perform and back. */
export function followLiveInputMode({
  follow,
  readView,
  change,
  onLeavePerform,
  cancelNativeLiveIntent,
}: {
  readonly follow: FollowOutput;
  readonly readView: () => OutputView;
  readonly change: (
    fields: Partial<Pick<OutputControllerState, 'desiredLiveInputActive' | 'handoff'>>,
  ) => void;
  readonly onLeavePerform: () => void;
  readonly cancelNativeLiveIntent: () => void;
}): readonly (() => void)[] {
  let lastAppMode: AppMode = 'listener';
  let lastSession: string | null = null;

  function followMode(
    appMode: AppMode,
    isLiveInputActive: boolean,
    liveInputUiState: string,
    performerActive: boolean,
  ) {
    const hasEntered = appMode === 'performer' && lastAppMode !== 'performer';
    const hasLeft = appMode !== 'performer' && lastAppMode === 'performer';
    lastAppMode = appMode;
    if (hasEntered) {
      const desiredLiveInputActive = isLiveInputActive || liveInputUiState === 'starting';
      const { requestedLiveInputSelection } = readView().bootstrapAudioState;
      change({
        desiredLiveInputActive,
        handoff: desiredLiveInputActive ? { requestedLiveInputSelection } : null,
      });
    } else if (appMode !== 'performer') {
      change({ desiredLiveInputActive: isLiveInputActive, handoff: null });
    } else if (!performerActive) {
      change({ desiredLiveInputActive: isLiveInputActive });
    }
    if (hasLeft) onLeavePerform();
  }

  return [
    follow(
      ({ appMode, audio, performerActive }) => [
        appMode,
        audio.isLiveInputActive,
        audio.liveInputUiState,
        performerActive,
      ],
      (values) => followMode(...values),
    ),
    follow(
      (view) => [describeFault(view), readSession(view)],
      ([fault, session]) => {
        // One stage may follow another without a moment between them.
        const isReplaced = session !== null && lastSession !== null && session !== lastSession;
        lastSession = session ?? lastSession;
        const selection = readView().bootstrapAudioState.requestedLiveInputSelection as LiveInputSelection;
        // Another program's sound is no longer wanted after a fault, until somebody asks for it again.
        if (!(fault || isReplaced) || !isNativeCaptureSelection(selection)) return;
        change({ desiredLiveInputActive: false });
        cancelNativeLiveIntent();
      },
    ),
  ];
}
