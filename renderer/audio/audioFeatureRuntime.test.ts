/*
 * Drives the runtime through its whole life with a fake session, fake workers and a fake input,
 * under fake timers. A stage collects what the runtime does to them in one list of calls, so that
 * tests can check the order across all of them. The tests then play the other side: they send
 * worker messages, raise input events and move the clock. Workers answer with a recorded model,
 * stamped with the epoch that they were given, because the runtime compares epochs.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type AudioFeatureAuthorityRole,
  type AudioFeatureEpoch,
  createPcmInputFormat,
  type FeatureWorkerInitMessage,
  type FeatureWorkerMessage,
  type PcmInputEvent,
  type PreparedPcmInput,
} from '#engine';
import { readRecordedModel } from '../../tests/sounds/recordedModel';
import { createAudioFeatureRuntime } from './audioFeatureRuntime';
import type { FeatureWorker } from './featureWorkerLink';
import type { PcmAnalysisConsumer, PcmSourceSnapshot } from './pcmAnalysisConsumer';

/**
 * One recorded model serves all tests; what differs from test to test is spread over a copy of it.
 */
const { topology, observation } = readRecordedModel('chord');

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A runtime with a session, workers and an input that do what they are told, and nothing else. */
function createStage({ answersInit = true } = {}) {
  // One list for the session, the input and the subscriber, since their order among each other is
  // what matters.
  const calls: string[] = [];
  // Workers stay in the list after their end, so tests can count both the living and the dead.
  const workers: { worker: FeatureWorker; epoch: AudioFeatureEpoch; isAlive: boolean }[] = [];
  let consumer!: PcmAnalysisConsumer;
  let sampleRate = 48000;
  let clockMs = 0;
  let onEvent: (event: PcmInputEvent) => void = () => {};

  // Each worker starts with the recorded epoch, which the init message then replaces.
  function createWorker(): FeatureWorker {
    const entry = {
      worker: null as unknown as FeatureWorker,
      epoch: topology as AudioFeatureEpoch,
      isAlive: true,
    };
    entry.worker = {
      onmessage: null,
      onerror: null,
      onmessageerror: null,
      postMessage(message: FeatureWorkerInitMessage) {
        // Other messages, such as those that hand over a port, need no answer here.
        if (message.type !== 'init') return;
        const { sourceGeneration, workerGeneration, configuration } = message;
        const { timelineRevision, processingRevision } = configuration;
        entry.epoch = { sourceGeneration, workerGeneration, timelineRevision, processingRevision };
        // Answers after the current call has returned, as a real worker would, and not from within
        // postMessage.
        if (answersInit)
          queueMicrotask(() => say({ type: 'topology-packet', packet: { ...topology, ...entry.epoch } }));
      },
      terminate: () => void (entry.isAlive = false),
    };
    workers.push(entry);
    return entry.worker;
  }

  // Speaks as the newest worker, whether it is still alive or not.
  function say(message: FeatureWorkerMessage): void {
    workers.at(-1)!.worker.onmessage?.call(null as never, { data: message } as MessageEvent);
  }

  // The packet takes the epoch of the newest worker; with that of the recording it wouldn't belong
  // to the current source.
  const observe = (frameId: number, processingMs = 1) =>
    say({
      type: 'observation-packet',
      packet: { ...observation, ...workers.at(-1)!.epoch, frameId },
      processingMs,
    });

  // Each method can be replaced through the change, which is how tests make an input that fails,
  // hangs or lacks something.
  const createInput = (change: Partial<PreparedPcmInput> = {}): PreparedPcmInput => ({
    format: createPcmInputFormat({ sampleRate, channelCount: 2 }),
    connection: { recycleMode: 'transfer' },
    // Assigns to the variable of the stage, so that a test can raise events as the input that was
    // prepared last.
    prepare: (preparation) => void ({ onEvent } = preparation),
    planStart: () => ({ boundary: { type: 'next-callback' } }),
    start: () => void calls.push('start'),
    resume: () => void calls.push('resume'),
    pause: () => void calls.push('pause'),
    end: () => void calls.push('end'),
    stop: () => {},
    dispose: () => void calls.push('dispose'),
    recover: (reason) => void calls.push(`recover ${reason}`),
    // The input's progress follows the same clock as the runtime, so one call of setClock moves
    // both.
    readProgress: () => ({ livenessTimeMs: clockMs }),
    ...change,
  });

  // The session id alone tells sources apart here: the same id means the same source to the
  // runtime.
  const source = (
    sessionId: number,
    change: Partial<PreparedPcmInput> = {},
    onFailure?: (reason: string) => void,
  ): PcmSourceSnapshot => ({
    sourceSession: { kind: 'file', phase: 'ready', sessionId, timelineRevision: 0 },
    openInput: () => createInput(change),
    onFailure: onFailure ?? ((reason) => void calls.push(`failure ${reason}`)),
  });

  const runtime = createAudioFeatureRuntime(
    {},
    {
      now: () => clockMs,
      createWorker,
      audioSession: {
        bindPcmConsumer(bound) {
          consumer = bound;
          // Detaching revokes once more, which is why a disposal shows up as two revocations in
          // the calls.
          return () => bound.invalidate('pcm-consumer-detached');
        },
        reconnectPcmAnalysis: (_, { reason }) => void calls.push(`reconnect ${reason}`),
        getAnalysisSampleRate: () => sampleRate,
      },
    },
  );
  // The state is read at the moment of the revocation, to show what a subscriber would see if it
  // asked then.
  runtime.subscribeObservations(
    ({ observation: { frameId } }) => calls.push(`frame ${frameId}`),
    undefined,
    ({ reason, sourceGeneration }) =>
      calls.push(`revoked ${reason} ${sourceGeneration} ${runtime.getStatus().state}`),
  );
  runtime.start();
  // Starting has already asked the session to reconnect; the tests begin with an empty list.
  calls.length = 0;
  return {
    runtime,
    consumer,
    calls,
    workers,
    source,
    say,
    observe,
    // Looks the handler up at each call, since every preparation puts another in its place.
    emit: (event: PcmInputEvent) => onEvent(event),
    setClock: (timeMs: number) => void (clockMs = timeMs),
    setSampleRate: (rate: number) => void (sampleRate = rate),
    readState: () => {
      const { state, reason, phase } = runtime.getStatus();
      return [state, reason, phase].join(', ');
    },
  };
}

