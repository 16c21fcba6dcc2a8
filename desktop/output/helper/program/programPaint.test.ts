/*
 * Sends paints of the output window through a test rig whose session keeps a frame until the test
 * settles it. Setup puts render 1 out completely, so the cases begin at render 2 with one
 * completed program on the count. Time is faked: after settling a frame, a test has to call
 * `settle` before it looks at what followed. The number of releases per texture shows whether it
 * is still lent or was given back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  completeFrame,
  createNativeOutputRig,
  createTexture,
  type NativeOutputRig,
} from '../testing/nativeOutputRig';
import { armProfileHandoffGate } from './profileHandoffGate';

let rig: NativeOutputRig;
/**
 * Advancing by zero runs promise callbacks and timers that are already due, without moving the
 * clock.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
beforeEach(async () => {
  vi.useFakeTimers();
  rig = createNativeOutputRig();
  // The promise is awaited only after the clock was advanced; awaited at once, it could hang on a
  // faked timer.
  const configured = rig.configure({
    authorityMode: 'output-stage-authoritative',
    enabledSinks: ['syphon'],
  });
  await settle();
  await configured;
  await rig.showFrame(1);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** The stage draws and its window paints; the session still holds whatever it was given before. */
function paint(renderCount: number) {
  const texture = createTexture();
  rig.report({ renderCount });
  rig.getWindow()!.paint(texture);
  return texture;
}

test('one frame is under way, the newest one waits, and all others are given back at once', async () => {
  // Render 2 goes out, 3 waits, 4 takes the place of 3, and 5 that of 4. Three frames were thus
  // deferred and two replaced, which are the counts expected below.
  const [first, second, third, fourth] = [2, 3, 4, 5].map(paint);
  expect([first, second, third, fourth].map((texture) => texture!.releases)).toEqual([0, 1, 1, 0]);
  // The slice leaves out render 1 from the setup.
  expect(rig.frames.slice(1).map(({ handle }) => handle)).toEqual([first!.textureInfo.handle.ioSurface]);
  expect(rig.sink).toMatchObject({
    deferredPublishCount: 3,
    coalescedPublishCount: 2,
    publishInFlight: true,
  });

  // Settling render 2 sends the waiting render 5 without another paint.
  rig.frames.at(-1)!.settle(completeFrame('published'));
  await settle();
  expect(rig.frames.at(-1)!.handle).toBe(fourth!.textureInfo.handle.ioSurface);
  rig.frames.at(-1)!.settle(completeFrame('published'));
  await settle();
  expect([first, fourth].map((texture) => texture!.releases)).toEqual([1, 1]);
  expect(rig.sink).toMatchObject({ lastProgramCompletedRenderCount: 5, publishInFlight: false });
});

test('a frame that is out already, or on its way, is not sent again', async () => {
  expect(paint(1).releases).toBe(1);
  paint(2);
  expect(paint(2).releases).toBe(1);
  // One for render 1, which was already out, and one for render 2, which was still under way.
  expect(rig.sink.duplicatePublishablePaintCount).toBe(2);

  // One that was dropped is still owed.
  rig.frames.at(-1)!.settle({
    ...completeFrame('off'),
    program: { state: 'dropped', reason: 'The program is busy.' },
  });
  await settle();
  expect(rig.errors.at(-1)).toBe('The program is busy.');
  // The same render count is accepted again because its first attempt was dropped; the success
  // then clears the error.
  const again = paint(2);
  expect(rig.frames.at(-1)!.handle).toBe(again.textureInfo.handle.ioSurface);
  rig.frames.at(-1)!.settle(completeFrame('published'));
  await settle();
  expect(rig.errors.at(-1)).toBeNull();
});

test.each([
  [
    'the stage has another session',
    'sink-session-changed',
    () => Object.assign(rig.sink, { sessionId: 'stage:2' }),
  ],
  ['the outputs have another session', 'publish-target-changed', () => rig.deactivateTarget()],
  ['the stage has begun anew', 'publish-context-stale', () => rig.output.resetSessionProgramCompletion()],
  ['the helper ends', 'runtime-disposed', () => void rig.output.disposeProgramPaint()],
])('what comes back after %s changes nothing', async (_name, reason, change) => {
  // Render 2 is under way and 3 waits when the change strikes, so the result of 2 comes back to a
  // state that it no longer fits. The completed count must stay at the 1 from the setup.
  paint(2);
  const waiting = paint(3);
  change();
  rig.frames.at(-1)!.settle(completeFrame('published'));
  await settle();
  expect(rig.sink).toMatchObject({
    lastPublishResultDiscardReason: reason,
    discardedPublishResultCount: 1,
    programCompletedCount: 1,
  });
  // The waiting texture was either given back or submitted as the last frame, and the sum admits
  // just one of the two: 1 + 0 or 0 + 1. A sum of 0 would mean a lost texture, 2 one that was
  // released while in use.
  expect(waiting.releases + Number(rig.frames.at(-1)!.handle === waiting.textureInfo.handle.ioSurface)).toBe(
    1,
  );
});

