/*
 * Drives one visualizer surface from preparation through observations to a visible volume or the
 * idle logo, without a GPU: the fixture's field and observer only record what they are handed. A
 * frame has to pass through `prepare` until it reports ready; after that it goes either straight
 * into the observation queue or through `tick`, which enqueues it, bakes what waits and sets what
 * is visible. Runtime state is made afresh for each test, while the renderer, scene, camera and
 * default topology are shared and hold nothing that a test relies on changing.
 */
import { PerspectiveCamera, Scene } from 'three/webgpu';
import { describe, expect, test, vi } from 'vitest';
import { type CompleteAudioFeatureModel, createRendererFeatureFrame } from '#engine';
import type { CompilingRenderer } from '../gpu/passCompilation';
import { createModelFixture, createTopologyFixture } from './featureModel.fixture';
import { enqueueRaymarchObservation, revokeRaymarchObservations } from './observationAdmission';
import { prepareRaymarchPresentation } from './presentationPreparation';
import { failClosedRaymarchRuntime, tickRaymarchRuntime } from './raymarchTick';
import { createRuntimeStateFixture } from './runtimeState.fixture';

/**
 * The fixture's field and observer ignore the renderer they are given, so it needs only enough
 * shape for preparation to accept it.
 */
const renderer = {
  initialized: true,
  backend: {},
  getRenderTarget: () => null,
  setRenderTarget: () => {},
  compileAsync: async () => {},
} as CompilingRenderer;
const scene = new Scene();
const camera = new PerspectiveCamera();
const topology = createTopologyFixture();
/**
 * Consecutive frames end this many samples apart, so `heard(3)` ends at sample 1536.
 */
const HOP = 512;

/**
 * `change` is spread last and so can override the computed `endSample`; `of` moves the frame to
 * another topology.
 */
const heard = (frameId: number, change = {}, of = topology) =>
  createModelFixture({ frameId, endSample: frameId * HOP, ...change }, of);

/**
 * Takes the same steps as the first preparation test: the first call starts compiling, the one
 * after the compile draws the field, and the third activates the volume. One call fewer would
 * leave observations refused.
 */
async function createReadyRuntime() {
  const fixture = createRuntimeStateFixture();
  const prepare = (featureFrame: CompleteAudioFeatureModel | null, basis = null) =>
    prepareRaymarchPresentation(fixture.state, { renderer, scene, camera, featureFrame, basis });
  prepare(heard(1));
  await fixture.state.preparation?.promise;
  prepare(heard(1));
  expect(prepare(heard(1))).toMatchObject({ ready: true, activated: true });
  const tick = (model: CompleteAudioFeatureModel, time = 1) =>
    tickRaymarchRuntime({
      renderer,
      runtimeState: fixture.state,
      featureFrame: createRendererFeatureFrame(model),
      time,
    });
  // Extends the fixture in place, because a spread copy would lose the `compile` setter. `bakes`
  // and `uploads` remain the live arrays that the runtime writes to.
  return Object.assign(fixture, { prepare, tick });
}