test('a source goes from preparation to its last ringing', async () => {
  const { runtime, consumer, calls, source, observe, emit, readState } = createStage();
  expect(readState()).toBe('idle, awaiting-source, idle');
  // The second call names the same source while the first is under way, so it joins it. That is
  // why one bootstrap and one worker are counted below.
  const [first, second] = [consumer.prepare(source(1)), consumer.prepare(source(1))];
  expect(readState()).toBe('starting, input-opening, idle');
  expect(await Promise.all([first, second])).toEqual([true, true]);
  // The generation begins at 1, and the single revocation that makes room for the source raises it
  // to 2.
  expect(runtime.getStatus()).toMatchObject({
    sourceGeneration: 2,
    workerGeneration: 1,
    sourceBootstrapCount: 1,
  });
  expect(readState()).toBe('ready, capture-prepared, idle');
  // The plan has an end boundary, so the end is scheduled right after the start, before any frame.
  expect(
    consumer.begin({ boundary: { type: 'next-callback' }, endBoundary: { type: 'next-callback' } }),
  ).toBe(true);
  // An armed source can't be begun a second time.
  expect([consumer.begin(), readState()]).toEqual([false, 'ready, capture-prepared, armed']);
  emit({ type: 'started' });
  await consumer.waitUntilStarted();
  // The repeated frame is the one rejected packet. The frame after it is accepted, but its
  // negative processing time is reported as null.
  observe(1);
  observe(1);
  observe(2, -1);
  expect(runtime.getStatus()).toMatchObject({ rejectedPacketCount: 1, workerProcessingMs: null });
  consumer.pause();
  emit({ type: 'paused' });
  expect(readState()).toBe('ready, observation-accepted, paused');
  consumer.begin();
  // Resuming into silence after the source's end counts as draining, not as running.
  emit({ type: 'resumed', postSourceSilence: true });
  expect(runtime.getStatus()).toMatchObject({ phase: 'draining', naturalRingdownActive: true });
  runtime.dispose();
  runtime.dispose();
  // The input is disposed before the subscribers hear of the revocation, and the second disposal
  // of the runtime adds nothing. The generations go from 2 to 3 for the disposal and to 4 for the
  // detaching.
  expect(calls).toEqual([
    'revoked source-prepared 2 idle',
    'start',
    'end',
    'frame 1',
    'frame 2',
    'pause',
    'resume',
    'dispose',
    'revoked disposed 3 idle',
    'revoked pcm-consumer-detached 4 idle',
  ]);
  expect(readState()).toBe('terminated, disposed, idle');
  expect(() => runtime.start()).toThrow('Audio feature runtime is disposed');
});

