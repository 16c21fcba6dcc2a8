import { afterEach, expect, test, vi } from 'vitest';
import {
  type CompleteAudioFeatureModel,
  createAdmittedAudioFeatureModel,
  createRendererFeatureFrame,
} from '#engine';
import { createStructureExportSampleResponder } from '#shared';
import { readRecordedModel } from '../../../tests/sounds/recordedModel';
import {
  createOscStructureExportRuntime,
  type OscStructureExportOptions,
} from './createOscStructureExportRuntime';
import { openStructureReceiver } from './structureReceiver.fixture';
import { openStructureSocket } from './structureSocket';

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end();
});
const eventually = (check: () => void) => vi.waitFor(check, { timeout: 20_000, interval: 5 });

async function receive() {
  const receiver = await openStructureReceiver();
  ends.push(receiver.close);
  return receiver;
}

/** A main process with a page that produces; the test decides what sounds, and how it is coloured. */
function openExport(options: OscStructureExportOptions = {}) {
  const responder = createStructureExportSampleResponder();
  const page = {
    model: readRecordedModel('chord') as CompleteAudioFeatureModel | null,
    materialControls: { colorMode: 'spectral', volumeColorRgb: '#FF0000', surfaceColorRgb: null },
    answers: [] as string[],
    delayMs: 0,
  };
  const read = () => {
    const featureFrame = createRendererFeatureFrame(page.model);
    return featureFrame && { featureFrame, materialControls: page.materialControls };
  };
  const runtime = createOscStructureExportRuntime({
    sendSampleRequest(request) {
      const { payload, ...producer } = request as Record<string, unknown>;
      void responder.respond(read, payload).then(async (answer) => {
        await new Promise((resolve) => setTimeout(resolve, page.delayMs));
        page.answers.push(answer.kind);
        // Over a port, everything arrives as a copy.
        const message = { type: 'structure-export-sample-response', ...producer, payload: answer };
        runtime.handleProducerMessage(structuredClone(message));
      });
      return true;
    },
    ...options,
  });
  ends.push(runtime.dispose);
  const register = (producerRole: string, payload: object = {}) =>
    runtime.handleProducerMessage({
      type: 'structure-export-producer-registration',
      producerRole,
      sink: null,
      payload: { available: true, runtimeGeneration: 1, ...payload },
    });
  const turnOn = (targetPort: number, change: object = {}) =>
    runtime.configure({ enabled: true, targetHost: 'localhost', targetPort, updateRateHz: 60, ...change });
  return { runtime, page, register, turnOn };
}

/** The same sound a frame later. */
function advance({ observation, topology }: CompleteAudioFeatureModel): CompleteAudioFeatureModel {
  return createAdmittedAudioFeatureModel({ ...observation, frameId: observation.frameId + 1 }, topology)!;
}

test('another program rebuilds exactly what the page hears', async () => {
  const receiver = await receive();
  const { runtime, page, register, turnOn } = openExport();
  register('local');
  expect(runtime.getStatus()).toMatchObject({ state: 'disabled', streamSessionId: null });
  await turnOn(receiver.port);
  await eventually(() => expect(receiver.states).toHaveLength(1));

  const { observation, topology } = page.model!;
  const [received] = receiver.topologies;
  expect(received!.arrays).toEqual({
    familyIndices: [...topology.familyIndices],
    familyShells: [...topology.familyShells],
    sourceOverlaps: [...topology.sourceOverlaps],
    naturalFrequenciesHz: [...topology.naturalFrequenciesHz],
    qualityFactors: [...topology.qualityFactors],
    transitions: [...topology.spectrum.transitions],
  });
  const [state] = receiver.states;
  expect(state!.arrays.pressureMoments).toEqual([...observation.pressureMoments]);
  expect(state!.arrays.boundaryDelta).toEqual([...observation.spectrum.boundaryDelta]);
  expect(state!.metadata.material).toEqual({
    colorMode: 'spectral',
    colorSpace: 'srgb',
    volumeColorRgb: [1, 0, 0],
    surfaceColorRgb: [1, 1, 1],
    spectralChroma: 1,
  });

  // While nothing moves, nothing is sent; a colour is news.
  await eventually(() => expect(page.answers.at(-1)).toBe('unchanged'));
  expect(receiver.states).toHaveLength(1);
  page.materialControls = { ...page.materialControls, colorMode: 'static' };
  await eventually(() => expect(receiver.states).toHaveLength(2));
  expect(receiver.states[1]!.numbers).toEqual([2, 1]);
  expect(runtime.getStatus()).toMatchObject({
    state: 'active',
    producerRole: 'local',
    lastErrorMessage: null,
  });
});

