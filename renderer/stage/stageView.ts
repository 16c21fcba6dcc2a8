import {
  AUTOMATIC_CAMERA_INTENT,
  type CameraIntent,
  type CameraPose,
  type ControlValues,
  DEFAULT_PERFORMANCE_PROFILE,
  DEFAULT_SIDE_CAMERA_POSE,
  getDefaultControlValues,
  normalizePerformanceProfile,
  normalizeRenderQualityProfile,
  normalizeVisualizationMethod,
  type PerformanceProfile,
  type RenderQualityProfile,
  resolveCameraIntentPose,
} from '#engine';

/** All that the stage's scene is rendered anew for. What changes with every frame or every turn of a knob isn't here. */
export interface StageViewState {
  /** The page has a session. */
  readonly connected: boolean;
  readonly visualizationMethod: string;
  readonly renderQualityPreset: PerformanceProfile;
  readonly resolvedRenderProfile: RenderQualityProfile | null;
  readonly backgroundColor: string;
  readonly cameraIntent: CameraIntent;
  /** Live input runs, so that the automatic camera takes its place in front of it. */
  readonly cameraActive: boolean;
  readonly canonicalCameraPose: CameraPose;
  /** Each growth is a jump of the camera instead of a movement. */
  readonly cameraCutNonce: number;
  readonly adaptiveResetNonce: number;
  /** Each growth applies the controls as a whole. */
  readonly structuralControlsVersion: number;
  /** A bootstrap has come: from then on the page analyses the show's sound and renders without end. */
  readonly authoritativeRuntimeActive: boolean;
  /** Somebody sees what is drawn; otherwise the picture only moves on. */
  readonly presentationEnabled: boolean;
}

/** What a bootstrap or a command says about the view; the rest stays. */
interface StageViewPatch {
  readonly controls?: Partial<ControlValues> | null;
  readonly config?: { readonly resolvedRenderProfile?: unknown } | null;
  readonly resolvedRenderProfile?: unknown;
  readonly qualityPreset?: unknown;
  readonly visualizationMethod?: unknown;
  readonly backgroundColor?: unknown;
}

const INITIAL_VIEW: StageViewState = Object.freeze({
  connected: false,
  visualizationMethod: 'raymarch',
  renderQualityPreset: DEFAULT_PERFORMANCE_PROFILE,
  resolvedRenderProfile: null,
  backgroundColor: getDefaultControlValues().backgroundColor,
  cameraIntent: AUTOMATIC_CAMERA_INTENT,
  cameraActive: false,
  canonicalCameraPose: DEFAULT_SIDE_CAMERA_POSE,
  cameraCutNonce: 0,
  adaptiveResetNonce: 0,
  structuralControlsVersion: 0,
  authoritativeRuntimeActive: false,
  presentationEnabled: true,
});

const isColor = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

function readPatch(state: StageViewState, patch: StageViewPatch): Partial<StageViewState> {
  const { controls, config } = patch;
  return {
    resolvedRenderProfile:
      normalizeRenderQualityProfile(config?.resolvedRenderProfile) ??
      normalizeRenderQualityProfile(patch.resolvedRenderProfile) ??
      state.resolvedRenderProfile,
    renderQualityPreset: normalizePerformanceProfile(
      patch.qualityPreset ?? controls?.renderQualityPreset ?? state.renderQualityPreset,
    ),
    backgroundColor:
      [patch.backgroundColor, controls?.backgroundColor].find(isColor) ?? state.backgroundColor,
    visualizationMethod: normalizeVisualizationMethod(patch.visualizationMethod ?? state.visualizationMethod),
    connected: true,
  };
}

/** Holds what the scene is to look like, and tells its followers when that has really changed. */
export function createStageView() {
  let state = INITIAL_VIEW;
  const listeners = new Set<() => void>();

  function change(patch: Partial<StageViewState>): void {
    const next = { ...state, ...patch };
    if (JSON.stringify(next) === JSON.stringify(state)) return;
    state = next;
    for (const listener of [...listeners]) listener();
  }

  function poseCamera({ cameraIntent, cameraActive }: Pick<StageViewState, 'cameraIntent' | 'cameraActive'>) {
    return {
      cameraIntent,
      cameraActive,
      canonicalCameraPose: resolveCameraIntentPose({ intent: cameraIntent, active: cameraActive }),
    };
  }

  return {
    read: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    change,
    apply: (patch: StageViewPatch) => change(readPatch(state, patch)),
    /** The whole show at one moment, for a scene that may have shown another one. */
    applyBootstrap(patch: StageViewPatch) {
      change({ ...readPatch(state, patch), adaptiveResetNonce: state.adaptiveResetNonce + 1 });
    },
    applyStructuralControls(patch: StageViewPatch = {}) {
      change({ ...readPatch(state, patch), structuralControlsVersion: state.structuralControlsVersion + 1 });
    },
    cutCamera(cameraIntent: CameraIntent, cameraActive = state.cameraActive) {
      change({ ...poseCamera({ cameraIntent, cameraActive }), cameraCutNonce: state.cameraCutNonce + 1 });
    },
    moveCamera(cameraIntent: CameraIntent) {
      change(poseCamera({ ...state, cameraIntent }));
    },
  };
}
export type StageView = ReturnType<typeof createStageView>;
