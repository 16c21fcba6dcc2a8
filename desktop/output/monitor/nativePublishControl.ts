/*
 * Switches the submission of program frames on or off according to the state of the native output.
 * The inner runtime derives the switch from a state object it is given and keeps nothing between
 * calls. The facade builds that object afresh on each call and passes it on, so it has to be
 * called again whenever the window or session changes.
 */
import type { ProgramSession } from '@tessel/vexan';
import type { ProgramFrameRuntime } from './programFrameRuntime';

type StageWindow = { isDestroyed(): boolean };

/** What must be there before the stage's frames are submitted. */
export interface NativePublishState {
  readonly programFrameRuntime: Pick<ProgramFrameRuntime<never>, 'setEnabled'> | null;
  readonly usingNativeOutput: boolean;
  readonly nativeOutputStageWindow: StageWindow | null;
  readonly programSession: ProgramSession | null;
}

export function createNativePublishControlRuntime() {
  return {
    /** Frames are submitted exactly while a stage window and a session for it exist. */
    syncNativePublisher(state: NativePublishState): { readonly outputPublisherEnabled: boolean } {
      const window = state.nativeOutputStageWindow;
      // A window object can outlive its window, so a destroyed one counts as absent. The null
      // check must come before isDestroyed.
      const outputPublisherEnabled =
        state.usingNativeOutput && window !== null && !window.isDestroyed() && state.programSession !== null;
      // Without a frame runtime nothing is switched, but the result is still worked out and
      // returned.
      state.programFrameRuntime?.setEnabled(outputPublisherEnabled);
      return { outputPublisherEnabled };
    },
  };
}

export interface NativeControlFacadeOptions {
  readonly nativePublishControlRuntime: ReturnType<typeof createNativePublishControlRuntime>;
  /**
   * Runtime, window and session come through getters because they may be replaced after the facade
   * is made; usingNativeOutput is a plain value.
   */
  readonly getProgramFrameRuntime: () => NativePublishState['programFrameRuntime'];
  readonly usingNativeOutput: boolean;
  readonly getNativeOutputStageWindow: () => StageWindow | null;
  readonly getProgramSession: () => ProgramSession | null;
  readonly nativeRecoveryRuntime: { clearNativeOutputWatchdogs(): void };
}

/** The same switch over whatever exists at the moment of the call. */
export function createNativeControlFacadeRuntime(options: NativeControlFacadeOptions) {
  return {
    syncNativePublisher: () =>
      options.nativePublishControlRuntime.syncNativePublisher({
        programFrameRuntime: options.getProgramFrameRuntime(),
        usingNativeOutput: options.usingNativeOutput,
        nativeOutputStageWindow: options.getNativeOutputStageWindow(),
        programSession: options.getProgramSession(),
      }),
    clearNativeOutputWatchdogs: () => options.nativeRecoveryRuntime.clearNativeOutputWatchdogs(),
  };
}