test('a state leaves in pieces that the buffer of a receiver holds', async () => {
  let piece = 0;
  const pieces: number[] = [];
  const { setTimeout } = globalThis;
  const rests = vi.spyOn(globalThis, 'setTimeout').mockImplementation(((
    run: () => void,
    delayMs?: number,
  ) => {
    if (delayMs === 1) {
      pieces.push(piece);
      piece = 0;
    }
    return setTimeout(run, delayMs);
  }) as typeof setTimeout);
  ends.push(() => rests.mockRestore());
  const { runtime, register, turnOn } = openExport({
    openSocket({ onReady }) {
      queueMicrotask(onReady);
      return {
        async send() {
          piece += 1;
        },
        close() {},
      };
    },
  });
  register('local');
  await turnOn(9000);
  await eventually(() => expect(runtime.getStatus().sentStateBatchCount).toBe(1));
  expect(pieces.length).toBeGreaterThan(3);
  expect(Math.max(...pieces, piece)).toBeLessThanOrEqual(32);
});

test('a new port, a new rate, another producer, silence and the end: each stream is told apart', async () => {
  const [first, second] = [await receive(), await receive()];
  let role: 'local' | 'stage' = 'local';
  const { runtime, page, register, turnOn } = openExport({ resolveExpectedProducerRole: () => role });
  register('local');
  await turnOn(first.port);
  await eventually(() => expect(first.states).toHaveLength(1));
  const stream = () => runtime.getStatus().streamSessionId;

  await turnOn(first.port, { updateRateHz: 30 });
  await eventually(() => expect(first.log.at(-1)).toBe(`hello 30 ${stream()}`));
  const old = stream();
  await turnOn(second.port, { updateRateHz: 30 });
  await eventually(() => expect(second.states).toHaveLength(1));
  await eventually(() => expect(first.log.at(-1)).toBe(`clear 1 1 ${old}`));
  expect(second.log.slice(0, 3)).toEqual([`hello 30 ${stream()}`, 'topology 1 whole', 'state 1 1 whole']);

  const local = stream();
  role = 'stage';
  await runtime.refreshExpectedProducer({ forceRotation: true });
  await eventually(() => expect(second.log.at(-1)).toBe(`clear 1 1 ${local}`));
  expect(runtime.getStatus()).toMatchObject({ state: 'awaiting-producer', streamSessionId: null });
  register('local');
  register('stage', { sinkSessionId: 's', bootstrapEpoch: 1 });
  await eventually(() => expect(second.states).toHaveLength(2));

  const beforeSilence = stream();
  page.model = null;
  await eventually(() => expect(second.log.at(-1)).toBe(`hello 30 ${stream()}`));
  expect(second.log.at(-2)).toBe(`clear 1 1 ${beforeSilence}`);
  page.model = readRecordedModel('voice');
  await eventually(() => expect(second.states).toHaveLength(3));
  const last = stream();
  await runtime.configure({ enabled: false });
  await eventually(() => expect(second.log.at(-1)).toBe(`clear 1 1 ${last}`));
  expect(runtime.getStatus()).toMatchObject({ state: 'disabled', producerRole: null, streamSessionId: null });
});

test('a producer that changes while the receiver does too finds the new one', async () => {
  const [first, second] = [await receive(), await receive()];
  let role: 'local' | 'stage' = 'local';
  const { runtime, register, turnOn } = openExport({ resolveExpectedProducerRole: () => role });
  register('local');
  await turnOn(first.port);
  await eventually(() => expect(first.states).toHaveLength(1));
  const { streamSessionId } = runtime.getStatus();
  const turned = turnOn(second.port);
  // By now the first receiver is being told of the end.
  await Promise.resolve();
  role = 'stage';
  register('stage', { sinkSessionId: 's', bootstrapEpoch: 1 });
  await turned;
  await eventually(() => expect(second.states).toHaveLength(1));
  expect(runtime.getStatus()).toMatchObject({ state: 'active', producerRole: 'stage' });
  expect(first.log.at(-1)).toBe(`clear 1 1 ${streamSessionId}`);
});

test('the window that says early that it has the sound again is heard after the show', async () => {
  const receiver = await receive();
  let role: 'local' | 'stage' = 'stage';
  const { runtime, register, turnOn } = openExport({ resolveExpectedProducerRole: () => role });
  register('stage', { sinkSessionId: 's', bootstrapEpoch: 1 });
  await turnOn(receiver.port);
  await eventually(() => expect(receiver.states).toHaveLength(1));
  register('local');
  role = 'local';
  await runtime.refreshExpectedProducer({ forceRotation: true });
  await runtime.refreshExpectedProducer();
  await eventually(() => expect(receiver.states).toHaveLength(2));
  expect(runtime.getStatus()).toMatchObject({ state: 'active', producerRole: 'local' });

  // The stage has ended with its show.
  role = 'stage';
  await runtime.refreshExpectedProducer({ forceRotation: true });
  await runtime.refreshExpectedProducer();
  expect(runtime.getStatus()).toMatchObject({ state: 'awaiting-producer', producerRole: null });
});

