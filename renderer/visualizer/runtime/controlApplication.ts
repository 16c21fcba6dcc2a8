import { Color, type Renderer } from 'three/webgpu';
import {
  BLOOM_ENHANCER_LIMITS,
  type BoundaryMode,
  type CavityGeometry,
  type ControlValues,
  clamp,
  clamp01,
  clampGeometryExposureSeconds,
  normalizeCavityGeometry,
  normalizePerformanceProfile,
  normalizeRaymarchStepCount,
  normalizeVolumeShape,
  type PerformanceProfile,
  REACTIVITY_DEFAULTS,
  REFERENCE_RAYMARCH_STEPS,
  RENDER_DEFAULTS,
  type RenderQualityProfile,
  resolveEffectiveCavityGeometry,
  resolveLowStepBloomGuard,
  resolveStepCompensation,
  type VolumeShape,
} from '#engine';
import { normalizeOutputMode, type OutputMode } from '#shared';
import { type AuditSettings, readAuditSettings } from '../../state/auditSettings';
import { applyOutputTopology, setPostBloomUniforms } from '../post/outputTopology';
import type { PostNodes, PostPipeline } from '../post/postNodes';
import { cutTemporalHistoryForContent } from '../post/temporalHistory';
import { applyIdleLogoAppearance } from '../volume/idleLogoHologram';
import {
  applyRaymarchVolumeShape,
  recordRaymarchBoundaryMode,
  recordRaymarchCavityGeometry,
} from '../volume/raymarchVolumeMesh';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';
import { applyRaymarchStepBudget } from './stepBudget';

/** The controls as a surface holds them; only some hosts add an output mode. */
export type SurfaceControls = Partial<ControlValues> & { outputMode?: OutputMode };

/** The post pipeline that control application writes to. */
export interface SurfaceOutput {
  readonly ensurePipeline: () => PostPipeline | null | undefined;
  readonly postNodesRef: { readonly current: PostNodes | null | undefined };
  readonly renderProfileRef: { readonly current: Partial<RenderQualityProfile> | null | undefined };
}

interface SharedControlSnapshot {
  backgroundColor: string | undefined;
  performanceHudEnabled: boolean;
  renderQualityPreset: PerformanceProfile;
  customTargetFps: number;
  traaEnabled: boolean;
  clearAlpha: 0;
  visualizationMethod: 'raymarch';
  cameraLocked: boolean;
}

interface OutputControlSnapshot {
  bloomEnabled: boolean;
  outputMode: OutputMode;
  outputBackgroundColor: string;
  smaaEnabled: boolean;
}

interface VisualizationControlSnapshot {
  uniforms: {
    volumeColor: string;
    surfaceColor: string;
    colorMode: 'static' | 'spectral';
    spectralChroma: number;
    boundaryMode: BoundaryMode;
    volumeShape: VolumeShape;
    requestedCavityGeometry: CavityGeometry;
    effectiveCavityGeometry: CavityGeometry;
    idleLogoIntensity: number;
    idleLogoSize: number;
    idleLogoColor: string;
    densityGain: number;
    motionAmount: number;
    laserDeflectionGain: number;
    causticStrength: number;
    laserFocus: number;
    raymarchSteps: number;
  };
  overlay: { visible: boolean; scale: number };
  observer: { patternPersistenceSeconds: number };
}

interface BloomControlSnapshot {
  enabled: boolean;
  strength: number;
  radius: number;
  threshold: number;
  stepReference: number;
  stepCompensation: number;
  lowStepBloomGuard: number;
}

/** The controls as the renderer took them. */
export interface AppliedControls {
  shared: SharedControlSnapshot;
  output: OutputControlSnapshot;
  visualization: VisualizationControlSnapshot;
  bloom: BloomControlSnapshot;
  audit: AuditSettings;
}

export interface ControlApplication {
  readonly renderer: Pick<Renderer, 'setClearColor'>;
  readonly state: RaymarchRuntimeState;
  readonly controls: SurfaceControls;
  readonly output: SurfaceOutput;
  readonly surfaceOutputMode: OutputMode | null;
  /** False while a slow GPU rests: a glow over the whole screen costs more than the small logo that it is for. */
  readonly bloomAffordable: boolean;
}

const BLACK = '#000000';
const isBloomAllowed = ({ renderProfileRef }: SurfaceOutput) =>
  renderProfileRef.current?.bloomAllowed !== false;
const toHex = (color: Color) => `#${color.getHexString()}`;