test('the trace says of each paint who had asked for it, and what it brought', async () => {
  paint(2);
  const { trace } = rig.output.getNativeOutputStageTraceSnapshot({
    traceEvent: 'sink-paint-received',
    traceLimit: 1,
  });
  // The request time can be compared with the present exactly, because the faked clock has not
  // moved since the paint.
  expect(trace).toEqual([
    expect.objectContaining({
      requestedPaintReason: 'rendered ack',
      requestedPaintRenderCount: 2,
      requestedPaintRequestedAt: Date.now(),
      paintTextureDetails: null,
      dirtyRect: { x: 0, y: 0, width: 1280, height: 720 },
      hasImage: true,
    }),
  ]);
});

test('the first frames of another profile are held back', async () => {
  paint(2);
  const old = paint(3);
  // Armed while render 3 waits. That one is discarded when render 2 settles, the paints of 4 and 5
  // are given back, and 6 is the first to be kept.
  armProfileHandoffGate(rig.sink);
  rig.frames.at(-1)!.settle(completeFrame('published'));
  await settle();
  expect(rig.sink.lastPendingPublishDiscardReason).toBe('profile-handoff-stale');
  expect([old, paint(4), paint(5)].map(({ releases }) => releases)).toEqual([1, 1, 1]);
  expect(paint(6).releases).toBe(0);
});

test('after a change of size the last frames of the former one are no fault', async () => {
  const resized = rig.configure({ resolutionPreset: '1080p' });
  await settle();
  await resized;
  // This texture still has the former size of 1280 by 720. It is given back without an error and
  // without an attempt, so the attempt count remains at 1.
  expect(paint(2).releases).toBe(1);
  await settle();
  expect([rig.errors.at(-1), rig.sink.publishAttemptCount]).toEqual([null, 1]);
  await rig.showFrame(3, createTexture(1920, 1080));
  expect(rig.sink.programCompletedCount).toBe(2);
  // One row too many, after a frame of the new size has gone through: now the mismatch is reported
  // as an error.
  await rig.showFrame(4, createTexture(1920, 1081));
  await settle();
  expect(rig.errors.at(-1)).toBe('Native carrier dimensions do not match the output frame.');
});

test('a paint that can not be handled costs nothing but itself', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const damaged = [createTexture(), createTexture()];
  for (const texture of damaged) {
    // The getter throws as soon as the texture is inspected, yet each texture must be released
    // exactly once.
    Object.defineProperty(texture, 'textureInfo', {
      get() {
        throw new TypeError('no such texture');
      },
    });
    rig.getWindow()!.paint(texture);
  }
  expect(damaged.map(({ releases }) => releases)).toEqual([1, 1]);
  // Two paints fail with the same error, but it is logged once.
  expect(error).toHaveBeenCalledOnce();
  paint(4);
  rig.frames.at(-1)!.settle(completeFrame('published'));
  await settle();
  expect(rig.sink.programCompletedCount).toBe(2);
});

test('a live start is proven by a frame that other programs got', async () => {
  const stageSays = (phase: string) =>
    rig.programDelivery.sync({
      authoritativeStatus: rig.liveStatus(phase),
      sessionId: 'stage:1',
      programOutputConfigured: true,
      sourceBootstrapped: true,
      renderCount: rig.sink.renderCount,
      latestSeenRenderCount: rig.sink.latestSeenRenderCount,
    });
  // 'starting' makes the request pending; 'live' then fixes the render count from which a
  // delivered frame can prove it.
  stageSays('starting');
  stageSays('live');
  // The state here is that of the publication. Render 2 completes as a program but its publication
  // is dropped, so the request is still pending when render 3 is painted.
  for (const [renderCount, state] of [
    [2, 'dropped'],
    [3, 'published'],
  ] as const) {
    paint(renderCount);
    // Checked before the frame is settled: handing it to the session proves nothing yet.
    expect(rig.programDelivery.isPending()).toBe(true);
    rig.frames.at(-1)!.settle(completeFrame(state));
    await settle();
  }
  expect(rig.programDelivery.getStatus()).toMatchObject({ pending: false, acceptedOutputKind: 'transport' });
  expect(rig.sink.publicationDelivery).toMatchObject({ renderCount: 3, size: { width: 1280, height: 720 } });
});
