import {
  areCameraPosesEqual,
  CAMERA_COMMAND_EVENT,
  type CameraIntent,
  type CameraIntentStore,
  type CameraOrbitCommand,
  type CameraPose,
  type CameraViewPreset,
  interpolateCameraPose,
  matchCameraViewPreset,
  normalizeCameraPose,
  resolveCameraCommand,
  resolveCameraIntentPose,
  setCameraOrbitAxis,
} from '#engine';
import { createCameraIntentActions } from '../../operator/camera/cameraIntentActions';
import { dispatchCameraFeedback } from '../../operator/camera/dispatchCameraFeedback';
import type { ExternalStore } from '../../page/externalStoreSnapshot';
import { rememberLast } from '../../page/rememberLast';

/** Quiet time after which a view counts as chosen. */
export const CAMERA_COMMIT_IDLE_MS = 180;
const CAMERA_TRANSIENT_INTERVAL_MS = 1000 / 30;
const CAMERA_ORBIT_SMOOTHING_STEP_MS = 1000 / 60;
const CAMERA_ORBIT_SMOOTHING_TIME_CONSTANT_MS = 70;

/** A camera's way to the stage. A cut lets the stage forget the picture from where it was before. */
export type DispatchCameraState = (
  command: { readonly cameraIntent: CameraIntent; readonly cameraCut?: boolean },
  options?: { readonly transient?: boolean },
) => unknown;

/** What the camera has to know of the show. */
interface PerformerCameraSituation {
  /** The stage leads, so its camera is this one. */
  readonly isStageAuthoritative: boolean;
  /** Whether sound moves the picture. */
  readonly isAudioActive: boolean;
  /** Where the stage last drew from. */
  readonly appliedCameraPose: CameraPose | null;
}

interface PerformerCameraSnapshot {
  readonly visible: boolean;
  readonly selectedPreset: CameraViewPreset | null;
  readonly previewCameraPose: CameraPose | null;
  /** Rises when the pose is to be applied again though it hasn't changed. */
  readonly resetNonce: number;
}

/**
 * The show's camera in the operator's hand. A drag reaches the stage as passing views and ends with a chosen one;
 * controllers, which move in steps, are followed in a glide.
 */
export interface PerformerCamera extends ExternalStore<PerformerCameraSnapshot> {
  /** For who draws the preview: where the camera is, and the glide, if there is one. */
  readonly displayCameraPoseRef: { readonly current: CameraPose | null };
  readonly streamedCameraPoseRef: { readonly current: CameraPose | null };
  follow(situation: PerformerCameraSituation): void;
  onPreviewCameraPoseChange(pose: unknown, options?: { readonly phase?: string }): void;
  selectPreset(preset: CameraViewPreset): void;
  selectPose(pose: unknown): void;
  resetPreset(): void;
  /** Back to the automatic camera, without a word to the stage. */
  clearIntent(): void;
  dispose(): void;
}

const now = () => performance.now();