/** A preview is opaque whatever the controls say, unless the surface itself asks for something else. */
function resolveSurfaceOutputControls({
  controls,
  output,
  surfaceOutputMode,
  bloomAffordable,
}: ControlApplication): SurfaceControls {
  const resolved = bloomAffordable ? controls : { ...controls, bloomEnabled: false };
  if (surfaceOutputMode) return { ...resolved, outputMode: normalizeOutputMode(surfaceOutputMode) };
  const isExternal = output.renderProfileRef.current?.renderContext === 'external-output';
  return !isExternal && controls.outputMode === 'transparent'
    ? { ...resolved, outputMode: 'opaque', outputBackgroundColor: BLACK }
    : resolved;
}

function applySharedRendererControls({ renderer, controls }: ControlApplication): SharedControlSnapshot {
  renderer.setClearColor(0x000000, 0);
  return {
    backgroundColor: controls.backgroundColor,
    performanceHudEnabled: Boolean(controls.performanceHudEnabled),
    renderQualityPreset: normalizePerformanceProfile(controls.renderQualityPreset),
    customTargetFps: controls.customTargetFps ?? RENDER_DEFAULTS.customTargetFps,
    traaEnabled: controls.traaEnabled === true,
    clearAlpha: 0,
    visualizationMethod: 'raymarch',
    cameraLocked: Boolean(controls.cameraLocked),
  };
}

const wantedBackground = new Color();

function applyOutputControls(output: SurfaceOutput, controls: SurfaceControls): OutputControlSnapshot {
  const outputBackgroundColor = controls.outputBackgroundColor ?? BLACK;
  const pipeline = output.ensurePipeline();
  const postNodes = output.postNodesRef.current;
  if (pipeline && postNodes) {
    const background = postNodes.outputUniforms.backgroundColor.value;
    wantedBackground.set(outputBackgroundColor);
    if (!background.equals(wantedBackground)) {
      background.copy(wantedBackground);
      cutTemporalHistoryForContent(postNodes);
    }
  }
  return {
    bloomEnabled: Boolean(controls.bloomEnabled) && isBloomAllowed(output),
    outputMode: normalizeOutputMode(controls.outputMode),
    outputBackgroundColor,
    smaaEnabled: controls.smaaEnabled !== false,
  };
}

function applyVolumeMaterialControls(state: RaymarchRuntimeState, controls: SurfaceControls): void {
  const { uniforms, volumeMesh, idleOverlay } = state;
  uniforms.uSpectralPresentationEnabled.value = controls.colorMode === 'spectral' ? 1 : 0;
  uniforms.uSpectralChroma.value = clamp01(controls.spectralChroma ?? 1);
  uniforms.uColor.value.set(controls.volumeColor ?? RENDER_DEFAULTS.volumeColor);
  uniforms.uCausticColor.value.set(controls.surfaceColor ?? RENDER_DEFAULTS.surfaceColor);

  uniforms.uBoundaryMode.value = controls.boundaryMode === 'dirichlet' ? 0 : 1;
  recordRaymarchBoundaryMode(volumeMesh, controls.boundaryMode);
  applyRaymarchVolumeShape(volumeMesh, normalizeVolumeShape(controls.volumeShape));
  state.requestedCavityGeometry = normalizeCavityGeometry(controls.cavityGeometry);
  state.effectiveCavityGeometry = resolveEffectiveCavityGeometry(state.requestedCavityGeometry);
  recordRaymarchCavityGeometry(volumeMesh, state.effectiveCavityGeometry);

  const idleLogoSize = controls.idleLogoSize ?? RENDER_DEFAULTS.idleLogoSize;
  uniforms.uIdleLogoSize.value = idleLogoSize;
  idleOverlay.scale.setScalar(idleLogoSize);
  applyIdleLogoAppearance(idleOverlay, {
    color: controls.idleLogoColor ?? RENDER_DEFAULTS.idleLogoColor,
    intensity: controls.idleLogoIntensity ?? RENDER_DEFAULTS.idleLogoIntensity,
  });

  state.baseDensityGain = controls.densityGain ?? state.baseDensityGain;
  uniforms.uDensityGain.value = state.baseDensityGain;
  state.reactivityTuning = { motionAmount: controls.motionAmount ?? REACTIVITY_DEFAULTS.motionAmount };
  state.cymaticObserverTuning = {
    geometryExposureSeconds: clampGeometryExposureSeconds(
      controls.patternPersistenceSeconds ?? state.cymaticObserverTuning.geometryExposureSeconds,
    ),
  };
  const steps = normalizeRaymarchStepCount(controls.raymarchSteps ?? REFERENCE_RAYMARCH_STEPS);
  applyRaymarchStepBudget(state, controls, steps);
}

