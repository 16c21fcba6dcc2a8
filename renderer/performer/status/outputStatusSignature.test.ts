/*
 * Checks that the status signature ignores frame counts and paint times but changes with errors,
 * active output, sinks and runtime trouble.
 */
import { expect, test } from 'vitest';
import type { OutputStatus } from '#shared';
import { buildOutputStatusSignature } from './outputStatusSignature';

/**
 * The first argument overrides top-level fields, the second those of the runtime record.
 */
const sign = (fields: object = {}, runtime: object = {}) =>
  buildOutputStatusSignature({
    performSupported: true,
    runtimePhase: 'publishing',
    ...fields,
    diagnostics: { runtime: { phase: 'publishing', connected: true, renderCount: 1, ...runtime } },
  } as unknown as OutputStatus);

test('frames that are counted are no news, whatever an operator would see is', () => {
  expect(sign({}, { renderCount: 900, paintCount: 800, lastPaintAt: 5, paintFps: 59.9 })).toBe(sign());
  const news = [
    sign({ error: 'Gone' }),
    sign({ structureExport: { lastErrorMessage: 'Nobody knows the name' } }),
    sign({ programOutputActive: true }),
    sign({ enabledSinks: ['syphon'] }),
    sign({}, { unhealthy: true, stallClassification: 'render-stall' }),
    sign({}, { isRecovering: true }),
  ];
  // With the baseline and six variants, a size of 7 proves that all the texts differ from one
  // another.
  expect(new Set([sign(), ...news]).size).toBe(news.length + 1);
});
