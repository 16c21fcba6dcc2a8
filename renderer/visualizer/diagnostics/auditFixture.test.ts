import { PerspectiveCamera, Scene, type WebGPURenderer } from 'three/webgpu';
import { expect, test, vi } from 'vitest';
import { createRendererFeatureFrame } from '#engine';
import { createModelFixture } from '../runtime/featureModel.fixture';
import type { RaymarchInstrument } from '../runtime/raymarchInstrument';
import { createRuntimeStateFixture } from '../runtime/runtimeState.fixture';
import { createRaymarchAuditFixtureAdapter } from './auditFixture';
import type { FixtureDescriptor, FixtureRuntimeState } from './auditFixtureDescriptor';

const slots = (modes: number) => ({
  identitySlots: new Float32Array(3 * modes),
  coefficientSlots: new Float32Array(modes).fill(0.5),
  phaseSlots: new Float32Array(4 * modes),
  spectralMomentSlots: new Float32Array(4 * modes),
  metadataSlots: new Float32Array(4 * modes).fill(300),
});

function createFixture() {
  const runtime = createRuntimeStateFixture();
  const state = runtime.state as FixtureRuntimeState;
  state.effectiveCavityGeometry = 'rectangular';
  const camera = new PerspectiveCamera();
  camera.position.set(1, 2, 3);
  camera.updateMatrixWorld();
  const gl = {
    domElement: { width: 64, height: 48 },
    toneMapping: 4,
    toneMappingExposure: 1,
    getPixelRatio: () => 1,
  } as unknown as WebGPURenderer;
  const tick = vi.fn();
  let controls = { densityGain: 3.5 };
  const fixture = createRaymarchAuditFixtureAdapter({
    read: () => ({
      camera,
      scene: new Scene(),
      gl,
      postNodesRef: { current: null },
      ensurePipeline: () => null,
    }),
    instrumentRef: { current: { runtimeState: state, tick } as unknown as RaymarchInstrument },
    renderProfileRef: { current: null },
    readControls: () => controls,
    restoreControls: (saved) => {
      controls = saved as typeof controls;
    },
    requestFrame: () => {},
  });
  return { fixture, adapter: fixture.adapter, state, camera, gl, tick };
}

const liveFrame = createRendererFeatureFrame(createModelFixture());

/** A runtime that keeps single modes, as the reference renderer does. */
async function readDescriptor({ fixture, adapter, state }: ReturnType<typeof createFixture>) {
  fixture.observeAuthoritativeFrame(liveFrame);
  state.modalFieldCapacity = 4;
  state.modalDescriptor = { fieldAuthority: 'complete', slotViews: slots(6) };
  const sources = await adapter.readFrozenDescriptorSources();
  return {
    ...sources,
    descriptorId: 'test',
    modal: { ...sources.modal, fieldAuthority: 'complete' },
    checkpoint: { mode: 'base' },
  } as FixtureDescriptor;
}

test('nothing is suspended, and nothing can be frozen of a runtime without single modes', async () => {
  const { fixture, adapter } = createFixture();
  expect(fixture.renderFixtureFrame()).toBe(false);
  await expect(adapter.readFrozenDescriptorSources()).rejects.toThrow('No authoritative live feature frame');
  fixture.observeAuthoritativeFrame(liveFrame);
  await expect(adapter.readFrozenDescriptorSources()).rejects.toThrow(
    'The live modal field authority is not complete',
  );
});

test('a described picture takes the place of the live one until everything is put back', async () => {
  const surface = createFixture();
  const { fixture, adapter, camera, gl, tick, state } = surface;
  const descriptor = await readDescriptor(surface);
  expect(descriptor.modal).toMatchObject({ capacity: 4, activeModeCount: 0 });
  const saved = await adapter.snapshotCanonicalState();
  await adapter.suspendProducers();
  expect(fixture.renderFixtureFrame()).toBe(true);
  expect(tick).not.toHaveBeenCalled();

  const moved = { ...descriptor, post: { ...descriptor.post, exposure: 2 } };
  camera.position.set(9, 9, 9);
  await adapter.installDescriptor({ descriptor: moved, descriptorHash: 'hash' });
  expect(camera.position.toArray().map(Math.round)).toEqual([1, 2, 3]);
  expect(fixture.renderFixtureFrame()).toBe(true);
  expect(tick).toHaveBeenCalledTimes(1);
  expect(await adapter.readSeal()).toMatchObject({ descriptorHash: 'hash', producerEpoch: 1 });

  await adapter.clearFixtureState();
  expect(fixture.renderFixtureFrame()).toBe(true);
  await adapter.restoreCanonicalState(saved);
  expect(fixture.renderFixtureFrame()).toBe(false);
  expect([gl.toneMappingExposure, camera.matrixAutoUpdate]).toEqual([1, true]);
  fixture.observeAuthoritativeFrame(liveFrame);
  await adapter.awaitFreshAuthoritativePacket();
  expect(state.baseOnly).toBe(false);
});

test.each<[string, (descriptor: FixtureDescriptor) => object, string]>([
  ['another size', ({ domain }) => ({ domain: { ...domain, radius: 3 + 1e-8 } }), 'domain radius'],
  [
    'another plasma',
    ({ material }) => ({
      material: { ...material, densityGain: 1, plasmaExtinctionCoefficient: 0.6 + 1e-11 },
    }),
    'plasma extinction',
  ],
  [
    'another sheet',
    ({ material }) => ({ material: { ...material, observerSheetFwhmWorld: 0.09 } }),
    'observer or plasma calibration',
  ],
])('a description of %s is refused', async (_name, change, message) => {
  const surface = createFixture();
  const descriptor = await readDescriptor(surface);
  await surface.adapter.suspendProducers();
  await surface.adapter.installDescriptor({
    descriptor: { ...descriptor, ...change(descriptor) },
    descriptorHash: 'hash',
  });
  surface.fixture.renderFixtureFrame();
  await expect(surface.adapter.awaitCheckpointReady()).rejects.toThrow(message);
});
