import type { ControlValues } from '#engine';
import type { OutputMode } from '#shared';
import { useControlsSelector } from '../../state/controlsContext';
import type { ControlsStoreSnapshot } from '../../state/controlsStore';

/** The controls that the scene's root itself depends on. All others reach the picture without rendering it anew. */
const SCENE_ROOT_CONTROL_KEYS = [
  'autoGainControl',
  'auditEnabled',
  'backgroundColor',
  'cameraLocked',
  'customTargetFps',
  'echoCancellation',
  'forceWebGLFallbackTest',
  'freezeModeSlots',
  'injectTestTone',
  'noiseSuppression',
  'outputBackgroundColor',
  'outputMode',
  'performanceHudEnabled',
  'renderQualityPreset',
  'suppressPlaybackTelemetry',
  'traaEnabled',
  'visualizationMethod',
] as const;

/** A program output has a mode as well; the listener's own picture has none. */
type SceneControlValues = ControlValues & { outputMode?: OutputMode };
type SceneRootControls = Readonly<Pick<SceneControlValues, (typeof SCENE_ROOT_CONTROL_KEYS)[number]>>;

const selectControls = ({ controlsState }: ControlsStoreSnapshot): SceneRootControls => controlsState;

const areSceneRootControlsEqual = (previous: SceneRootControls, next: SceneRootControls) =>
  SCENE_ROOT_CONTROL_KEYS.every((key) => Object.is(previous[key], next[key]));

export const useSceneRootControls = (): SceneRootControls =>
  useControlsSelector(selectControls, areSceneRootControlsEqual);