describe('preparation', () => {
  test('compiles while frames go on, draws the field once, and only then shows the volume', async () => {
    const { state, ...fixture } = createRuntimeStateFixture();
    const prepare = () =>
      prepareRaymarchPresentation(state, { renderer, scene, camera, featureFrame: heard(1) });
    expect(prepare()).toEqual({ ready: false, pending: true });
    expect(prepare()).toEqual({ ready: false, pending: true });
    // Before the presentation is ready a sound is turned away, not kept for later.
    expect(enqueueRaymarchObservation(state, heard(2))).toBe(false);
    await state.preparation!.promise;
    // Compiling has finished, but this call only draws the field, so the volume is held back for
    // one more call.
    expect(prepare()).toEqual({ ready: false, pending: true });
    expect(prepare()).toEqual({ ready: true, resourcesReady: true, pending: false, activated: true });
    // `activated` marks the one call that made the volume ready; later calls stay ready without
    // it.
    expect(prepare()).toMatchObject({ activated: false });
    expect(state.preparationCompileCount).toBe(1);
    expect(fixture.uploads).toHaveLength(1);
  });

  test('a failure is told, and tried again only for another picture', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // Kept whole instead of destructured: `compile` is a setter, and assigning to it has to reach
    // the closure that the field source calls.
    const fixture = createRuntimeStateFixture();
    fixture.compile = () => Promise.reject(new Error('no shader'));
    const prepare = (of = topology) =>
      prepareRaymarchPresentation(fixture.state, { renderer, scene, camera, featureFrame: heard(1, {}, of) });
    prepare();
    await fixture.state.preparation!.promise;
    expect(prepare()).toEqual({ ready: false, pending: false, error: 'no shader' });
    expect(fixture.state.presentationFailure).toBe('no shader');
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
    // Compiling would succeed from here on, yet the count stays at 1, because the failed picture
    // was not attempted again by the second `prepare`.
    fixture.compile = async () => {};
    expect(fixture.state.preparationCompileCount).toBe(1);
    // Another boundary mode and exposure ask for a different picture, which lifts the failure as
    // soon as its own preparation begins.
    const other = createTopologyFixture({
      topologyRevision: 2,
      boundaryMode: 'neumann',
      exposureSeconds: 0.1,
    });
    expect(prepare(other)).toEqual({ ready: false, pending: true });
    expect(fixture.state.presentationFailure).toBeNull();
  });

  test('without a renderer that compiles, or for a topology that is over, nothing happens', async () => {
    const { state, prepare } = await createReadyRuntime();
    const newer = createTopologyFixture({ topologyRevision: 2 });
    // A higher topology revision alone needs no new compile, so it is ready within the same call.
    expect(prepare(heard(1, {}, newer))).toMatchObject({ ready: true, activated: true });
    // The fixture's field source reports the topology uploaded last, so this makes revision 2 the
    // current one.
    state.fieldSource.upload(createRendererFeatureFrame(heard(1, {}, newer))!);
    // Frame 5 is later in the sound than frame 1, but belongs to the earlier topology; the
    // revision decides, not the time.
    expect(prepare(heard(5))).toMatchObject({ reason: 'stale-topology' });
    const request = { renderer: null, scene, camera, featureFrame: heard(1, {}, newer) };
    expect(prepareRaymarchPresentation(state, request)).toMatchObject({ reason: 'renderer-unavailable' });
  });
});

