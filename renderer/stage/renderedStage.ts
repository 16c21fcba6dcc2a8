import { areCameraPosesEqual, type CameraPose, mergeCameraPose } from '#engine';
import type { FrameState } from '../visualizer/loop/renderLoopProps';

/** What the stage's last frame showed. */
interface RenderedStageState {
  readonly lastRenderedFieldState: 'idle' | 'active' | null;
  readonly lastRenderedCameraPose: CameraPose | null;
  readonly lastRenderedFrameSequence: number | null;
}

/** Follows the frames; only another kind of picture or another view is news. */
export function createRenderedStage() {
  let state: RenderedStageState = {
    lastRenderedFieldState: null,
    lastRenderedCameraPose: null,
    lastRenderedFrameSequence: null,
  };
  return {
    read: () => state,
    /** Whether the frame is news. */
    follow({ featureFrame, frameSequence, cameraPose }: FrameState, syncedPose: CameraPose): boolean {
      const former = state;
      state = {
        lastRenderedFieldState: 'fieldState' in featureFrame ? featureFrame.fieldState : 'active',
        lastRenderedCameraPose: mergeCameraPose(cameraPose ?? syncedPose, former.lastRenderedCameraPose),
        lastRenderedFrameSequence: frameSequence ?? former.lastRenderedFrameSequence,
      };
      return (
        state.lastRenderedFieldState !== former.lastRenderedFieldState ||
        !areCameraPosesEqual(state.lastRenderedCameraPose, former.lastRenderedCameraPose)
      );
    },
  };
}