function applyVisualizationControls(
  state: RaymarchRuntimeState,
  controls: SurfaceControls,
): VisualizationControlSnapshot {
  applyVolumeMaterialControls(state, controls);
  const { uniforms, volumeMesh, idleOverlay } = state;
  uniforms.uLaserDeflectionGain.value = controls.laserDeflectionGain ?? uniforms.uLaserDeflectionGain.value;
  uniforms.uCausticStrength.value = controls.holographicIntensity ?? uniforms.uCausticStrength.value;
  uniforms.uLaserFocus.value = controls.holographicFresnelPower ?? uniforms.uLaserFocus.value;
  return {
    uniforms: {
      volumeColor: toHex(uniforms.uColor.value),
      surfaceColor: toHex(uniforms.uCausticColor.value),
      colorMode: uniforms.uSpectralPresentationEnabled.value > 0 ? 'spectral' : 'static',
      spectralChroma: uniforms.uSpectralChroma.value,
      boundaryMode: volumeMesh.userData.raymarchBoundaryMode,
      volumeShape: volumeMesh.userData.raymarchVolumeShape,
      requestedCavityGeometry: state.requestedCavityGeometry,
      effectiveCavityGeometry: state.effectiveCavityGeometry,
      idleLogoIntensity: uniforms.uIdleLogoIntensity.value,
      idleLogoSize: uniforms.uIdleLogoSize.value,
      idleLogoColor: toHex(uniforms.uIdleLogoColor.value),
      densityGain: uniforms.uDensityGain.value,
      motionAmount: state.reactivityTuning.motionAmount,
      laserDeflectionGain: uniforms.uLaserDeflectionGain.value,
      causticStrength: uniforms.uCausticStrength.value,
      laserFocus: uniforms.uLaserFocus.value,
      raymarchSteps: Math.round(volumeMesh.material.steps),
    },
    overlay: { visible: idleOverlay.visible, scale: idleOverlay.scale.x },
    observer: { patternPersistenceSeconds: state.cymaticObserverTuning.geometryExposureSeconds },
  };
}

/** Few samples make a noisy picture, whose halo is held back a little. */
function applyBloomControls(
  state: RaymarchRuntimeState,
  output: SurfaceOutput,
  controls: SurfaceControls,
): BloomControlSnapshot {
  const steps = normalizeRaymarchStepCount(
    controls.raymarchSteps ?? state.requestedRaymarchSteps ?? state.volumeMesh.material.steps,
  );
  const guard = resolveLowStepBloomGuard(steps);
  const { maximumStrength, maximumRadius, minimumThreshold } = BLOOM_ENHANCER_LIMITS;
  const settings = {
    enabled: Boolean(controls.bloomEnabled) && isBloomAllowed(output),
    strength: clamp(Number(controls.bloomStrength) * (1 - 0.12 * guard), 0, maximumStrength),
    radius: clamp(Number(controls.bloomRadius), 0, maximumRadius),
    threshold: clamp(Number(controls.bloomThreshold) + 0.05 * guard, minimumThreshold, 1),
  };
  const pipeline = output.ensurePipeline();
  const postNodes = output.postNodesRef.current;
  if (pipeline && postNodes) {
    setPostBloomUniforms(postNodes, settings);
    applyOutputTopology(pipeline, postNodes, {
      outputMode: normalizeOutputMode(controls.outputMode),
      smaaEnabled: controls.smaaEnabled !== false,
    });
  }
  return {
    ...settings,
    stepReference: REFERENCE_RAYMARCH_STEPS,
    stepCompensation: resolveStepCompensation(steps),
    lowStepBloomGuard: guard,
  };
}

/** Lets every control take effect, and tells what came of it. */
export function applyRendererControls(application: ControlApplication): AppliedControls {
  const { state, controls, output } = application;
  const outputControls = resolveSurfaceOutputControls(application);
  const applied = {
    shared: applySharedRendererControls(application),
    output: applyOutputControls(output, outputControls),
    visualization: applyVisualizationControls(state, controls),
    bloom: applyBloomControls(state, output, outputControls),
    audit: readAuditSettings(controls),
  };
  state.auditEnabled = applied.audit.enabled;
  return applied;
}
