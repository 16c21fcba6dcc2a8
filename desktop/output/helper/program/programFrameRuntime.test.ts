/*
 * Drives the frame runtime against a session whose promises the test settles by hand, so a
 * submission stays under way for as long as a case needs. `paint` sends one texture in and hands
 * back both its release mock and the promise of its result, which lets a test overlap frames and
 * see when a texture goes back. The last two cases leave the runtime and check handle selection
 * and the routing of image requests between sessions.
 */
import type { ProgramFrameSubmission, ProgramSession, SubmissionOutcome } from '@tessel/vexan';
import { beforeEach, expect, test, vi } from 'vitest';
import { createProgramFrameRuntime } from './programFrameRuntime';
import type { NativePublishTarget } from './programSessionRuntime';
import { createSessionImageRouter } from './sessionImageRouter';
import { normalizeSharedTextureHandle } from './sharedTextureHandle';

/**
 * Pairs what the session was given with the resolver of the promise that the runtime awaits. Until
 * `settle` is called, the runtime counts as busy.
 */
const submitted: { submission: ProgramFrameSubmission; settle(outcome: unknown): void }[] = [];
const session = {
  submitFrame: (submission: ProgramFrameSubmission) =>
    new Promise((settle) => submitted.push({ submission, settle })),
} as unknown as ProgramSession;
const target: NativePublishTarget = {
  id: 1,
  backend: 'syphon',
  handleKind: 'io-surface',
  session,
  active: true,
};
/**
 * Raises two counters, since a completed program is counted as handled and its publication is
 * counted separately.
 */
const published = {
  program: { state: 'completed' },
  publication: { state: 'published' },
} as unknown as SubmissionOutcome;

const onProgramCompleted = vi.fn();
let frames: ReturnType<typeof createProgramFrameRuntime<string>>;
// A new runtime starts its submission numbers again, which the literal '1' below relies on. It
// also starts disabled, so it has to be enabled here.
beforeEach(() => {
  submitted.length = 0;
  onProgramCompleted.mockReset();
  frames = createProgramFrameRuntime({ onProgramCompleted, missingSharedTextureHandleError: 'no handle' });
  frames.setEnabled(true);
});

/**
 * `change` is spread last and not merged deeply, so a case replaces a whole handle or rectangle.
 */
function paint(change: object = {}) {
  const size = { width: 64, height: 36 };
  const textureInfo = {
    handle: { ioSurface: new Uint8Array([1]) },
    codedSize: size,
    visibleRect: { x: 0, y: 0, ...size },
    ...change,
  };
  const texture = { textureInfo, release: vi.fn() };
  // Not awaited: the runtime reaches the session before its first pause, so an accepted frame is
  // already in `submitted` when `paint` returns.
  const done = frames.submitFrame({ texture, ...size, captureTimeNs: '1', displayToken: 'token', target });
  return { texture, done };
}

test('one frame is on its way at a time, and every texture goes back once', async () => {
  const first = paint();
  const second = paint();
  expect((await second.done).frameResult).toMatchObject({
    status: 'dropped',
    error: 'Program submission busy.',
  });
  // The first texture is still lent because its promise is open; the second was refused before it
  // reached the session.
  expect([first.texture.release.mock.calls.length, second.texture.release.mock.calls.length]).toEqual([0, 1]);

  const program = {} as never;
  // The refused frame never took a number, so '2' matches nothing. The second report of '1' fails
  // because the first has marked the submission completed.
  expect(frames.noteProgramCompleted(session, program, '2')).toBe(false);
  expect(frames.noteProgramCompleted(session, program, '1')).toBe(true);
  expect(frames.noteProgramCompleted(session, program, '1')).toBe(false);
  expect(onProgramCompleted).toHaveBeenCalledExactlyOnceWith(program, 'token');
  // Settled only after the completion was noted: once the promise is through, no submission is
  // active and the note would be refused.
  submitted[0]!.settle(published);
  expect((await first.done).frameResult).toEqual({ status: 'handled', error: null, details: published });
  expect(first.texture.release).toHaveBeenCalledOnce();
  // The last status follows the order of finishing. The first frame ends after the second was
  // dropped, so 'handled' stands and the drop shows only in its counter.
  expect(frames.getStatus()).toMatchObject({
    totalFrameCount: 2,
    handledFrameCount: 1,
    publishedFrameCount: 1,
    droppedFrameCount: 1,
    lastStatus: 'handled',
    lastDroppedError: null,
  });
});

// The shifted rectangle keeps its 64 by 36 size, so it is the origin alone that fails. None of the
// three gets as far as the session.
test.each([
  ['of another platform', { handle: { ntHandle: new Uint8Array([1]) } }, 'no handle'],
  ['without a handle', { handle: {} }, 'no handle'],
  [
    'that shows a part of itself',
    { visibleRect: { x: 1, y: 0, width: 64, height: 36 } },
    'Native carrier dimensions do not match the output frame.',
  ],
])('a texture %s is dropped', async (_, change, error) => {
  const { texture, done } = paint(change);
  expect((await done).frameResult).toMatchObject({ status: 'dropped', error });
  expect([texture.release.mock.calls.length, submitted.length]).toEqual([1, 0]);
});

test('while nothing is published, textures go straight back', async () => {
  frames.setEnabled(false);
  const { texture, done } = paint();
  expect(await done).toMatchObject({ frameStatus: { textureState: 'ok' }, frameResult: null });
  expect(texture.release).toHaveBeenCalledOnce();
  // Disposal is final, and enabling afterwards has no effect.
  frames.dispose();
  frames.setEnabled(true);
  expect(frames.getStatus()).toMatchObject({ alive: false, enabled: false, droppedFrameCount: 0 });
});

test('of two handles, the first platform counts', () => {
  const handle = { ntHandle: new Uint8Array([2]), ioSurface: new Uint8Array([1]) };
  expect(normalizeSharedTextureHandle({ handle })).toMatchObject({
    handleKind: 'io-surface',
    handlePath: 'textureInfo.handle.ioSurface',
  });
});

test('requests reach the session that they name, lent pictures also one that is ending', () => {
  const sessionOf = (sessionId: string, answer: unknown) => {
    const consumer = { activate: vi.fn(() => answer), release: vi.fn(() => true) };
    return { sessionId, producerEpoch: '1', consumer, imageConsumer: () => consumer };
  };
  // 'yes' is truthy but not `true`, and an activation answered that way must count as refused.
  const [old, current] = [sessionOf('old', true), sessionOf('new', 'yes')];
  const onDemandChanged = vi.fn();
  const router = createSessionImageRouter({
    role: 'monitor',
    getSession: () => current as never,
    getRetiringSessions: () => [old as never],
    onDemandChanged,
  });
  const binding = { producerEpoch: '1', imageEpoch: '1', consumerEpoch: '1', deliveryEpoch: '1' };
  expect(router.activate({ ...binding, sessionId: 'old' })).toBe(false);
  expect(router.activate({ ...binding, sessionId: 'new' })).toBe(false);
  // The single call is the one that named 'new'; the request for 'old' was not passed on to the
  // current session instead.
  expect([current.consumer.activate.mock.calls.length, onDemandChanged.mock.calls.length]).toEqual([1, 0]);
  const leaseOf = (sessionId: string) => ({ program: { sessionId, producerEpoch: '1' } }) as never;
  expect([router.release(leaseOf('old')), router.release(leaseOf('gone'))]).toEqual([true, false]);
  expect(old.consumer.release).toHaveBeenCalledOnce();
});
