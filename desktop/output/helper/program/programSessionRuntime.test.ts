/*
 * Tests the life of the program session against fake sessions whose creation and end are held back
 * by hand. Each test gets a fresh runtime, while the variables around it stand in for the state
 * that its owner would keep. This makes it possible to look at the moments between the start of a
 * disposal or creation and its end.
 */
import type { ProgramSession, PublicationSelection } from '@tessel/vexan';
import { beforeEach, expect, test, vi } from 'vitest';
import {
  createDesktopProgramSessionRuntime,
  type NativePublishTarget,
  type ProgramSessionRuntime,
} from './programSessionRuntime';

interface Made {
  readonly session: ProgramSession;
  endWith(error?: Error): void;
}
let made: Made[];
let current: ProgramSession | null;
let target: NativePublishTarget | null;
let selection: PublicationSelection;
let load: () => Promise<typeof import('@tessel/vexan')>;
let runtime: ProgramSessionRuntime;
/**
 * Counts over all fake sessions of a test, so only the newest revision is ever attached.
 */
let revision: number;
let makingEnds: Promise<void>;

function makeSession(): Promise<ProgramSession> {
  let endWith: Made['endWith'] = () => {};
  const disposed = new Promise<void>((resolve, reject) => {
    // The executor runs at once, so the placeholder above is replaced before the session is
    // recorded.
    endWith = (error) => (error ? reject(error) : resolve());
  });
  const session = {
    sessionId: `session ${made.length + 1}`,
    setPublication: () => ({ revision: String(++revision) }),
    // The state is fixed at the moment of the call: with revision 3 set, waiting for 2 gives
    // superseded and waiting for 3 gives attached.
    waitForPublication: async (awaited: string) => ({
      state: awaited === String(revision) ? 'attached' : 'superseded',
      error: null,
    }),
    getStatus: () => ({ publication: { revision: String(revision) } }),
    dispose: () => disposed,
  } as unknown as ProgramSession;
  // Recorded before the creation ends, so that a test can see a session that is still being made.
  made.push({ session, endWith });
  return makingEnds.then(() => session);
}

beforeEach(() => {
  made = [];
  current = target = null;
  revision = 0;
  makingEnds = Promise.resolve();
  selection = { destination: 'syphon' };
  let lastId = 0;
  load = async () => ({ createProgramSession: makeSession }) as never;
  runtime = createDesktopProgramSessionRuntime({
    usingNativeOutput: true,
    outputServerName: 'Tessel',
    outputBackend: 'syphon',
    outputHandleKind: 'io-surface',
    // Wrapped in a function so that a test can swap the loader after the runtime exists.
    importVexanOutputModule: () => load(),
    getProgramSession: () => current,
    setProgramSession: (session) => (current = session),
    getNativePublishTarget: () => target,
    setNativePublishTarget: (next) => (target = next),
    getLastNativePublishTargetId: () => lastId,
    setLastNativePublishTargetId: (id) => (lastId = id),
    syncNativePublisher() {},
    getPublicationSelection: () => selection,
    getSessionOptions: () => ({}) as never,
    onProgramCompleted() {},
  });
});

test('there is one session at a time, and its inlets are counted', async () => {
  const [first, second] = await Promise.all([runtime.ensureProgramSession(), runtime.ensureProgramSession()]);
  expect([first, second, made.length]).toEqual([made[0]!.session, made[0]!.session, 1]);
  expect(target).toMatchObject({ id: 1, active: true });
  runtime.deactivateNativePublishTarget();
  // The session is the same, but a target that was given up is not revived: the number goes from 1
  // to 2.
  expect(runtime.ensureActiveNativePublishTarget()).toMatchObject({ id: 2, session: first });

  const disposed = runtime.disposeProgramSession();
  // Holds without an await, because the disposal detaches the session before it first waits.
  expect([current, target, [...runtime.getRetiringSessions()]]).toEqual([null, null, [first]]);
  const next = runtime.ensureProgramSession();
  // Leaves time for a second session to be made too early; the first has not ended, so there must
  // still be one.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(made).toHaveLength(1);
  made[0]!.endWith();
  await disposed;
  expect(await next).toBe(made[1]!.session);
  expect(runtime.getRetiringSessions().size).toBe(0);
});

test('a session that is given up while it is made is ended by whoever makes it', async () => {
  let endMaking = () => {};
  makingEnds = new Promise((resolve) => (endMaking = resolve));
  const creation = runtime.ensureProgramSession();
  // The module is loaded in a later turn, so the creation has to be waited for before it can be
  // overtaken.
  await vi.waitFor(() => expect(made).toHaveLength(1));
  const disposed = runtime.disposeProgramSession();
  endMaking();
  // The runtime never published this session as the current one, yet it has to be listed while it
  // ends.
  await vi.waitFor(() => expect([...runtime.getRetiringSessions()]).toEqual([made[0]!.session]));
  made[0]!.endWith();
  await disposed;
  expect([await creation, current]).toEqual([null, null]);
});

test('a module that did not load is loaded again, a session that did not end blocks the next', async () => {
  const works = load;
  load = () => Promise.reject(new Error('no module'));
  await expect(runtime.ensureProgramSession()).rejects.toThrow('no module');
  load = works;
  await runtime.ensureProgramSession();
  const disposed = runtime.disposeProgramSession();
  made[0]!.endWith(new Error('stuck'));
  await expect(disposed).rejects.toThrow('stuck');
  // The failed disposal is kept, so a new creation meets the same error, and so does a second
  // disposal below.
  await expect(runtime.ensureProgramSession()).rejects.toThrow('stuck');
  await expect(runtime.disposeProgramSession()).rejects.toThrow('stuck');
});

test('a publication is awaited only as long as it is the one that is wanted', async () => {
  await expect(runtime.waitForNativePublication()).rejects.toThrow('no program session');
  selection = { destination: 'off' };
  expect(await runtime.waitForNativePublication()).toBeNull();
  await runtime.ensureProgramSession();
  // The creation has already set revision 1, so these two are 2 and 3, and only 3 can still be
  // attached.
  const earlier = runtime.syncNativePublication()!;
  const later = runtime.syncNativePublication()!;
  await expect(earlier.wait()).rejects.toMatchObject({ code: 'OUTPUT_CONFIG_SUPERSEDED' });
  expect(await later.wait()).toMatchObject({ state: 'attached' });
  // The fake answers attached, but the session is taken away before the answer is looked at, which
  // must count as superseded.
  const overtaken = later.wait();
  made[0]!.endWith();
  runtime.disposeProgramSession();
  await expect(overtaken).rejects.toMatchObject({ code: 'OUTPUT_CONFIG_SUPERSEDED' });
});
