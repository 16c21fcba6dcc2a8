import type { Group } from 'three/webgpu';
import type {
  AudioFeatureBasis,
  AudioFeatureTopologyPacket,
  CavityGeometry,
  RendererFeatureFrame,
} from '#engine';
import type { FieldSourceSnapshot, FieldUploadResult } from '../field/fieldSourceRecords';
import type { ObservationHistory } from '../field/observationHistory';
import type {
  ObserverBakeParameters,
  ObserverBakeResult,
  ObserverStateSnapshot,
} from '../field/observerBakeRecords';
import type { IdleLogoHologram } from '../volume/idleLogoHologram';
import type { RaymarchUniforms } from '../volume/raymarchUniforms';
import type { RaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import type { AdaptiveRaymarchHolder } from './adaptiveRaymarchState';
import type { PresentationPreparation } from './presentationRecords';
import type { ObservationDiscontinuity, RaymarchDebugSnapshot } from './raymarchDebugRecords';
import type { IdleLogoMotionState, SceneMotionState } from './sceneMotionState';

/** As much of the GPU's modal field as the runtime drives. */
interface RuntimeFieldSource {
  ensureBasis(basis: AudioFeatureBasis): boolean;
  upload(frame: RendererFeatureFrame): FieldUploadResult;
  buildTables(): Promise<void>;
  compile(renderer: never): Promise<void>;
  prepare(renderer: never): boolean;
  read(): FieldSourceSnapshot;
  dispose(): void;
}

/** As much of the observer as the runtime drives. */
interface RuntimeFieldCache {
  compile(renderer: never): Promise<void>;
  bake(renderer: never, parameters: ObserverBakeParameters): ObserverBakeResult;
  updatePresentationCache(renderer: never): boolean;
  getObserverState(): ObserverStateSnapshot;
  dispose(): void;
}

/** Observations that the GPU had no time for, so that a newer one stands for them. */
interface ObservationMerging {
  /** Set by the loop while the GPU can't keep up. */
  enabled: boolean;
  overtakenObservationCount: number;
  mergedStepCount: number;
}

/**
 * Everything that one visualizer surface owns of the cymatic volume: its scene graph, its GPU resources, the
 * observations on their way into the picture, and how far their presentation is prepared. Whoever called
 * `setup` owns it; the method's operations and the loop write it in place.
 */
export interface RaymarchRuntimeState extends AdaptiveRaymarchHolder {
  readonly method: 'raymarch';
  disposed?: boolean;

  /** The root that the scene mounts. */
  readonly points: Group;
  readonly object: Group;
  readonly visualRoot: Group;
  /** Turned by the scene's motion. */
  readonly cymaticRoot: Group;
  readonly volumeMesh: RaymarchVolumeMesh;
  /** The logo that shows while nothing sounds. */
  readonly idleOverlay: IdleLogoHologram;

  readonly uniforms: RaymarchUniforms;
  readonly fieldSource: RuntimeFieldSource;
  readonly fieldCache: RuntimeFieldCache;

  presentationReady: boolean;
  preparation: PresentationPreparation | null;
  preparedPresentationKey: string | null;
  presentationFailure: string | null;
  /** Counts revocations. */
  presentationRevision: number;
  requestedBasis: AudioFeatureBasis | null;
  basisRequestRevision: number;
  preparationCompileCount: number;

  observationTopology: AudioFeatureTopologyPacket | null;
  observationHistory: ObservationHistory | null;
  latestFeatureFrame: RendererFeatureFrame | null;
  uploadedFeatureFrame: RendererFeatureFrame | null;
  lastBakedFeatureFrame: RendererFeatureFrame | null;
  lastObserverResetToken: string | null;
  cymaticObserverBakeResult: ObserverBakeResult | null;
  observationDiscontinuity?: ObservationDiscontinuity;
  readonly observationMerging: ObservationMerging;

  requestedCavityGeometry: CavityGeometry;
  effectiveCavityGeometry: CavityGeometry;
  reactivityTuning: { motionAmount: number };
  cymaticObserverTuning: { geometryExposureSeconds: number };
  baseDensityGain: number;
  requestedRaymarchSteps?: number;
  effectiveRaymarchSteps?: number;
  auditEnabled?: boolean;

  sceneMotion: SceneMotionState;
  idleLogoMotion: IdleLogoMotionState;

  responseEnvelope: number;
  motionSignal: number;
  bloomResponseSignal: number;
  scaleSignal: number;
  accentEnvelope: number;

  debugSnapshot: RaymarchDebugSnapshot | null;
}