test('an ended source is let go once its waves are gone, not before', async () => {
  const { consumer, source, emit, say, workers, readState } = createStage();
  await consumer.prepare(source(1));
  consumer.begin();
  emit({ type: 'started' });
  // Marks a packet as draining, the only phase in which low energy lets go of the source.
  const drain = (packet: typeof observation, frameId: number) =>
    say({
      type: 'observation-packet',
      packet: { ...packet, ...workers.at(-1)!.epoch, frameId, sourcePhase: 'draining' },
      processingMs: 1,
    });
  // Draining alone isn't enough: the chord still has energy, so the source stays.
  drain(observation, 1);
  expect(readState()).toContain('observation-accepted');
  const silence = readRecordedModel('silence').observation;
  // The silent moment keeps the sample positions of the chord, so that its content is what
  // differs.
  const { startSample, endSample, inputEndSample } = observation;
  const spectrum = { ...silence.spectrum, frameEndSample: endSample };
  drain({ ...silence, startSample, endSample, inputEndSample, spectrum }, 2);
  expect(readState()).toBe('idle, source-rang-down, idle');
});

// An overtaken source is dropped once its input has opened, before it gets a worker. The others
// each get one, which must end when the next source comes.
test('a thousand changes of source leave one worker alive', async () => {
  const { consumer, workers, source, runtime } = createStage();
  for (let sessionId = 1; sessionId <= 1000; sessionId++) {
    const answer = consumer.prepare(source(sessionId));
    // Every third source is overtaken before it is ready.
    if (sessionId % 3 !== 0) expect(await answer).toBe(true);
  }
  // The same source again, so this joins what is there and starts no further worker.
  await consumer.prepare(source(1000));
  expect(workers.filter(({ isAlive }) => isAlive)).toHaveLength(1);
  runtime.dispose();
  expect(workers.some(({ isAlive }) => isAlive)).toBe(false);
});

// The number is how long the worker lives on after the revocation: it waits for its input to be
// gone, but no more than 2000 ms.
test.each<[string, () => Promise<void>, number]>([
  ['finishes', () => Promise.resolve(), 0],
  ['fails', () => Promise.reject(new Error('stuck')), 0],
  ['never ends', () => new Promise(() => {}), 2000],
])('a worker ends although the disposal of its input %s', async (_case, dispose, afterMs) => {
  const { consumer, workers, source, runtime } = createStage();
  await consumer.prepare(source(1, { dispose }));
  consumer.invalidate('enough');
  // Even a promise that is already settled is heard only after this turn, so the worker is still
  // there.
  expect(workers[0]!.isAlive).toBe(true);
  // Stops one millisecond short of the limit: 1999 for the input that never ends, then 1 more. For
  // the others, advancing by 0 just lets the promises settle.
  await vi.advanceTimersByTimeAsync(Math.max(0, afterMs - 1));
  expect(workers[0]!.isAlive).toBe(afterMs > 0);
  await vi.advanceTimersByTimeAsync(1);
  expect(workers[0]!.isAlive).toBe(false);
  // The failure of a disposal is kept for diagnosis and survives the revocation that caused it.
  expect(runtime.getStatus().inputCleanupError).toBe(_case === 'fails' ? 'stuck' : null);
});

