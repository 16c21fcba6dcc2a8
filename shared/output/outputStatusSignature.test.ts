/*
 * Checks which changes of a status give a new signature and which leave the text as it was. A
 * helper builds a publishing status, and the cases lay their own fields and diagnostics over it.
 */
import { expect, test } from 'vitest';
import { buildOutputStatusSignature } from './outputStatusSignature';

const sign = (fields: object = {}, diagnostics: object = {}) =>
  buildOutputStatusSignature({
    runtimePhase: 'publishing',
    customTargetFps: 60,
    ...fields,
    diagnostics: { runtime: { phase: 'publishing', renderCount: 1 }, ...diagnostics },
  });

test('frames that are counted are no news, whatever an operator would see is', () => {
  const runtime = { phase: 'publishing', renderCount: 900, lastPaintAt: 5, paintFps: 59.9 };
  expect(sign({ directDisplay: { presentedFrameCount: 3 } }, { runtime })).toBe(sign({ directDisplay: {} }));
  const news = [
    sign({ error: 'Gone' }),
    sign({ customTargetFps: 30 }),
    sign({ structureExport: { lastErrorMessage: 'Nobody knows the name' } }),
    sign({ structureExport: { sentStateBatchCount: 1 } }),
    sign({ enabledSinks: ['syphon'] }),
    sign({}, { runtime: { ...runtime, unhealthy: true } }),
    sign({}, { operatorTopology: { ineligibleDisplays: [{ id: 1, label: 'Left' }] } }),
  ];
  // The set drops equal texts, so its size proves that the seven changes differ from the base and
  // also from one another.
  expect(new Set([sign(), ...news]).size).toBe(news.length + 1);
});
