/*
 * Checks how a change is merged into earlier settings, and what results when neither of the two
 * can be read.
 */
import { expect, test } from 'vitest';
import { normalizeStructureExportConfig, type StructureExportConfig } from '#shared';

const BEFORE: StructureExportConfig = {
  enabled: true,
  protocol: 'osc',
  targetHost: 'desk',
  targetPort: 9100,
  updateRateHz: 60,
};

// Each row holds a change and the only fields that may differ afterwards. Port '9200.9' becomes
// 9200 and an empty port becomes 1, while 'x' leaves 9100 as it was.
test.each<[change: unknown, expected: Partial<StructureExportConfig>]>([
  [{ enabled: 'no', protocol: 'udp' }, {}],
  [null, {}],
  [{ config: { enabled: false } }, { enabled: false }],
  [
    { targetHost: ' other ', targetPort: '9200.9', updateRateHz: '15' },
    { targetHost: 'other', targetPort: 9200, updateRateHz: 15 },
  ],
  [{ targetHost: ' ', targetPort: 'x', updateRateHz: 20 }, {}],
  [{ targetPort: '' }, { targetPort: 1 }],
])('%j changes only what it says rightly', (change, expected) => {
  expect(normalizeStructureExportConfig(change, { config: BEFORE })).toEqual({ ...BEFORE, ...expected });
});

// A previous value of null doesn't trigger the default parameter, so every fallback inside the
// function is needed here.
test('without anything before, the stream is off and stays on this machine', () => {
  expect(normalizeStructureExportConfig(3, null)).toEqual({
    enabled: false,
    protocol: 'osc',
    targetHost: '127.0.0.1',
    targetPort: 9000,
    updateRateHz: 30,
  });
});
