/*
 * Pins down the small records around an output configuration: its identity, its frozen snapshot,
 * its wrapped errors, and the reason given when a platform has no outputs. Each test feeds literal
 * input straight to the shared functions and shares no state with the others, so their order does
 * not matter.
 */
import { expect, test } from 'vitest';
import {
  createSupersededOutputConfigError,
  normalizeOutputConfigIdentity,
  resolveDesktopPerformUnavailableReason,
  snapshotOutputConfig,
  wrapConfigureError,
} from '#shared';

test('a configuration is known by its helper and a number of up to 64 bits', () => {
  // This is 2^64 - 1, held as text because a number is exact only up to 2^53 - 1.
  const largest = { helperGeneration: 1, configRevision: '18446744073709551615' };
  expect(normalizeOutputConfigIdentity({ ...largest, state: 'accepted' })).toEqual(largest);
  // One above the maximum still has 20 digits, so it passes the pattern and is stopped by the
  // BigInt comparison alone; the other texts fail the pattern, and the number 1 fails the type
  // check.
  const refused = ['0', '01', '18446744073709551616', '123456789012345678901', '', ' 1', 1].map(
    (configRevision) => ({ helperGeneration: 1, configRevision }),
  );
  for (const value of [
    ...refused,
    { ...largest, helperGeneration: 1.5 },
    { ...largest, helperGeneration: 0 },
    null,
  ]) {
    expect(() => normalizeOutputConfigIdentity(value), JSON.stringify(value)).toThrow(
      new TypeError('Invalid helper configuration identity.'),
    );
  }
});

test('a snapshot no longer follows, and never changes', () => {
  const config = { programOutput: { destination: 'off' }, enabledSinks: ['spout'] };
  const snapshot = snapshotOutputConfig(config);
  // The change is made one level down, which a shallow copy would have let through.
  config.programOutput.destination = 'spout';
  expect(snapshot).toEqual({ programOutput: { destination: 'off' }, enabledSinks: ['spout'] });
  expect(() => snapshot.enabledSinks.push('ndi')).toThrow(TypeError);
});

test('a wrapped failure tells whether newer work had overtaken it, and nothing else', () => {
  const overtaken = createSupersededOutputConfigError();
  expect(wrapConfigureError('Here', overtaken)).toMatchObject({
    message: 'Here: Output configuration was superseded.',
    code: 'OUTPUT_CONFIG_SUPERSEDED',
    cause: overtaken,
  });
  const broken = wrapConfigureError('Here', Object.assign(new Error('Broken'), { code: 'EPIPE' }));
  // Only the superseded code is carried over; EPIPE stays reachable through the cause.
  expect(broken).not.toHaveProperty('code');
  expect(wrapConfigureError('Here', 'Broken')).not.toHaveProperty('cause');
});

test('a platform without outputs says so', () => {
  const reasons = [
    { platform: 'linux', env: {} },
    { platform: 'darwin', env: {} },
    { platform: 'darwin', env: { TESSEL_OUTPUT_BACKEND: 'fake' } },
    { platform: 'linux', env: { TESSEL_OUTPUT_FAKE_DISPLAYS: '1' } },
  ].map(resolveDesktopPerformUnavailableReason);
  expect(reasons).toEqual([
    'Perform is not available on Linux in this release.',
    null,
    'Perform requires the authoritative native output runtime on this platform.',
    'Perform requires the authoritative native output runtime on this platform.',
  ]);
});
