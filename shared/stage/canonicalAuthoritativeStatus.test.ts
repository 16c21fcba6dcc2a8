/*
 * Checks how a stage's status is derived from its live record and how a queue of waiting commands
 * is emptied. Most tests go through `create`, which lays a live record over a stage that is
 * otherwise ready, so that a test names only what it is about. They then compare the derived
 * phase, device, runtime status and transition. The last test needs no status: it passes one queue
 * from call to call, since each call returns the next queue.
 */
import { expect, test } from 'vitest';
import {
  createCanonicalAuthoritativeStatus,
  setQueuedAuthoritativeCommand,
  takeQueuedAuthoritativeCommands,
} from '#shared';

type StatusInput = Parameters<typeof createCanonicalAuthoritativeStatus>[0];
/**
 * Both flags must be true for the phase to follow the live record; if either is false, the phase
 * is 'bootstrapping'.
 */
const ready = { sinkSessionId: 'spout:1', bootstrapApplied: true, authoritativeReady: true };
const create = (canonicalLive: StatusInput['canonicalLive'], fields: Partial<StatusInput> = {}) =>
  createCanonicalAuthoritativeStatus({ ...ready, ...fields, canonicalLive });

const microphone = { deviceId: 'mic', deviceLabel: 'Mic', liveInputKind: 'live' };

test('a stage is in the phase of its live input, once it has a show', () => {
  const phases = (['idle', 'starting', 'live', 'stopping', 'error', 'smoke'] as const).map(
    (phase) => create({ phase }).phase,
  );
  // 'smoke' is no phase of a live input, so it is read as 'idle' and comes out as 'ready', like
  // the first.
  expect(phases).toEqual(['ready', 'starting-live-input', 'live', 'stopping-live-input', 'error', 'ready']);
  expect(create({ phase: 'live' }, { authoritativeReady: false }).phase).toBe('bootstrapping');
  // The error outranks the missing bootstrap, and a bare string becomes its message, with neither
  // domain nor request.
  const failed = create({ phase: 'live' }, { bootstrapApplied: false, error: 'No sound' });
  expect(failed).toMatchObject({
    phase: 'error',
    error: { domain: null, requestId: null, message: 'No sound' },
  });
  expect(create({}, { error: new Error('') }).error).toBeNull();
});

test('what is shown of the live input follows from its one record', () => {
  const runtime = { active: false, phase: 'starting', selectedDeviceId: 'old' };
  // The runtime says it is listening, but the record is still starting, so the record wins. The
  // runtime status names the requested 'mic' instead of 'old', while the selected device stays
  // null because nothing has settled.
  const starting = create({
    phase: 'starting',
    requestedSelection: microphone,
    settledSelection: {},
    uiRuntimeStatus: { ...runtime, active: true, phase: 'listening' },
  });
  expect(starting).toMatchObject({
    liveInputActive: false,
    selectedLiveInputDeviceId: null,
    liveInputRuntimeStatus: { active: false, phase: 'starting', selectedDeviceId: 'mic' },
  });
  // Here the runtime lags behind: it still reports 'starting' although the record is live, so its
  // status is rebuilt as active and listening.
  const live = create({ phase: 'live', settledSelection: microphone, uiRuntimeStatus: runtime });
  expect(live).toMatchObject({
    selectedLiveInputDeviceLabel: 'Mic',
    liveInputAnalysisClass: 'auto',
    liveInputRuntimeStatus: { active: true, phase: 'listening', selectedDeviceLabel: 'Mic' },
    canonicalLive: { sinkSessionId: 'spout:1' },
  });
  const system = create({
    phase: 'live',
    settledSelection: { type: 'system', label: 'All', acousticIntent: 'vocal' },
  });
  expect(system.canonicalLive.settledSelection).toEqual({
    type: 'system',
    label: 'All',
    analysisClass: 'auto',
    acousticIntent: 'vocal',
  });
  // A source that is no device leaves the device fields out altogether instead of setting them to
  // null.
  expect(system).not.toHaveProperty('liveInputKind');
});

// A start of request 4 is accepted once request 4 is applied, not at 3; a stop counts as accepted
// even at 3. An id of -4 is no request, so there is no transition.
test.each([
  [{ requestId: 4, desiredActive: true, settled: true }, 4, 'live-start', 'rendered-active'],
  [{ requestId: 4, desiredActive: true }, 4, 'live-start', 'accepted'],
  [{ requestId: 4, desiredActive: true }, 3, 'live-start', 'none'],
  [{ requestId: 4, desiredActive: false }, 3, 'live-stop', 'accepted'],
  [{ requestId: 4, desiredActive: false, settled: true }, 4, 'live-stop', 'rendered-idle'],
  [{ requestId: -4, desiredActive: true }, 4, 'none', 'none'],
])('a live record of %j with request %i applied is a %s, %s', (record, applied, kind, stageAck) => {
  // Neither 2.5 nor the string '3' is a positive integer, so both domains fall back to 0.
  const status = create(record, {
    appliedRequestIds: { liveInputToggle: applied, device: 2.5, camera: '3' },
  });
  expect(status.transition).toMatchObject({ kind, stageAck });
  expect(status.appliedRequestIds).toMatchObject({ liveInputToggle: applied, device: 0, camera: 0 });
});

test('a status whose live state is told twice is refused', () => {
  const input = { ...ready } as unknown as StatusInput;
  expect(() => createCanonicalAuthoritativeStatus(input)).toThrow('requires canonicalLive');
  // Even `false` counts as telling the live state a second time, because the check goes by type
  // and not by truth.
  const twofold = { ...ready, canonicalLive: {}, liveInputActive: false };
  expect(() => createCanonicalAuthoritativeStatus(twofold)).toThrow('legacy live-state');
});

test('waiting commands leave in the order in which their domains were used', () => {
  let queue = setQueuedAuthoritativeCommand({}, 'camera', 'first view');
  queue = setQueuedAuthoritativeCommand(queue, 'controls', 'colour');
  queue = setQueuedAuthoritativeCommand(queue, 'device', 'mic');
  // The second camera command replaces the first but keeps its place, so it leaves before 'colour'
  // although 'controls' is asked for first.
  queue = setQueuedAuthoritativeCommand(queue, 'camera', 'last view');
  expect(takeQueuedAuthoritativeCommands(queue, ['controls', 'camera'])).toEqual({
    commands: ['last view', 'colour'],
    nextQueue: { device: 'mic' },
  });
});
