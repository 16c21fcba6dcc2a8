import type { ProgramSession } from '@tessel/vexan';
import type { ProgramFrameRuntime } from './programFrameRuntime';

/** What must be there before the stage's frames are submitted. */
interface NativePublishState {
  readonly programFrameRuntime: Pick<ProgramFrameRuntime<never>, 'setEnabled'> | null;
  readonly usingNativeOutput: boolean;
  readonly nativeOutputStageWindow: { isDestroyed(): boolean } | null;
  readonly programSession: ProgramSession | null;
}

export function createNativePublishControlRuntime() {
  return {
    /** Frames are submitted exactly while a stage window and a session for it exist. */
    syncNativePublisher(state: NativePublishState): { readonly outputPublisherEnabled: boolean } {
      const window = state.nativeOutputStageWindow;
      const outputPublisherEnabled =
        state.usingNativeOutput && window !== null && !window.isDestroyed() && state.programSession !== null;
      state.programFrameRuntime?.setEnabled(outputPublisherEnabled);
      return { outputPublisherEnabled };
    },
  };
}
