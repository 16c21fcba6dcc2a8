/*
 * Tests session health and perform support with tables of partial statuses. The first table pins
 * which condition wins when several hold, the second when a refusal by the output is honoured.
 */
import { expect, test } from 'vitest';
import {
  type OutputStatus,
  PERFORM_LINUX_UNAVAILABLE_REASON,
  PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
} from '#shared';
import { type AppMode, resolvePerformSupport } from './performSupport';
import { resolveAuthoritativeSessionHealth } from './sessionHealth';

const runtime = (fields: object) => ({ diagnostics: { runtime: fields } });
const helper = { runtimeBootstrapped: true, externalHelperSessionRequested: true };

// An error beats recovery, and recovery beats an unhealthy runtime. In the last case an enabled
// structure export gives 'ready' although programOutputActive is true.
test.each([
  [{}, 'booting'],
  [{ ...runtime({ isRecovering: true }), error: 'Lost' }, 'failed'],
  [runtime({ isRecovering: true, unhealthy: true }), 'recovering'],
  [{ ...helper, ...runtime({ stallClassification: 'render-stall' }) }, 'degraded'],
  [helper, 'ready'],
  [{ ...helper, programOutputActive: true }, 'live'],
  [{ runtimeBootstrapped: true }, 'booting'],
  [
    { runtimeBootstrapped: true, programOutputActive: true, structureExport: { config: { enabled: true } } },
    'ready',
  ],
])('a show whose output says %j is %s', (status, health) => {
  const resolve = (appMode: AppMode) =>
    resolveAuthoritativeSessionHealth({ appMode, performerActive: true, status: status as OutputStatus });
  // The same status gives null in listener mode, whatever it says.
  expect([resolve('performer'), resolve('listener')]).toEqual([health, null]);
});

// The columns are window mode, reason, configured authority mode and whether performing is
// allowed. 'Still starting' is let through until a mode has been configured, while the Linux
// reason blocks without one.
test.each([
  ['listener', PERFORM_NATIVE_RUNTIME_REQUIRED_REASON, null, false],
  ['performer', PERFORM_NATIVE_RUNTIME_REQUIRED_REASON, null, true],
  ['performer', PERFORM_LINUX_UNAVAILABLE_REASON, null, false],
  ['listener', 'Still starting', null, true],
  ['listener', 'Still starting', 'local-presented', false],
] as const)(
  'a window in %s mode, refused with "%s" after %s',
  (appMode, reason, configuredAuthorityMode, isAllowed) => {
    const status = {
      performSupported: false,
      performUnavailableReason: reason,
      diagnostics: { coordinator: { configuredAuthorityMode } },
    } as unknown as OutputStatus;
    expect(resolvePerformSupport({ rendererEligible: true, status, appMode })).toEqual({
      supported: isAllowed,
      reason: isAllowed ? null : reason,
    });
    // An ineligible renderer is refused in each case, even where the output's reason would be
    // passed over.
    expect(resolvePerformSupport({ rendererEligible: false, status, appMode }).supported).toBe(false);
  },
);
