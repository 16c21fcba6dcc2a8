/*
 * Holds the current program session and publish target, and connects the runtimes that work on
 * them. The session runtime changes both through setters, while readers go through getters and so
 * find the present values. A completed program passes from the session runtime through the frame
 * runtime to the caller, together with its token. Changing the session tells the caller, whereas
 * changing the target does not.
 */
import type { ProgramFrame, ProgramSession, ProgramSessionOptions } from '@tessel/vexan';
import { OUTPUT_SERVER_NAME } from '#shared';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import type { OutputBackendRuntime } from './life/outputBackend';
import { createNativePublishControlRuntime } from './program/nativePublishControl';
import { MISSING_SHARED_TEXTURE_HANDLE_ERROR } from './program/paintState';
import type { ProgramDeliveryToken } from './program/programDelivery';
import { createProgramFrameRuntime } from './program/programFrameRuntime';
import {
  createDesktopProgramSessionRuntime,
  type NativePublishTarget,
} from './program/programSessionRuntime';
import { createSessionImageRouter, type SessionImageRouterOptions } from './program/sessionImageRouter';
import type { StageSurfaceState } from './surfaces/stageSurfaceState';

interface ProgramSessionAssemblyOptions {
  readonly backend: OutputBackendRuntime;
  readonly stage: StageSurfaceState;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  /**
   * Asked whenever session options are wanted, which lets the caller name consumers that it
   * creates only after this assembly.
   */
  getConsumers(): ProgramSessionOptions['consumers'];
  /** A frame can be had by whoever takes the program. */
  onProgramCompleted(program: ProgramFrame, token: ProgramDeliveryToken | null): void;
  /** Another session, or none: what was known of the last one's outputs is void. */
  onSessionChanged(): void;
  onPublicationSettled(): void;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

/** The program session and its two sides: the stage's frames go in, and whoever takes the program has them out. */
export function assembleProgramSession(options: ProgramSessionAssemblyOptions) {
  const { backend, stage } = options;
  const { usingNativeOutput, outputBackend, outputHandleKind } = backend;
  // Session and target live in this closure and are replaced, not altered in place. Whoever keeps
  // a value instead of asking the getter goes on with the old one.
  let session: ProgramSession | null = null;
  let publishTarget: NativePublishTarget | null = null;
  // Kept apart from the target, so that the last id is still known after the target has been set
  // to null.
  let lastPublishTargetId = 0;
  const getProgramSession = () => session;

  const frames = createProgramFrameRuntime<ProgramDeliveryToken>({
    missingSharedTextureHandleError: MISSING_SHARED_TEXTURE_HANDLE_ERROR,
    onProgramCompleted: options.onProgramCompleted,
  });
  const publishControl = createNativePublishControlRuntime();
  // Gathers the stage window and the session as they are at the time of the call. It does not
  // watch them, so it has to be called again after either has changed.
  const syncNativePublisher = () =>
    publishControl.syncNativePublisher({
      programFrameRuntime: frames,
      usingNativeOutput,
      nativeOutputStageWindow: stage.window,
      programSession: session,
    });
  const sessions = createDesktopProgramSessionRuntime({
    usingNativeOutput,
    outputServerName: OUTPUT_SERVER_NAME,
    outputBackend,
    outputHandleKind,
    importVexanOutputModule: backend.importNativeOutputModule,
    getProgramSession,
    // Setting the same session again, or null over null, must stay silent, since the notice makes
    // the caller discard its publication state and the preview's demand. The new value is stored
    // before the notice, so that a callback which asks for the session finds the new one.
    setProgramSession(next) {
      if (next === session) return;
      session = next;
      options.onSessionChanged();
    },
    getNativePublishTarget: () => publishTarget,
    setNativePublishTarget(target) {
      publishTarget = target;
    },
    getLastNativePublishTargetId: () => lastPublishTargetId,
    setLastNativePublishTargetId(id) {
      lastPublishTargetId = id;
    },
    syncNativePublisher,
    // With the native sink disabled the destination is 'off', though the server name is still
    // given. It is worked out on each call and so follows the configuration.
    getPublicationSelection: () => ({
      destination: backend.isNativeOutputSinkEnabled() ? outputBackend : 'off',
      serverName: OUTPUT_SERVER_NAME,
    }),
    getSessionOptions: () => ({
      consumers: options.getConsumers(),
      runPublicationWork: options.runUnsafeOutputWork,
      onPublicationSettled: options.onPublicationSettled,
    }),
    onProgramCompleted: frames.noteProgramCompleted,
    logDebug: options.debugLog,
  });

  return {
    ...sessions,
    frames,
    getProgramSession,
    // A getter, because placing `publishTarget` itself in the result would fix it at the null it
    // has now.
    getPublishTarget: () => publishTarget,
    syncNativePublisher,
    // The router gets functions instead of a session, so it can outlive a change of session and
    // also reach those that are retiring.
    createImageRouter: (consumer: Pick<SessionImageRouterOptions, 'role' | 'onDemandChanged'>) =>
      createSessionImageRouter({
        ...consumer,
        getSession: getProgramSession,
        getRetiringSessions: sessions.getRetiringSessions,
      }),
  };
}
