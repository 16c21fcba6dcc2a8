/*
 * Exercises the rectangular backend's key readers on every accepted shape of source, then its
 * summaries of mode lists and flat slot arrays.
 */
import { expect, test } from 'vitest';
import { type ModalTopologySource, RECTANGULAR_MODE_BACKEND } from '#engine';

const { getModeShellKey, getModeFamilyKey, summarizeModalTopology, summarizeModalSlotTopologyRange } =
  RECTANGULAR_MODE_BACKEND;

// Signs and order vanish from the family key, and -2.5 becomes -2 because `Math.round` takes
// halves upwards.
test.each<[string, ModalTopologySource | null, string, string]>([
  ['a record', { u: 2, v: -1, w: 0 }, 'rect:5', '0:1:2'],
  ['a mode', { mode: [3, 1, 2] }, 'rect:14', '1:2:3'],
  ['a slot in a payload', { payload: { slot: [1, 1, 1, 0.5] } }, 'rect:3', '1:1:1'],
  ['a typed array', new Float64Array([1.4, 2.6, 0]), 'rect:10', '0:1:3'],
  ['a half, which rounds up', { u: -2.5 }, 'rect:4', '0:0:2'],
  ['nothing', null, 'rect:0', '0:0:0'],
])('reads a mode from %s', (_case, source, shell, family) => {
  expect([getModeShellKey(source), getModeFamilyKey(source)]).toEqual([shell, family]);
});

test('counts the shells and families of modes', () => {
  // Both 0,3,3 and 1,1,4 sum to 18, and 3,3,0 repeats the first family. The null isn't counted, so
  // two of three records repeat a shell.
  const modes = [[0, 3, 3], [1, 1, 4], null, [3, 3, 0]];
  expect(summarizeModalTopology(modes)).toEqual({
    recordCount: 3,
    shellCount: 1,
    familyCount: 2,
    duplicateShellPressure: 2 / 3,
  });
  expect(summarizeModalTopology(null).duplicateShellPressure).toBe(0);
});

test('counts the slots of a range, silent ones only on request', () => {
  // Three whole slots of four numbers; the trailing three 9s don't fill a slot and are ignored.
  const slots = [0, 0, 2, 0.5, 1, 1, 1, 0, 2, 0, 0, 1, 9, 9, 9];
  const count = (options?: object) => {
    const { recordCount, shellCount } = summarizeModalSlotTopologyRange(slots, options);
    return [recordCount, shellCount];
  };
  expect(count()).toEqual([2, 1]);
  expect(count({ skipZeroCoefficient: false })).toEqual([3, 2]);
  // The start counts slots, not numbers, so this picks only the silent 1,1,1.
  expect(count({ startIndex: 1, count: 1 })).toEqual([0, 0]);
});
