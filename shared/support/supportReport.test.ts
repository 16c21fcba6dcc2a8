/*
 * Checks what the validator refuses and with which message, what it keeps for each kind of report,
 * and how texts and figures are brought within their limits.
 */
import { describe, expect, test } from 'vitest';
import { normalizeRendererPerformance, trimToMaxBytes, validateSupportReportInput } from '#shared';

const bug = { category: 'output', description: 'Nothing arrives.' };
/**
 * Gives the value or the message, so that one comparison serves both outcomes.
 */
const read = (input: unknown) => {
  const validation = validateSupportReportInput(input);
  return validation.ok ? validation.value : validation.message;
};

describe('a report', () => {
  // The first text has 12,288 letters, so its JSON wrapping takes it over the limit. A bigint
  // can't be written as JSON and is refused with the same message. ' 123456789 ' has only nine
  // bytes once trimmed.
  test.each([
    [{ text: 'x'.repeat(12_288) }, 'Report payload is too large.'],
    [{ loop: 1n }, 'Report payload is too large.'],
    [null, 'Report payload is invalid.'],
    [[bug], 'Report payload is invalid.'],
    [{ ...bug, kind: 'praise' }, 'Report kind is invalid.'],
    [{ ...bug, category: 'Output' }, 'Report category is invalid.'],
    [{ ...bug, description: ' 123456789 ' }, 'Report description must be between 10 and 4000 bytes.'],
    [{ ...bug, description: 5 }, 'Report description must be between 10 and 4000 bytes.'],
  ])('is refused with the reason (%#)', (input, message) => {
    expect(read(input)).toBe(message);
  });

  test('is a bug unless it says otherwise, and keeps what belongs to its kind', () => {
    const notes = { reproductionNotes: ' 1. Start ', sentryEventId: ' ABCDEF-0123456789 ' };
    expect(read({ ...bug, ...notes, reporterContext: { activeMode: 'Listener' } })).toEqual({
      kind: 'bug',
      category: 'output',
      description: 'Nothing arrives.',
      reproductionNotes: '1. Start',
      sentryEventId: 'abcdef-0123456789',
      reporterContext: { activeMode: null, rendererPerformance: null },
    });
    // Feedback has no category, so an unknown one is dropped instead of refused.
    expect(
      read({ ...bug, ...notes, kind: ' feedback ', category: 'none', sentryEventId: 'x' }),
    ).toMatchObject({
      kind: 'feedback',
      category: null,
      reproductionNotes: null,
      sentryEventId: null,
    });
  });
});

// The é takes two bytes and the emoji four. Six bytes would split the emoji, so only 'aé' with
// three remains; seven hold everything.
test('a text is cut between two characters', () => {
  expect(trimToMaxBytes(' aé😀 ', 6)).toBe('aé');
  expect(trimToMaxBytes(' aé😀 ', 7)).toBe('aé😀');
});

test('figures are numbers within their limits, or null', () => {
  expect(normalizeRendererPerformance({ p50Ms: -1, p95Ms: '16', p99Ms: 1e9, sampleCount: 3 })).toMatchObject({
    p50Ms: null,
    p95Ms: null,
    p99Ms: 1e7,
    sampleCount: 3,
    budgetMs: null,
  });
  expect(normalizeRendererPerformance(null)).toBeNull();
});
