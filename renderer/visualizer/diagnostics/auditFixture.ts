import type { Camera, Matrix4, Scene, WebGPURenderer } from 'three/webgpu';
import type { RendererFeatureFrame, RenderQualityProfile } from '#engine';
import { createOffscreenCaptureSession, type OffscreenCaptureSession } from '../post/offscreenCaptureSession';
import { applyOutputTopology, setPostBloomUniforms } from '../post/outputTopology';
import type { PostNodes, PostPipeline } from '../post/postNodes';
import type { SurfaceControls } from '../runtime/controlApplication';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import {
  applyFixtureDescriptor,
  type FixtureDescriptor,
  type FixtureRuntimeState,
  readFrozenDescriptorSources,
} from './auditFixtureDescriptor';
import { buildFixtureFeatureFrame } from './auditFixtureFrame';

/** Set to "1" by builds that are made to be compared with a reference renderer. */
declare const RAYMARCH_AUDIT_FIXTURE: string | undefined;
const RAYMARCH_AUDIT_FIXTURE_ENABLED =
  typeof RAYMARCH_AUDIT_FIXTURE !== 'undefined' && RAYMARCH_AUDIT_FIXTURE === '1';

const LONGEST_WAIT_MS = 12_000;

interface CanonicalState {
  readonly controls: SurfaceControls;
  readonly camera: {
    readonly matrixAutoUpdate: boolean;
    readonly matrix: Matrix4;
    readonly matrixWorld: Matrix4;
    readonly matrixWorldInverse: Matrix4;
    readonly projectionMatrix: Matrix4;
    readonly projectionMatrixInverse: Matrix4;
  };
  readonly authoritativeFrameSerial: number;
  readonly baseDensityGain: number;
  readonly rendererExposure: number;
}

/** What the fixture draws with: the surface that shows the picture. */
interface AuditedSurface {
  readonly camera: Camera;
  readonly scene: Scene;
  readonly gl: WebGPURenderer;
  readonly ensurePipeline: () => PostPipeline | null;
  readonly postNodesRef: { readonly current: PostNodes | null };
}

export interface AuditFixtureOptions {
  readonly read: () => AuditedSurface;
  readonly instrumentRef: { readonly current: RaymarchInstrument | null };
  readonly renderProfileRef: { readonly current: RenderQualityProfile | null };
  readonly readControls: () => SurfaceControls;
  readonly restoreControls: (controls: SurfaceControls) => void;
  readonly requestFrame: () => void;
  readonly createCaptureSession?: typeof createOffscreenCaptureSession;
}

export type AuditFixture = ReturnType<typeof createRaymarchAuditFixtureAdapter>;

declare global {
  var __tesselRaymarchAuditFixtureRuntimeAdapter: AuditFixture['adapter'] | undefined;
}

const nextFrame = () =>
  new Promise<void>((resolve) => {
    if (typeof requestAnimationFrame === 'function') requestAnimationFrame(() => resolve());
    else setTimeout(resolve);
  });

async function waitFor(isDone: () => boolean, timeoutMessage: string): Promise<void> {
  const deadlineMs = performance.now() + LONGEST_WAIT_MS;
  while (!isDone()) {
    if (performance.now() > deadlineMs) throw new Error(timeoutMessage);
    await nextFrame();
  }
}

/**
 * Lets a test outside the page freeze the live picture, have a described one drawn in its place, and take its
 * pixels for comparison with a reference renderer. Nothing can suspend the live picture without the adapter, which
 * only special builds put on the page.
 */
