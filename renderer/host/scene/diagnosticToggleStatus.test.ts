/*
 * Checks the labels beside the developer's switches from end to end: made-up frames go through the
 * reader, and its results through the builder, against a session of generation 2. The second test
 * covers the WebGL2 switch, which depends on the session instead of on frames.
 */
import { expect, test } from 'vitest';
import {
  areAppliedDiagnosticControlsEqual,
  buildDiagnosticControlStatuses,
  readAppliedDiagnosticControls,
} from './diagnosticToggleStatus';

/**
 * Only the two switches that the reader looks up in both places are repeated under controls.
 */
const frame = (isPlaying: boolean, runtimeGeneration = 2) => ({
  runtimeGeneration,
  status: { isPlaying },
  controls: { auditEnabled: true, suppressPlaybackTelemetry: true },
  featureFrame: {
    diagnosticControlState: {
      auditEnabled: true,
      freezeModeSlots: false,
      injectTestTone: true,
      suppressPlaybackTelemetry: true,
    },
  },
});
const controlsState = { auditEnabled: true, suppressPlaybackTelemetry: true };
const runtimeSession = {
  generation: 2,
  phase: 'ready',
  observedBackend: 'webgpu',
  rendererRequiredWebGL: false,
} as const;

/**
 * Joins the labels in the order of the returned object: the four frame switches, then WebGL2.
 */
const readLabels = (options: Partial<Parameters<typeof buildDiagnosticControlStatuses>[0]>) =>
  Object.values(
    buildDiagnosticControlStatuses({ controlsState, appliedState: null, runtimeSession, ...options }),
  )
    .map(({ label }) => label)
    .join(' ');

test('a switch says whether the picture on the screen obeys it', () => {
  const [silent, playing] = [false, true].map((isPlaying) => readAppliedDiagnosticControls(frame(isPlaying)));
  expect(areAppliedDiagnosticControlsEqual(silent!, playing!)).toBe(false);
  // The test tone is applied but not requested, hence the third label, Applying. Suppression is
  // requested and applied, but nothing plays, hence Armed.
  expect(readLabels({ appliedState: silent! })).toBe('Active Off Applying Armed Off');
  expect(readLabels({ appliedState: playing! })).toBe('Active Off Applying Active Off');
  // A reading of generation 1 counts as no answer, so even switches that are off read Applying.
  const older = readAppliedDiagnosticControls(frame(true, 1));
  expect(readLabels({ appliedState: older })).toBe('Applying Applying Applying Applying Off');
  expect(readAppliedDiagnosticControls({ ...frame(true), featureFrame: { fieldState: 'idle' } })).toBeNull();
});

test.each([
  [true, { observedBackend: 'webgl2' }, 'Active'],
  [true, {}, 'Mismatch'],
  [true, { phase: 'disposing', observedBackend: null }, 'Restarting'],
  [false, { observedBackend: 'webgl2', rendererRequiredWebGL: true }, 'Required'],
  [false, { phase: 'failed' }, 'Failed'],
  [false, {}, 'Off'],
] as const)('so does the one that forces WebGL2 (%s, %j)', (forceWebGLFallbackTest, changes, label) => {
  const statuses = buildDiagnosticControlStatuses({
    controlsState: { forceWebGLFallbackTest },
    appliedState: null,
    runtimeSession: { ...runtimeSession, ...changes },
  });
  expect(statuses.forceWebGLFallbackTest.label).toBe(label);
});
