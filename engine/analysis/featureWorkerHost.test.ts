/*
 * Drives an installed worker host over two fake lines, one for the page and one for the PCM port,
 * and checks what comes back on each. The factories init, loan and event build messages that fit
 * one shared epoch, and the tests spoil single fields of them to provoke a refusal. Unless told
 * otherwise, createWorker performs the handshake, init and then connect-pcm, because the host
 * listens for samples only after both. Delivery is synchronous, so a result can be read right
 * after receive returns.
 */
import { expect, test, vi } from 'vitest';
import {
  CAVITY_ACOUSTIC_DEFAULTS,
  type FeatureWorkerMessage,
  installFeatureWorkerHost,
  PCM_LOAN_BUFFER_BYTES,
  type PcmRecycleCredit,
} from '#engine';

/** One end of a line that delivers at once and keeps what was sent. */
function createEndpoint<Sent>() {
  // Holds one listener for each event type; a second registration for the same type would replace
  // the first.
  const listeners = new Map<string, (event: { data?: unknown }) => void>();
  const sent: Sent[] = [];
  const transferred: unknown[][] = [];
  return {
    sent,
    transferred,
    // Throws when nothing listens for the type, so a port can receive only after its connection
    // was accepted.
    receive: (data: unknown, type = 'message') => listeners.get(type)!({ data }),
    endpoint: {
      // Keeps the very objects it was given and detaches no buffer, so tests can still compare
      // buffers after a transfer.
      postMessage(message: Sent, transfer: unknown[]) {
        sent.push(message);
        transferred.push(transfer);
      },
      addEventListener: (type: string, listener: (event: never) => void) =>
        void listeners.set(type, listener as (event: { data?: unknown }) => void),
      start() {},
    },
  };
}

const epoch = { sourceGeneration: 2, workerGeneration: 1, timelineRevision: 3, processingRevision: 0 };
const configuration = {
  boundaryMode: 'neumann',
  exposureSeconds: 0.05,
  // Without water, an observation follows every block at once.
  cavityAcousticScale: { ...CAVITY_ACOUSTIC_DEFAULTS, incidentPeakPressurePascalAtFullScale: 0 },
  ...epoch,
  sampleRate: 48000,
  channelCount: 2,
};
/**
 * A change goes in twice because the host reads the generations from the message itself, but the
 * revisions, sample rate and channel count from its configuration.
 */
const init = (change: object = {}) => ({
  type: 'init',
  protocolVersion: 3,
  ...epoch,
  ...change,
  configuration: { ...configuration, ...change },
});

const captureLease = { version: 1, leaseId: 'grant' };
const buffers = () => [0, 1].map(() => new ArrayBuffer(PCM_LOAN_BUFFER_BYTES));
/**
 * The start assumes that each earlier block was full, so sequence 1 begins at 512. After a shorter
 * block the start must be overridden.
 */
const loan = (sequence: number, change: object = {}) => ({
  type: 'pcm',
  protocolVersion: 3,
  ...epoch,
  sampleRate: 48000,
  channelCount: 2,
  slot: 7,
  sequence,
  startSample: 512 * sequence,
  frameCount: 512,
  postSourceSilence: false,
  buffers: buffers(),
  ...change,
});
const event = (type: string, sequence: number, change: object = {}) => ({
  type,
  ...epoch,
  startSample: 512 * sequence,
  nextSequence: sequence,
  ...change,
});

/**
 * With null the host stays without init and port. Any other object is spread last over the connect
 * message, so its fields can break a connection that would otherwise be valid.
 */
function createWorker(connection: object | null = {}) {
  const page = createEndpoint<FeatureWorkerMessage>();
  const port = createEndpoint<PcmRecycleCredit>();
  const state = installFeatureWorkerHost(page.endpoint);
  if (connection) {
    page.receive(init());
    page.receive({ type: 'connect-pcm', ...epoch, port: port.endpoint, ...connection });
  }
  const failures = () =>
    page.sent.flatMap((message) => (message.type === 'status' ? message.status.reason : []));
  const observations = () =>
    page.sent.flatMap((message) => (message.type === 'observation-packet' ? message.packet : []));
  return { page, port, state, failures, observations };
}