// Subscribers are told while the state is still idle; it turns to failed only after they and the
// source have been heard.
test('a failure is told to the subscribers, then to the source, then to its input', async () => {
  const { consumer, calls, source, emit, readState, runtime } = createStage();
  await consumer.prepare(source(1));
  calls.length = 0;
  emit({ type: 'fault', reason: 'unplugged' });
  expect(calls).toEqual(['dispose', 'revoked unplugged 3 idle', 'failure unplugged', 'recover unplugged']);
  expect(readState()).toBe('failed, unplugged, faulted');
  // Both flags tell a renderer that it may no longer draw from this source.
  expect(runtime.getStatus()).toMatchObject({ revoked: true, renderAuthorityRevoked: true });
});

test('a pause keeps its picture although its last moment is lost, and the next start begins anew', async () => {
  const { runtime, consumer, workers, source, observe, emit, say, readState } = createStage();
  const reason = 'pool-exhausted';
  // The input and the worker both tell of it, and either may be the first.
  const tellings = [
    () => emit({ type: 'fault', reason }),
    () => say({ type: 'status', status: { ...workers.at(-1)!.epoch, state: 'failed', reason } }),
  ];
  // The second round prepares the same source again. Its input is gone by then, so it gets a fresh
  // worker instead of joining.
  for (const [index, tell] of tellings.entries()) {
    expect(await consumer.prepare(source(1))).toBe(true);
    expect([consumer.begin(), workers.length]).toEqual([true, index + 1]);
    emit({ type: 'started' });
    observe(1);
    // No event confirms the pause, so the failure arrives while the phase is still pausing. That
    // must count as a pause too.
    consumer.pause();
    tell();
    expect(readState()).toBe('ready, pool-exhausted, paused');
    expect(runtime.readLatestFeatureModel()?.observation.frameId).toBe(1);
    // The picture has outlived its input: there is nothing left to begin, and the worker has
    // ended.
    expect([consumer.begin(), workers.at(-1)!.isAlive]).toEqual([false, false]);
  }
  runtime.configure({ boundaryMode: 'dirichlet' });
  expect(readState()).toBe('ready, apparatus-changed, paused');
  const { observation } = runtime.readLatestFeatureModel()!;
  // The status keeps the revision of the picture that is shown, 0, although the configuration has
  // moved on to 1. The next worker gets the new one.
  expect(runtime.getStatus().processingRevision).toBe(observation.processingRevision);
  await consumer.prepare(source(1));
  expect(workers.at(-1)!.epoch).toMatchObject({ processingRevision: 1 });
});

test('a failure leaves alone the source that someone brings on hearing of it', async () => {
  const { consumer, calls, source, emit, readState } = createStage();
  let next: Promise<boolean> | null = null;
  // The next source is brought from within the failure callback, while the runtime is still
  // dealing with the first.
  await consumer.prepare(source(1, {}, () => void (next = consumer.prepare(source(2)))));
  // A fault without a reason is called capture-fault.
  emit({ type: 'fault' });
  expect(readState()).toBe('starting, input-opening, idle');
  expect(await next).toBe(true);
  expect(readState()).toBe('ready, capture-prepared, idle');
  // Recovering the old input could disturb the new source, so that step is left out.
  expect(calls).not.toContain('recover capture-fault');
});