export function createRaymarchAuditFixtureAdapter({
  read,
  instrumentRef,
  renderProfileRef,
  readControls,
  restoreControls,
  requestFrame,
  createCaptureSession = createOffscreenCaptureSession,
}: AuditFixtureOptions) {
  let suspended = false;
  let installed: {
    readonly descriptor: FixtureDescriptor;
    readonly descriptorHash: string;
    readonly frame: ReturnType<typeof buildFixtureFeatureFrame>;
  } | null = null;
  let ready = false;
  let installError: unknown = null;
  let captureSession: OffscreenCaptureSession | null = null;
  let aovGeneration = 0;
  let fixtureFrameRevision = 0;
  let producerEpoch = 0;
  let authoritativeFrameSerial = 0;
  let restoreRequiresFrameAfter: number | null = null;
  let lastAuthoritativeFrame: RendererFeatureFrame | null = null;

  function runtimeState(): FixtureRuntimeState {
    const state = instrumentRef.current?.runtimeState;
    if (!state) throw new Error('The active raymarch runtime is unavailable.');
    return state;
  }

  const clearReadiness = () => {
    ready = false;
    installError = null;
  };
  const endCapture = () => {
    captureSession?.dispose();
    captureSession = null;
  };

  async function readSeal() {
    const state = instrumentRef.current?.runtimeState as FixtureRuntimeState | undefined;
    const planRevision = state?.modalUpload?.basisPlanRevision ?? 0;
    return {
      descriptorHash: installed?.descriptorHash ?? null,
      modalGeneration: planRevision,
      spectralGeneration: planRevision,
      fieldGeneration: state?.modalUpload?.driveUpdateCount ?? 0,
      transportGeneration: null,
      aovGeneration,
      kernelIdentity: installed?.descriptor.output.volumeKernelIdentity ?? null,
      transportDispatchCount: 0,
      producerEpoch,
      phaseEvaluationTimeSec:
        state?.modalPhaseEvaluationEpoch ?? installed?.descriptor.phase.evaluationTimeSec ?? null,
    };
  }

  const adapter = Object.freeze({
    async snapshotCanonicalState(): Promise<CanonicalState> {
      const state = runtimeState();
      const { camera, gl } = read();
      return {
        controls: { ...readControls() },
        camera: {
          matrixAutoUpdate: camera.matrixAutoUpdate,
          matrix: camera.matrix.clone(),
          matrixWorld: camera.matrixWorld.clone(),
          matrixWorldInverse: camera.matrixWorldInverse.clone(),
          projectionMatrix: camera.projectionMatrix.clone(),
          projectionMatrixInverse: camera.projectionMatrixInverse.clone(),
        },
        authoritativeFrameSerial,
        baseDensityGain: state.baseDensityGain,
        rendererExposure: gl.toneMappingExposure,
      };
    },
    async suspendProducers() {
      suspended = true;
      producerEpoch += 1;
    },
    async readFrozenDescriptorSources() {
      const { camera, gl } = read();
      const state = runtimeState();
      return readFrozenDescriptorSources({
        state,
        frame: lastAuthoritativeFrame,
        gl,
        camera,
        controls: readControls(),
      });
    },
    async installDescriptor({
      descriptor,
      descriptorHash,
    }: {
      descriptor: FixtureDescriptor;
      descriptorHash: string;
    }) {
      const { modalFieldCapacity = Number.POSITIVE_INFINITY } = runtimeState();
      if (descriptor.modal.capacity > modalFieldCapacity) {
        throw new Error('Fixture modal capacity exceeds the active runtime capacity.');
      }
      fixtureFrameRevision += 1;
      const frame = buildFixtureFeatureFrame(descriptor, descriptorHash, fixtureFrameRevision);
      installed = { descriptor, descriptorHash, frame };
      const { camera, gl } = read();
      camera.matrixAutoUpdate = false;
      camera.matrixWorldInverse.fromArray([...descriptor.camera.viewMatrix]);
      camera.matrixWorld.copy(camera.matrixWorldInverse).invert();
      camera.matrix.copy(camera.matrixWorld);
      camera.projectionMatrix.fromArray([...descriptor.camera.projectionMatrix]);
      camera.projectionMatrixInverse.copy(camera.projectionMatrix).invert();
      camera.matrixWorld.decompose(camera.position, camera.quaternion, camera.scale);
      gl.toneMappingExposure = descriptor.post.exposure;
      clearReadiness();
      requestFrame();
    },
    async awaitCheckpointReady() {
      await waitFor(() => {
        if (installError) throw installError;
        return ready;
      }, 'Timed out waiting for the production base checkpoint and AOVs.');
      return { ready: true };
    },
    readSeal,
    readCurrentSeal: readSeal,
    async exportBuffers() {
      if (!captureSession || !installed) throw new Error('Fixture capture session is unavailable.');
      captureSession.renderFrame();
      const [displayRgba, checkpointAovs] = await Promise.all([
        captureSession.readPixelsAsync(),
        captureSession.readCheckpointAovsAsync(),
      ]);
      const { descriptor, descriptorHash } = installed;
      const { width, height } = descriptor.output;
      return {
        descriptorId: descriptor.descriptorId,
        descriptorHash,
        width,
        height,
        displayRgba,
        checkpointAovs,
      };
    },
    async clearFixtureState() {
      endCapture();
      aovGeneration = 0;
      const state = instrumentRef.current?.runtimeState as FixtureRuntimeState | undefined;
      if (state) state.baseOnly = false;
      installed = null;
      clearReadiness();
    },
    async restoreCanonicalState(saved: CanonicalState) {
      const { camera, gl } = read();
      const { matrixAutoUpdate, ...matrices } = saved.camera;
      camera.matrixAutoUpdate = matrixAutoUpdate;
      for (const [name, matrix] of Object.entries(matrices)) {
        camera[name as keyof typeof matrices].copy(matrix);
      }
      camera.matrixWorld.decompose(camera.position, camera.quaternion, camera.scale);
      camera.updateMatrixWorld();
      restoreControls(saved.controls);
      runtimeState().baseDensityGain = saved.baseDensityGain;
      gl.toneMappingExposure = saved.rendererExposure;
      restoreRequiresFrameAfter = saved.authoritativeFrameSerial;
      suspended = false;
      producerEpoch += 1;
      requestFrame();
    },
    async awaitFreshAuthoritativePacket() {
      await waitFor(
        () => restoreRequiresFrameAfter === null || authoritativeFrameSerial > restoreRequiresFrameAfter,
        'Timed out waiting for a fresh authoritative live packet after teardown.',
      );
      restoreRequiresFrameAfter = null;
    },
  });

  /** Brings the described picture nearer to being ready: the field, the volume, then the capture. */
  function advanceFixture(
    instrument: RaymarchInstrument,
    { descriptor, frame }: NonNullable<typeof installed>,
    postNodes: PostNodes | null,
  ) {
    const state = instrument.runtimeState as FixtureRuntimeState;
    const { gl, scene, camera } = read();
    applyFixtureDescriptor(state, descriptor);
    instrument.tick({
      renderer: gl,
      featureFrame: frame as unknown as RendererFeatureFrame,
      time: descriptor.phase.evaluationTimeSec,
      deltaTime: 0,
      postNodes,
    });
    if (!captureSession && state.volumeMesh.visible) {
      const { width, height } = descriptor.output;
      captureSession = createCaptureSession(gl, scene, camera, width, height, {
        renderProfile: renderProfileRef.current,
        checkpointAovMode: descriptor.checkpoint.mode === 'current' ? 'current' : 'base',
      });
      if (captureSession) {
        aovGeneration += 1;
        captureSession.renderFrame();
      }
    }
    ready =
      state.volumeMesh.visible &&
      (state.uniforms.uModalFieldModeCount?.value ?? 0) > 0 &&
      Boolean(state.modalUpload?.basisPlanRevision && state.modalUpload.driveFrame) &&
      aovGeneration > 0;
  }

  return Object.freeze({
    adapter,
    /** True when the live frame must not be drawn, because a described one stands in its place. */
    renderFixtureFrame(): boolean {
      if (!suspended) return false;
      const instrument = instrumentRef.current;
      if (!installed || !instrument) return true;
      try {
        const { gl: renderer, postNodesRef, ensurePipeline } = read();
        const pipeline = ensurePipeline();
        const postNodes = postNodesRef.current;
        if (!ready) advanceFixture(instrument, installed, postNodes);
        if (pipeline) {
          setPostBloomUniforms(postNodes, { enabled: false });
          applyOutputTopology(pipeline, postNodes, {
            outputMode: readControls().outputMode ?? 'opaque',
            temporalHistoryEnabled: false,
            smaaEnabled: false,
          });
          instrument.draw({
            renderer,
            draw: () => instrument.renderPipeline({ renderer, pipeline, postNodes }),
          });
        }
      } catch (error) {
        installError = error;
      }
      if (!ready) requestFrame();
      return true;
    },
    observeAuthoritativeFrame(frame: RendererFeatureFrame | null): void {
      if (suspended || frame?.renderAuthority === false) return;
      authoritativeFrameSerial += 1;
      lastAuthoritativeFrame = frame ?? lastAuthoritativeFrame;
    },
    dispose(): void {
      endCapture();
      suspended = false;
    },
  });
}

/** Puts the adapter on the page, in the builds made for it; answers how to end everything it began. */
export function installAuditFixtureAdapter(fixture: AuditFixture): () => void {
  const isInstalled = DEV_BUILD && RAYMARCH_AUDIT_FIXTURE_ENABLED;
  if (isInstalled) globalThis.__tesselRaymarchAuditFixtureRuntimeAdapter = fixture.adapter;
  return () => {
    fixture.dispose();
    if (globalThis.__tesselRaymarchAuditFixtureRuntimeAdapter === fixture.adapter) {
      delete globalThis.__tesselRaymarchAuditFixtureRuntimeAdapter;
    }
  };
}