test('observations follow each other without a gap, through a pause to the end', () => {
  const { page, port, failures, observations } = createWorker();
  port.receive(event('started', 0));
  port.receive(loan(0));
  port.receive(loan(1, { frameCount: 100 }));
  // One full block and one of 100 frames end at 512 + 100 = 612, and the next loan would be number
  // 2.
  const pause = { startSample: 612, nextSequence: 2 };
  port.receive(event('paused', 2, pause));
  port.receive(event('resumed', 2, pause));
  port.receive(event('ended', 2, pause));
  // Silence after the end continues at the same cursor and is still analysed: 612 + 512 = 1124.
  port.receive(loan(2, { startSample: 612, postSourceSilence: true }));
  expect(failures()).toEqual([]);
  // Seven messages give five observations, since started and resumed publish none. Each start
  // equals the end before it, and the pause and the end give observations of zero length at 612.
  expect(
    observations().map(({ frameId, startSample, endSample, sourcePhase }) => [
      frameId,
      startSample,
      endSample,
      sourcePhase,
    ]),
  ).toEqual([
    [1, 0, 512, 'running'],
    [2, 512, 612, 'running'],
    [3, 612, 612, 'paused'],
    [4, 612, 612, 'draining'],
    [5, 612, 1124, 'draining'],
  ]);
  // The six arrays of an observation go along with it.
  expect(page.transferred.at(-1)).toHaveLength(6);
});

test('a loan comes back with its own buffers', () => {
  const { port } = createWorker();
  const sent = loan(0);
  port.receive(sent);
  // The credit has no capture key here, because the connection named no lease.
  const { accepted, ...credit } = port.sent[0]!;
  expect(credit).toEqual({ type: 'recycle', slot: 7, sequence: 0, buffers: sent.buffers });
  expect(accepted).toEqual({ accepted: true, processedFrames: 512 });
  expect(port.transferred[0]).toEqual(sent.buffers);
});

/**
 * A transfer list may not name the same buffer twice, so a loan built on this one can't be given
 * back.
 */
const sameTwice = new ArrayBuffer(PCM_LOAN_BUFFER_BYTES);

// The last column is the credit expected for the message, or null where none is posted: lifecycle
// events lend nothing, and repeated buffers or views can't be transferred. A loan that throws
// before it is judged gets the reason processing-failed, while the page hears the precise error.
// The fault belongs to another epoch and has no reason of its own, and is still reported as
// capture-fault.
test.each<[string, object, string, object | null]>([
  ['sent twice', loan(0), 'duplicate', { accepted: false, reason: 'duplicate' }],
  [
    'of another worker',
    loan(1, { workerGeneration: 9 }),
    'generation-mismatch',
    { accepted: false, reason: 'generation-mismatch' },
  ],
  [
    'without samples',
    loan(1, { frameCount: 0 }),
    'Invalid PCM loan layout',
    { accepted: false, reason: 'processing-failed' },
  ],
  [
    'with short buffers',
    loan(1, { buffers: [new ArrayBuffer(4), new ArrayBuffer(4)] }),
    'Invalid PCM loan layout',
    { accepted: false, reason: 'processing-failed' },
  ],
  [
    'with one buffer for both channels',
    loan(1, { buffers: [sameTwice, sameTwice] }),
    'Invalid PCM loan layout',
    null,
  ],
  [
    'with views in place of buffers',
    loan(1, { buffers: buffers().map((buffer) => new Float32Array(buffer)) }),
    'Invalid PCM loan layout',
    null,
  ],
  [
    'from outside',
    loan(1, { capture: { ...captureLease, hostTimeNs: 1n } }),
    'Unexpected capture envelope',
    { accepted: false, reason: 'processing-failed' },
  ],
  ['of unknown type', event('stopped', 1), 'Unsupported v3 audio feature event', null],
  ['that ends elsewhere', event('ended', 5), 'end-cursor-mismatch', null],
  [
    'that resumes what runs',
    event('resumed', 1),
    'resume requires a paused stream and a monotonic capture cursor',
    null,
  ],
  ['that faults', event('fault', 1, { reason: null, sourceGeneration: 1 }), 'capture-fault', null],
])('a message %s ends the analysis, and its buffers still come back', (_case, message, reason, credit) => {
  const { port, failures, observations } = createWorker();
  port.receive(loan(0));
  port.receive(message);
  expect(failures()).toEqual([reason]);
  // The first credit belongs to loan 0, so the second one, if there is any, answers the message
  // under test.
  expect(port.sent[1]?.accepted ?? null).toEqual(credit);
  // This loan would have been next in order. It is refused because the failure before it has
  // invalidated the stream.
  port.receive(loan(1));
  expect(failures()).toEqual([reason, 'discontinuous']);
  expect(port.sent.at(-1)!.accepted).toEqual({ accepted: false, reason: 'discontinuous' });
  expect(observations()).toHaveLength(1);
});