test.each<[string, (stage: ReturnType<typeof createStage>) => unknown, string]>([
  ['says nothing', () => vi.advanceTimersByTimeAsync(5000), 'worker-startup-timeout'],
  [
    'breaks',
    ({ workers }) => workers[0]!.worker.onerror?.call(null as never, {} as ErrorEvent),
    'worker-error',
  ],
  [
    'builds a topology that is none',
    ({ say, workers }) =>
      say({ type: 'topology-packet', packet: { ...topology, ...workers[0]!.epoch, familyCount: 0 } }),
    'invalid-initial-topology',
  ],
  [
    'reports a failure of its own',
    ({ say, workers }) => {
      // The first message carries the generation of another worker and must be ignored. Were it
      // heard, the reason would be 'not mine'.
      const status = { ...workers[0]!.epoch, state: 'failed', reason: 'duplicate' } as const;
      say({ type: 'status', status: { ...status, workerGeneration: 0, reason: 'not mine' } });
      say({ type: 'status', status });
    },
    'duplicate',
  ],
])('a worker that %s fails its source', async (_case, act, reason) => {
  // The workers are silent, so each case decides alone what happens during startup.
  const stage = createStage({ answersInit: false });
  const answer = stage.consumer.prepare(stage.source(1));
  // Lets the input open and the worker start, so that there is a worker to act upon.
  await vi.advanceTimersByTimeAsync(0);
  await act(stage);
  expect(await answer).toBe(false);
  expect(stage.readState()).toBe(`failed, ${reason}, faulted`);
  expect(stage.workers[0]!.isAlive).toBe(false);
});

