/*
 * Checks how reported stage and sink statuses are cleaned: which faults void a render profile,
 * which are mended, and which sinks are told of.
 */
import { expect, test } from 'vitest';
import {
  normalizeStageRuntimeStatus,
  normalizeStatusRenderProfile,
  type OutputStatus,
  readOutputSinkStatuses,
  readSinkSessionIdForSink,
} from '#shared';

const profile = {
  qualityPreset: 'auto',
  targetFps: 60,
  traaEnabled: false,
  bloomAllowed: true,
  renderContext: 'external-output',
};

// Steps that are missing or outside 16 to 192, such as 8 and 193, become 32 and don't void the
// profile. The max-quality preset turns even a valid 64 into null.
test.each([
  [{}, 32],
  [{ startupRaymarchSteps: 16 }, 16],
  [{ startupRaymarchSteps: 193 }, 32],
  [{ startupRaymarchSteps: 8 }, 32],
  [{ qualityPreset: 'max-quality', startupRaymarchSteps: 64 }, null],
])('a render profile with %j starts with %s steps', (fields, startupRaymarchSteps) => {
  const given = { ...profile, ...fields };
  expect(normalizeStatusRenderProfile({ ...given, carrierTruthEnabled: true })).toEqual({
    ...given,
    startupRaymarchSteps,
  });
});

// One bad field voids the whole profile but not the status around it. The missing ready flag reads
// as false, and pid is dropped because no reader is listed for it.
test.each([
  { targetFps: 60.5 },
  { targetFps: '60' },
  { targetFps: 23 },
  { targetFps: 241 },
  { qualityPreset: 'none' },
  { traaEnabled: null },
  { renderContext: undefined },
])('a render profile with %j is none, and the rest is still read', (fields) => {
  const renderProfile = { ...profile, ...fields };
  const status = normalizeStageRuntimeStatus({ renderProfile, publishFps: 59.9, pid: 12, connected: true });
  expect(status).toMatchObject({ renderProfile: null, publishFps: 59.9, connected: true, ready: false });
  expect(status).not.toHaveProperty('pid');
});

test('a status tells the session of each sink that it knows', () => {
  const sinks = { spout: { sinkSessionId: 'spout:1', connected: true }, syphon: null, smoke: {} };
  const status = { diagnostics: { sinks } } as unknown as OutputStatus;
  // Syphon is left out because null is no record, smoke because it is no supported sink.
  expect(Object.keys(readOutputSinkStatuses(status) ?? {})).toEqual(['spout']);
  expect([readSinkSessionIdForSink(status, 'spout'), readSinkSessionIdForSink(status, 'syphon')]).toEqual([
    'spout:1',
    null,
  ]);
  expect([readOutputSinkStatuses(null), readOutputSinkStatuses({}), normalizeStageRuntimeStatus([])]).toEqual(
    [null, null, null],
  );
});