test('sound captured outside the page must carry its lease, and credits name it', () => {
  const connection = { recycleMode: 'credit', captureLease };
  const { port, failures } = createWorker(connection);
  // The highest host time that is still accepted, the largest unsigned 64-bit value.
  port.receive(loan(0, { capture: { ...captureLease, hostTimeNs: 2n ** 64n - 1n } }));
  expect(failures()).toEqual([]);
  // In credit mode the buffers stay out of the answer, and the lease is named without the host
  // time of the block.
  expect(port.sent[0]).toEqual({
    type: 'recycle',
    slot: 7,
    sequence: 0,
    accepted: { accepted: true, processedFrames: 512 },
    capture: captureLease,
  });
  // In turn: no envelope, a foreign lease, a time below 1, a number in place of a bigint, and a
  // time one above the limit.
  for (const capture of [
    undefined,
    { ...captureLease, leaseId: 'other', hostTimeNs: 1n },
    { ...captureLease, hostTimeNs: 0n },
    { ...captureLease, hostTimeNs: 5 },
    { ...captureLease, hostTimeNs: 2n ** 64n },
  ]) {
    // Each envelope gets a fresh worker, so that its failure list holds just the one entry.
    const next = createWorker(connection);
    next.port.receive(loan(0, { capture }));
    expect(next.failures()).toEqual(['Invalid capture envelope']);
    expect(next.port.sent[0]!.accepted).toMatchObject({ reason: 'processing-failed' });
  }
});

test('only a newer epoch builds a new topology, and none after samples have a way in', () => {
  const { page, state, failures } = createWorker(null);
  page.receive(init());
  page.receive(init());
  // The lower timeline revision decides, 2 against 3, although the processing revision is higher.
  // This init is ignored like the repeated one before it, without a failure.
  page.receive(init({ timelineRevision: 2, processingRevision: 5 }));
  expect(state.topologyPublishCount).toBe(1);
  page.receive(init({ timelineRevision: 4 }));
  expect(page.sent.map(({ type }) => type)).toEqual(['topology-packet', 'topology-packet']);
  expect(state).toMatchObject({ timelineRevision: 4, topologyPublishCount: 2 });
  const port = createEndpoint<PcmRecycleCredit>().endpoint;
  // The connection must name revision 4, since the state has moved on from the shared epoch.
  page.receive({ type: 'connect-pcm', ...epoch, timelineRevision: 4, port });
  page.receive(init({ timelineRevision: 5 }));
  expect(failures()).toEqual(['Connected PCM epoch cannot be reinitialized']);
});

test('a worker rehearses while it waits, and nobody hears of it', () => {
  vi.useFakeTimers();
  try {
    const { page, port, state, observations } = createWorker();
    // The first timer builds the topology of the rehearsal and the second analyses its first
    // block. Each step sets the next timer, so one is left waiting.
    vi.advanceTimersToNextTimer();
    vi.advanceTimersToNextTimer();
    expect(vi.getTimerCount()).toBe(1);
    // The page has received only the topology, and no block is counted, because the rehearsal
    // works on a state of its own.
    expect([page.sent.length, state.acceptedBlocks]).toEqual([1, 0]);
    // The first message on the port cancels the waiting step, and the real observations are
    // numbered from 1.
    port.receive(loan(0));
    expect([vi.getTimerCount(), observations()[0]?.frameId]).toEqual([0, 1]);
  } finally {
    // Runs after a failed expectation too, or the tests that follow would inherit the fake clock.
    vi.useRealTimers();
  }
});

// Each case alters a connection that would otherwise be accepted. The lease in the fourth is well
// formed, but the mode falls back to transfer, which excludes leases.
test.each<[string, object]>([
  ['without a port', { port: null }],
  ['of another epoch', { processingRevision: 1 }],
  ['that recycles in a way of its own', { recycleMode: 'copy' }],
  ['that moves buffers under a lease', { captureLease }],
  ['with a broken lease', { recycleMode: 'credit', captureLease: { ...captureLease, leaseId: ' ' } }],
])('refuses a connection %s', (_case, connection) => {
  expect(createWorker(connection).failures()).toEqual(['Invalid PCM port connection']);
});

test('a fresh worker says what it can not begin with', () => {
  const { page, failures } = createWorker(null);
  page.receive(init({ sampleRate: 100 }));
  page.receive({ ...init(), protocolVersion: 2 });
  page.receive({ type: 'connect-pcm' });
  page.receive(null);
  expect(failures()).toEqual([
    'Invalid static audio feature basis',
    'Unsupported audio feature protocol',
    'Invalid PCM port connection',
    'Worker input requires the ordered PCM port',
  ]);
  // The failed init asked for generations 2 and 1, but the state takes over an epoch only once
  // everything is built, so the status still shows zeros.
  expect(page.sent[0]).toMatchObject({
    status: { sourceGeneration: 0, workerGeneration: 0, state: 'failed' },
  });
});