describe('observations', () => {
  test('each is baked once and in order, and a newer generation starts over without compiling', async () => {
    const { state, bakes, tick, prepare } = await createReadyRuntime();
    for (const frameId of [2, 3, 4]) expect(enqueueRaymarchObservation(state, heard(frameId))).toBe(true);
    // Frame 3 comes again after frame 4. Its end sample of 9999 lies beyond 4 * 512 = 2048, but
    // the repeated frame number is enough to refuse it.
    expect(enqueueRaymarchObservation(state, heard(3, { endSample: 9999 }))).toBe(false);
    // The tick enqueues frame 5 behind 2, 3 and 4 and then drains them all, so the last one baked
    // is 5.
    tick(heard(5));
    expect(state.lastBakedFeatureFrame?.frameId).toBe(5);
    expect(state.volumeMesh.visible).toBe(true);
    expect(state.idleOverlay.visible).toBe(false);
    const baked = bakes.length;

    const newer = createTopologyFixture({ timelineRevision: 1 });
    // Leaves one old observation waiting, to show below that it is dropped and never baked.
    expect(enqueueRaymarchObservation(state, heard(6))).toBe(true);
    // The first sound of a newer timeline is itself refused: it only withdraws the old history and
    // hides the volume. The same sound is accepted once `prepare` has run for its topology.
    expect(enqueueRaymarchObservation(state, heard(1, {}, newer))).toBe(false);
    expect(state.observationHistory).toBeNull();
    expect(state.volumeMesh.visible).toBe(false);
    expect(prepare(heard(1, {}, newer))).toMatchObject({ ready: true, activated: true });
    expect(enqueueRaymarchObservation(state, heard(1, {}, newer))).toBe(true);
    expect(state.preparationCompileCount).toBe(1);
    // The old timeline can't come back, even with a frame number above those seen so far.
    expect(enqueueRaymarchObservation(state, heard(7))).toBe(false);
    expect(bakes).toHaveLength(baked);
  });

  test('an overflow is a gap that is told, and ends with the next sound', async () => {
    const { state, prepare } = await createReadyRuntime();
    // Nothing drains the queue here, so 64 observations fill it.
    for (let frameId = 1; frameId <= 64; frameId++) enqueueRaymarchObservation(state, heard(frameId));
    // The 65th doesn't push out the oldest one. The whole queue is given up, so the gap runs from
    // the end of frame 1 to the end of frame 65, and it stays open until a sound is accepted
    // again.
    expect(enqueueRaymarchObservation(state, heard(65))).toBe(false);
    expect(state.observationDiscontinuity).toMatchObject({
      count: 1,
      firstDiscardedEndSample: HOP,
      overflowEndSample: 65 * HOP,
      resumedEndSample: null,
    });
    prepare(heard(66));
    expect(enqueueRaymarchObservation(state, heard(66))).toBe(true);
    expect(state.observationDiscontinuity?.resumedEndSample).toBe(66 * HOP);
  });

  test('on a GPU that lags, the newest stands for all that it overtook, and nothing overflows', async () => {
    const { state, bakes, uploads, tick } = await createReadyRuntime();
    // Gives the observer its first bake, so that the merged one below continues from it instead of
    // counting as a reset with no steps.
    tick(heard(1));
    state.observationMerging.enabled = true;
    const before = { bakes: bakes.length, uploads: uploads.length };
    // 199 observations go in without a drain, far more than the 64 that fill the queue when
    // merging is off.
    for (let frameId = 2; frameId <= 200; frameId++) {
      expect(enqueueRaymarchObservation(state, heard(frameId))).toBe(true);
    }
    tick(heard(201));
    expect(bakes.length - before.bakes).toBe(1);
    expect(uploads.length - before.uploads).toBe(1);
    expect(state.lastBakedFeatureFrame?.frameId).toBe(201);
    expect(bakes.at(-1)).toMatchObject({ mergeSteps: true });
    // Frame 201 overtakes frames 2 to 200, which are 199. The steps fit 48000 samples a second:
    // frame 201 ends at floor(201 * 512 / 48000 * 60) = 128 and frame 1 at 0, so one bake covers
    // 128 steps, 127 of them merged.
    expect(state.observationMerging).toMatchObject({ overtakenObservationCount: 199, mergedStepCount: 127 });
    expect(state.observationDiscontinuity).toBeUndefined();
  });

  test('a changed persistence restarts the observer even while the source is paused', async () => {
    const { state, bakes, tick } = await createReadyRuntime();
    const held = heard(2, { sourcePhase: 'paused' });
    tick(held);
    // The same paused frame again must not add a bake, so the count taken next is a settled one.
    tick(held);
    const baked = bakes.length;
    state.cymaticObserverTuning = { geometryExposureSeconds: 1 };
    tick(held);
    tick(held);
    // Two ticks add one bake: the first restarts the observer and records its new reset token, the
    // second finds that token unchanged.
    expect(bakes).toHaveLength(baked + 1);
    expect(bakes.at(-1)).toMatchObject({ geometryExposureSeconds: 1, observationAdvancing: false });
  });
});

test('without a sound the logo shows, except while a live input is about to be heard', async () => {
  const { state, tick } = await createReadyRuntime();
  tick(heard(2));
  const close = (isLiveInputActive: boolean) => {
    failClosedRaymarchRuntime(state, { status: { isLiveInputActive }, time: 9 });
    return [state.volumeMesh.visible, state.idleOverlay.visible, state.responseEnvelope];
  };
  // The three values are the volume, the logo and the response envelope; a live input leaves both
  // of the first two dark.
  expect(close(false)).toEqual([false, true, 0]);
  expect(close(true)).toEqual([false, false, 0]);
  // Time moves on even when nothing may be drawn.
  expect(state.uniforms.uTime.value).toBe(9);
  revokeRaymarchObservations(state);
  // The logo was hidden by the last `close(true)`, and revoking the observations doesn't bring it
  // back.
  expect(state.debugSnapshot).toMatchObject({ renderAuthority: false, idleOverlayVisible: false });
});