test('a stream whose numbers run out goes on as another one', async () => {
  const receiver = await receive();
  const { page, register, turnOn } = openExport({ maxWireCounter: 2 });
  register('local');
  await turnOn(receiver.port);
  for (const count of [1, 2, 3]) {
    await eventually(() => expect(receiver.states).toHaveLength(count));
    page.model = advance(page.model!);
  }
  expect(receiver.states.slice(0, 3).map(({ numbers }) => numbers[0])).toEqual([1, 2, 1]);
  expect(new Set(receiver.states.slice(0, 3).map(({ stream }) => stream)).size).toBe(2);
});

test('a socket that fails is opened again, and the stream goes on', async () => {
  const receiver = await receive();
  let fail = (_error: Error) => {};
  const { runtime, page, register, turnOn } = openExport({
    openSocket(events) {
      fail = events.onFailed;
      return openStructureSocket(events);
    },
  });
  register('local');
  await turnOn(receiver.port);
  await eventually(() => expect(receiver.states).toHaveLength(1));
  fail(new Error('cable'));
  expect(runtime.getStatus()).toMatchObject({ state: 'recovering', lastErrorMessage: 'cable' });
  page.model = advance(page.model!);
  await eventually(() => expect(receiver.states.length).toBeGreaterThan(1));
  expect(receiver.states.at(-1)!.stream).toBe(receiver.states[0]!.stream);
  expect(runtime.getStatus()).toMatchObject({ state: 'active', lastErrorMessage: null });
});

test('a name that nobody knows says so, and holds nothing up', async () => {
  const receiver = await receive();
  const { runtime, register, turnOn } = openExport({
    async findAddress(host) {
      if (host === 'localhost') return '127.0.0.1';
      throw new Error(`unknown ${host}`);
    },
  });
  const expectNobody = async (targetHost: string) => {
    await turnOn(receiver.port, { targetHost });
    await eventually(() => expect(runtime.getStatus().lastErrorMessage).toBe(`unknown ${targetHost}`));
    expect(runtime.getStatus().state).toBe('awaiting-producer');
    expect(runtime.getDebugSnapshot()).toMatchObject({ udpQueueDepth: 0, hasOutstandingRequest: false });
  };
  register('local');
  await expectNobody('nowhere.invalid');
  await turnOn(receiver.port);
  await eventually(() => expect(receiver.states).toHaveLength(1));
  await expectNobody('elsewhere.invalid');
});

test('a name that is still being looked up holds up no end', async () => {
  const asked: AbortSignal[] = [];
  const { runtime, turnOn } = openExport({
    findAddress: (_, signal) => new Promise(() => asked.push(signal)),
  });
  await turnOn(9000, { targetHost: 'console.stage' });
  await turnOn(9000, { targetHost: 'console.stage.local' });
  await runtime.dispose();
  expect(asked.map(({ aborted }) => aborted)).toEqual([true, true]);
});

test('a page that answers slowly is given the time it needs', async () => {
  const receiver = await receive();
  const { page, register, turnOn } = openExport();
  page.delayMs = 300;
  register('local');
  await turnOn(receiver.port);
  await eventually(() => expect(receiver.states).toHaveLength(1));
});

test('answers that nobody asked for are refused', async () => {
  const receiver = await receive();
  const { runtime, register, turnOn } = openExport({ sendSampleRequest: () => true });
  register('local');
  await turnOn(receiver.port);
  await eventually(() => expect(runtime.getDebugSnapshot().hasOutstandingRequest).toBe(true));
  const { producerSessionId } = runtime.getStatus();
  const answer = (producerRole: string, payload: object) =>
    runtime.handleProducerMessage({ type: 'structure-export-sample-response', producerRole, payload });
  answer('local', { requestId: 1, producerSessionId: 'another', kind: 'no-frame' });
  answer('stage', { requestId: 1, producerSessionId, kind: 'no-frame' });
  expect(runtime.getStatus().rejectedSampleCount).toBe(2);
  await eventually(() => expect(runtime.getStatus().droppedSampleCount).toBeGreaterThan(0));
  expect(receiver.log).toHaveLength(1);
});
