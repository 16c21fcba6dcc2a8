/*
 * Builds a runtime state around a real scene graph and uniforms, with a field source and an
 * observer that keep records in closures. Uploads set the topology that the field reports, and
 * bakes set the step that the next bake counts from, so tests can read the effects of the runtime
 * from `uploads` and `bakes`.
 */
import { BoxGeometry, Group } from 'three/webgpu';
import type { RendererFeatureFrame } from '#engine';
import type { ObserverBakeParameters } from '../field/observerBakeRecords';
import { createIdleLogoHologram } from '../volume/idleLogoHologram';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import { createRaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';
import { createRestingState } from './restingState';

/** A runtime whose field and observer keep the books of real ones, but draw nothing. */
export function createRuntimeStateFixture() {
  const uniforms = createRaymarchUniforms();
  const bakes: ObserverBakeParameters[] = [];
  const uploads: RendererFeatureFrame[] = [];
  let topology: RendererFeatureFrame['topology'] | null = null;
  const revision = 0;
  let compile: () => Promise<void> = async () => {};
  let resetToken = '';
  let stepIndex = 0;

  const state = {
    method: 'raymarch',
    points: new Group(),
    visualRoot: new Group(),
    cymaticRoot: new Group(),
    volumeMesh: createRaymarchVolumeMesh({ radius: 3, uniforms }),
    idleOverlay: createIdleLogoHologram({ tesselGeometry: new BoxGeometry(), uniforms }),
    uniforms,
    fieldSource: {
      ensureBasis: () => true,
      upload(frame: RendererFeatureFrame) {
        uploads.push(frame);
        topology = frame.topology;
        return { accepted: true, epochChanged: false, revision };
      },
      buildTables: async () => {},
      // Looks the function up when called, so a test can replace it through the setter after the
      // state has been built.
      compile: () => compile(),
      prepare: () => true,
      read: () => ({
        revision,
        frameId: 0,
        topology,
        basis: topology,
        basisCompileCount: revision,
        observationUploadCount: uploads.length,
        textureBytes: 0,
        disposed: false,
      }),
      dispose() {},
    },
    fieldCache: {
      compile: async () => {},
      bake(_renderer: never, parameters: ObserverBakeParameters) {
        // Steps are sixtieths of a second. The small margin keeps 12800 / 48000 seconds, which is
        // step 16, from rounding down to 15.
        const next = Math.floor(parameters.observationTimeSeconds * 60 + 1e-9);
        const reset = parameters.observationResetToken !== resetToken;
        const stepCount = reset ? 0 : next - stepIndex;
        resetToken = parameters.observationResetToken;
        stepIndex = next;
        // Two observations within one step bake once: at 48000 samples a second frames 2 and 3 end
        // at 1.28 and 1.92, both step 1. A reset is baked even with 0 steps.
        if (!reset && stepCount === 0) return { baked: false, reset, advanced: false, stepCount };
        bakes.push(parameters);
        return { baked: true, reset, advanced: !reset, stepCount };
      },
      updatePresentationCache: () => true,
      getObserverState: () => ({
        hasHistory: bakes.length > 0,
        stepIndex,
        checkpointKey: null,
        checkpointStepIndex: null,
      }),
      dispose() {},
    },
    ...createRestingState(),
  } as unknown as RaymarchRuntimeState;

  return {
    state,
    bakes,
    uploads,
    set compile(next: () => Promise<void>) {
      compile = next;
    },
  };
}