export function createPerformerCamera({
  intentStore,
  dispatch,
}: {
  intentStore: CameraIntentStore;
  dispatch: DispatchCameraState;
}): PerformerCamera {
  const intents = createCameraIntentActions({ store: intentStore, readSink: () => send });
  const resolvePose = rememberLast(({ intent, active }: { intent: CameraIntent; active: boolean }) =>
    resolveCameraIntentPose({ intent, active }),
  );
  const describe = rememberLast((snapshot: PerformerCameraSnapshot) => snapshot);
  const listeners = new Set<() => void>();
  const tellListeners = () => {
    for (const listener of [...listeners]) listener();
  };
  let situation: PerformerCameraSituation = {
    isStageAuthoritative: false,
    isAudioActive: false,
    appliedCameraPose: null,
  };
  const readDesiredPose = () =>
    resolvePose({ intent: intentStore.getSnapshot().intent, active: situation.isAudioActive });

  let desiredPose = readDesiredPose();
  const displayed: { current: CameraPose | null } = { current: desiredPose };
  /** The pose in a glide from one step of a controller to the next. */
  const streamed: { current: CameraPose | null } = { current: null };
  let glideTarget: CameraPose | null = null;
  /** On its way to the stage, which reports until then where the camera was before. */
  let awaitedPose: CameraPose | null = null;
  let lastStepAt = 0;
  let lastShownAt = Number.NEGATIVE_INFINITY;
  let passingPose: CameraPose | null = null;
  let passingTimer: ReturnType<typeof setTimeout> | undefined;
  let commitTimer: ReturnType<typeof setTimeout> | undefined;
  let glideTimer: ReturnType<typeof setTimeout> | undefined;

  /** Controllers hear where the view is going: on the way there it would pull back the hand that sent it. */
  const tellControllers = (pose: CameraPose) => dispatchCameraFeedback(glideTarget ?? pose);

  function show(pose: CameraPose) {
    displayed.current = pose;
    lastShownAt = now();
    tellControllers(pose);
  }

  const send: DispatchCameraState = (command, options) => {
    awaitedPose = resolveCameraIntentPose({
      intent: command.cameraIntent,
      active: situation.isAudioActive,
    });
    return dispatch(command, options);
  };

  function sendPassing(pose: CameraPose, cameraCut: boolean) {
    show(pose);
    send({ cameraIntent: { mode: 'explicit', pose }, cameraCut }, { transient: true });
  }

  function schedulePassing(pose: CameraPose) {
    passingPose = pose;
    passingTimer ??= setTimeout(
      () => {
        const newest = passingPose;
        cancelPassing();
        if (newest) sendPassing(newest, false);
      },
      Math.max(0, CAMERA_TRANSIENT_INTERVAL_MS - (now() - lastShownAt)),
    );
  }

  function cancelPassing() {
    clearTimeout(passingTimer);
    passingTimer = undefined;
    passingPose = null;
  }

  function commit(pose: CameraPose, cameraCut: boolean) {
    intents.recordCameraPose(pose);
    send({ cameraIntent: { mode: 'explicit', pose }, cameraCut });
  }

  function scheduleCommit(pose: CameraPose, cameraCut: boolean) {
    clearTimeout(commitTimer);
    commitTimer = setTimeout(() => {
      commitTimer = undefined;
      cancelPassing();
      if (!cameraCut) stopGlide();
      commit(pose, cameraCut);
    }, CAMERA_COMMIT_IDLE_MS);
  }

  function stopGlide() {
    clearTimeout(glideTimer);
    glideTimer = undefined;
    streamed.current = null;
    glideTarget = null;
  }

  function cancelAll() {
    cancelPassing();
    clearTimeout(commitTimer);
    commitTimer = undefined;
    stopGlide();
    awaitedPose = null;
  }

  function glide() {
    const passedMs = Math.max(1, now() - lastStepAt);
    lastStepAt = now();
    const progress = 1 - Math.exp(-passedMs / CAMERA_ORBIT_SMOOTHING_TIME_CONSTANT_MS);
    streamed.current = interpolateCameraPose(streamed.current, glideTarget, progress);
    if (streamed.current) sendPassing(streamed.current, false);
    if (glideTarget) glideTimer = setTimeout(glide, CAMERA_ORBIT_SMOOTHING_STEP_MS);
  }

  function orbit({ axis, value }: CameraOrbitCommand) {
    const target = setCameraOrbitAxis(glideTarget ?? displayed.current ?? desiredPose, axis, value);
    if (!target) return;
    glideTarget = target;
    streamed.current ??= normalizeCameraPose(displayed.current) ?? target;
    if (glideTimer === undefined) {
      lastStepAt = now();
      glideTimer = setTimeout(glide, 0);
    }
    scheduleCommit(target, false);
  }

  function followDesiredPose() {
    const next = readDesiredPose();
    if (next === desiredPose) return;
    desiredPose = next;
    show(next);
  }
  const stopFollowingIntent = intentStore.subscribe(() => {
    followDesiredPose();
    tellListeners();
  });

  /** A choice ends whatever was under way. */
  function choose(select: () => unknown) {
    cancelAll();
    select();
    displayed.current = desiredPose;
  }

  /** What controllers and other parts of the page ask of the camera, while it is this one. */
  function applyCommand(event: Event) {
    if (!situation.isStageAuthoritative) return;
    const command = resolveCameraCommand((event as CustomEvent<unknown>).detail);
    if (command?.cameraReset) choose(intents.resetCamera);
    else if (command?.cameraOrbit) orbit(command.cameraOrbit);
    else if (command?.cameraPose) {
      cancelAll();
      commit(command.cameraPose, true);
    }
  }
  window.addEventListener(CAMERA_COMMAND_EVENT, applyCommand);

  return {
    getSnapshot() {
      const { isStageAuthoritative: visible } = situation;
      return describe({
        visible,
        selectedPreset: visible ? matchCameraViewPreset(desiredPose) : null,
        previewCameraPose: visible ? desiredPose : null,
        resetNonce: intentStore.getSnapshot().resetNonce,
      });
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    displayCameraPoseRef: displayed,
    streamedCameraPoseRef: streamed,
    follow(next) {
      const previous = situation;
      situation = next;
      const { isStageAuthoritative, isAudioActive, appliedCameraPose } = next;
      if (
        previous.isStageAuthoritative !== isStageAuthoritative ||
        previous.isAudioActive !== isAudioActive
      ) {
        cancelAll();
      }
      followDesiredPose();
      const isNews = appliedCameraPose !== previous.appliedCameraPose;
      const isOutdated = awaitedPose !== null && !areCameraPosesEqual(appliedCameraPose, awaitedPose);
      if (isStageAuthoritative && appliedCameraPose && isNews && !isOutdated) {
        awaitedPose = null;
        displayed.current = appliedCameraPose;
        tellControllers(appliedCameraPose);
      }
      tellListeners();
    },
    onPreviewCameraPoseChange(value, { phase = 'change' } = {}) {
      const pose = normalizeCameraPose(value);
      if (!pose) return;
      stopGlide();
      if (phase === 'change') {
        schedulePassing(pose);
        if (commitTimer !== undefined) scheduleCommit(pose, true);
      } else if (phase === 'end') {
        cancelPassing();
        sendPassing(pose, true);
        scheduleCommit(pose, true);
      }
    },
    selectPreset: (preset) => choose(() => intents.selectPreset(preset)),
    selectPose(value) {
      const pose = normalizeCameraPose(value);
      if (pose) choose(() => intents.selectPose(pose));
    },
    resetPreset: () => choose(intents.resetCamera),
    clearIntent: () => void intents.clearIntent(),
    dispose() {
      cancelAll();
      stopFollowingIntent();
      window.removeEventListener(CAMERA_COMMAND_EVENT, applyCommand);
    },
  };
}