test('an input that cannot be opened, validated or started fails its source', async () => {
  const { consumer, source, readState } = createStage();
  const refuse = () => Promise.reject(new Error('no such file'));
  expect(await consumer.prepare({ ...source(1), openInput: refuse })).toBe(false);
  expect(readState()).toBe('failed, no such file, faulted');
  // Here the input does open, and the check of its connection refuses it.
  expect(await consumer.prepare(source(1, { connection: null as never }))).toBe(false);
  expect(readState()).toBe('failed, Invalid PCM input connection, faulted');
  await consumer.prepare(source(1, { start: refuse }));
  // Beginning answers true because the refusal arrives later, as a rejected promise.
  expect(consumer.begin()).toBe(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(readState()).toBe('failed, no such file, faulted');
});

test('an input that comes too late is disposed', async () => {
  const { consumer, source, workers } = createStage();
  const dispose = vi.fn();
  let open!: (input: PreparedPcmInput) => void;
  // The input is asked for within this call, so the resolver is already set when the source is
  // invalidated.
  const late = consumer.prepare({
    ...source(1),
    openInput: () => new Promise((resolve) => (open = resolve)),
  });
  consumer.invalidate('changed my mind');
  // An input with nothing but a disposal is enough, since a late one is neither validated nor
  // prepared.
  open({ dispose } as unknown as PreparedPcmInput);
  expect(await late).toBe(false);
  expect([dispose.mock.calls.length, workers.length]).toEqual([1, 0]);
});

test('a model is void once the input has run on without it', async () => {
  const { runtime, consumer, source, observe, emit, setClock } = createStage();
  await consumer.prepare(source(1));
  consumer.begin();
  emit({ type: 'started' });
  observe(1);
  setClock(96);
  const first = runtime.readLatestFeatureModel();
  expect(first?.observation.frameId).toBe(1);
  // The frame was marked at 0 ms, so at 97 ms the input is past the limit. The first look still
  // returns the model; only after a turn without news is it void.
  setClock(97);
  expect(runtime.readLatestFeatureModel()).toBe(first);
  await vi.advanceTimersByTimeAsync(0);
  expect(runtime.readLatestFeatureModel()).toBeNull();
  // The basis doesn't depend on sound, so it outlasts the stale model.
  expect(runtime.readBasis()).toBe(first?.topology);
  expect(runtime.getStatus()).toMatchObject({ latestObservationStale: true, latestObservationAgeMs: 97 });
  observe(2);
  expect(runtime.readLatestFeatureModel()?.observation.frameId).toBe(2);
  // A slow frame looks first, and hears afterwards what came meanwhile.
  for (const frameId of [3, 4]) {
    setClock(frameId * 1000);
    // Each look comes long after the last mark, yet it returns the frame before. The new frame
    // then moves the mark before the pending doubt can count.
    expect(runtime.readLatestFeatureModel()?.observation.frameId).toBe(frameId - 1);
    observe(frameId);
    await vi.advanceTimersByTimeAsync(0);
  }
  emit({ type: 'paused' });
  // A paused input isn't expected to deliver, so no amount of time makes its picture stale.
  setClock(9999);
  expect(runtime.getStatus().renderAuthorityRevoked).toBe(false);
  expect(() => createAudioFeatureRuntime({ staleObservationTimeoutMs: 31 })).toThrow('at least 32 ms');
});

test('only a real change of configuration begins anew, with a new basis', () => {
  const { runtime, calls, setSampleRate } = createStage();
  // The second call has nothing to do: neither the configuration nor the sample rate has changed.
  expect([runtime.prepareBasis(), runtime.prepareBasis()]).toEqual([true, false]);
  setSampleRate(96000);
  expect(runtime.prepareBasis()).toBe(true);
  // These are the defaults written out, in another order, so the signature is the same.
  expect(runtime.configure({ exposureSeconds: 0.05, boundaryMode: 'neumann', cavityAcousticScale: {} })).toBe(
    false,
  );
  for (const invalid of [{ boundaryMode: 'rigid' }, { exposureSeconds: 0 }])
    expect(() => runtime.configure(invalid)).toThrow('Invalid broadband apparatus configuration');
  // Preparing a basis and refusing a configuration leave the source alone.
  expect(calls).toEqual([]);
  expect(runtime.configure({ boundaryMode: 'dirichlet' })).toBe(true);
  // The new basis is there without being asked for again, because one was requested before.
  expect(runtime.readBasis()).toMatchObject({ boundaryMode: 'dirichlet', sampleRate: 96000 });
  expect(runtime.getStatus().processingRevision).toBe(1);
  expect(calls).toEqual(['revoked apparatus-changed 2 idle', 'reconnect configuration-change']);
  setSampleRate(0);
  // A basis that can't be built is reported in the status and not thrown, unlike an invalid
  // configuration.
  expect(runtime.prepareBasis()).toBe(false);
  expect(runtime.getStatus().basisPreparationError).toBe('Invalid static audio feature basis');
});

test('a page that receives its models from elsewhere analyses nothing', async () => {
  const { runtime, consumer, calls, source } = createStage();
  runtime.prepareBasis();
  expect(() => runtime.setAuthorityRole('both' as AudioFeatureAuthorityRole)).toThrow('authority role');
  expect([
    runtime.setAuthorityRole('external-consumer'),
    runtime.setAuthorityRole('external-consumer'),
  ]).toEqual([true, false]);
  // In this role the page refuses sources and gives out no basis, not even the one it built
  // before.
  expect([await consumer.prepare(source(1)), runtime.prepareBasis(), runtime.readBasis()]).toEqual([
    false,
    false,
    null,
  ]);
  // The configuration changes while the page isn't a producer, so no new basis is built for it.
  runtime.configure({ boundaryMode: 'dirichlet' });
  runtime.setAuthorityRole('local-producer');
  // The basis of the older configuration must not come back.
  expect(runtime.readBasis()).toBeNull();
  expect(calls.at(-1)).toBe('reconnect authority-role-change');
});

test('a subscriber who fails hears nothing until the next revocation; the others go on', async () => {
  const { runtime, consumer, calls, source, observe } = createStage();
  // The error handler fails as well, which must not reach the worker's message or the other
  // subscribers.
  const onError = vi.fn(() => {
    throw new Error('again');
  });
  const onRevoke = vi.fn();
  const listener = vi.fn(() => {
    throw new Error('lost');
  });
  const unsubscribe = runtime.subscribeObservations(listener, onError, onRevoke);
  await consumer.prepare(source(1));
  observe(1);
  observe(2);
  // The listener failed at frame 1 and was passed over at frame 2, so both have been called once.
  expect([listener.mock.calls.length, onError.mock.calls.length]).toEqual([1, 1]);
  expect(calls).toContain('frame 2');
  expect(runtime.getStatus().observerNotificationFailure).toBe('lost');
  // The new source revokes the old one, which lets the failed listener hear again.
  await consumer.prepare(source(2));
  observe(1);
  expect(listener).toHaveBeenCalledTimes(2);
  unsubscribe();
  consumer.invalidate('over');
  // Once for each of the two prepared sources; the last revocation comes after the unsubscription.
  expect(onRevoke).toHaveBeenCalledTimes(2);
  expect(() => runtime.subscribeObservations(5 as never)).toThrow('must be a function');
});
