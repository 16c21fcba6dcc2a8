/*
 * Exercises the life of a preset list: reading stored entries, saving, trading slots, stepping,
 * renaming and deleting. The lists are newest first, and that order decides who wins a contested
 * slot or name. Operations take a list and return one, so a test can reuse its starting list; toBe
 * on a list checks that a refused change hands back the same object.
 */
import { expect, test } from 'vitest';
import {
  assignPresetSlot,
  deletePresetRecords,
  getDefaultControlValues,
  listPresetControlKeys,
  mergePresetControls,
  normalizePresetList,
  type PresetRecord,
  renamePresetRecord,
  savePresetRecord,
  stepPresetBySlot,
} from '#engine';

const preset = (name: string, slot?: number): PresetRecord => ({ name, controls: {}, ...(slot && { slot }) });
const slots = (list: readonly PresetRecord[]) =>
  list.map(({ name, slot }) => `${name}${slot ?? '-'}`).join(' ');

test('a preset is a whole look and nothing of the machine', () => {
  const [read] = normalizePresetList([
    {
      name: ' Night ',
      createdAt: 'now',
      controls: { colorMode: 'chromesthesia', cameraLocked: true },
      camera: { fov: 1 },
    },
  ]);
  // The text 'now' is no finite number and the camera holds only a fov, so neither survives
  // reading.
  expect(Object.keys(read!)).toEqual(['name', 'controls', 'slot']);
  expect(read).toMatchObject({
    name: ' Night ',
    slot: 1,
    controls: { colorMode: 'spectral', bloomEnabled: true },
  });
  // Reading fills the look's missing controls from the defaults, so the stored colorMode alone
  // yields the full set of keys.
  expect(Object.keys(read!.controls)).toEqual(listPresetControlKeys());
  const merged = mergePresetControls(
    { ...getDefaultControlValues(), cameraLocked: true },
    { densityGain: 1, cameraLocked: false, raymarchSteps: 16 },
  );
  expect(merged).toEqual({ ...getDefaultControlValues(), cameraLocked: true, densityGain: 1 });
});

test('reading gives every preset a slot: the newer keeps its own, the older gets the lower number', () => {
  // Here b loses 2 to the newer a. Free slots are then dealt from the end of the list: c takes 1,
  // and b takes 3 because 2 is held.
  expect(slots(normalizePresetList([preset('a', 2), preset('b', 2), preset('c')]))).toBe('a2 b3 c1');
  expect(slots(normalizePresetList([preset('a', 129), null, { name: '  ' }, 'b', preset('c', 1)]))).toBe(
    'a2 c1',
  );
  expect(normalizePresetList({ name: 'a' })).toEqual([]);
  // Dealing from the oldest, index 129 gets 1 and index 2 gets 128, which leaves none for the two
  // newest.
  const many = normalizePresetList(Array.from({ length: 130 }, (_, index) => preset(`p${index}`)));
  expect([many[0]!.slot, many[1]!.slot, many[2]!.slot, many[129]!.slot]).toEqual([
    undefined,
    undefined,
    128,
    1,
  ]);
});

test('saving puts a look first and keeps the slot of the one it replaces', () => {
  const list = [preset('a', 1), preset('b', 3)];
  const camera = {
    position: { x: 0, y: 0, z: 5.00001 },
    target: { x: 0, y: 0, z: 0 },
    up: { x: 0, y: 1, z: 0 },
    fov: 50,
  };
  const saved = savePresetRecord(list, ' b ', getDefaultControlValues(), 5, camera);
  expect(slots(saved)).toBe('b3 a1');
  expect(saved[0]).toMatchObject({ createdAt: 5, camera: { position: { z: 5 } } });
  expect(slots(savePresetRecord(list, 'c', {}))).toBe('c2 a1 b3');
  expect(savePresetRecord(list, '  ', {})).toBe(list);
});

test('presets trade their slots', () => {
  const list = [preset('a', 2), preset('b', 5), preset('c')];
  // The displaced preset inherits whatever the moving one had, so b gets 2 here and loses its slot
  // below, where c had none to give.
  expect(slots(assignPresetSlot(list, 'a', 5))).toBe('a5 b2 c-');
  expect(slots(assignPresetSlot(list, 'c', 5))).toBe('a2 b- c5');
  for (const [name, slot] of [
    ['a', 2],
    ['a', 0],
    ['a', 1.5],
    ['x', 1],
  ] as const) {
    expect(assignPresetSlot(list, name, slot)).toBe(list);
  }
});

test('stepping goes round by slot', () => {
  const list = [preset('a', 9), preset('b'), preset('c', 2), preset('d', 5)];
  const step = (from: number | null, by: number) => stepPresetBySlot(list, from, by)?.name;
  // The last slot needn't belong to a preset: from 3 the next higher is 5. With no last slot,
  // stepping starts at the lowest going forward and at the highest going back.
  expect([step(null, 1), step(2, 1), step(3, 1), step(9, 1)]).toEqual(['c', 'd', 'd', 'c']);
  expect([step(null, -1), step(9, -1), step(2, -1)]).toEqual(['a', 'd', 'a']);
  expect(stepPresetBySlot([preset('b')], null, 1)).toBeNull();
});

test('names stay unique', () => {
  // The older a is dropped before slots are dealt, so its 1 is free for b.
  expect(slots(normalizePresetList([preset('a', 4), preset('b'), preset('a', 1)]))).toBe('a4 b1');
  const list = [preset('a', 1), preset('b', 2)];
  expect(slots(renamePresetRecord(list, 'a', ' z '))).toBe('z1 b2');
  for (const name of ['b', ' b ', '', 'a', 5]) expect(renamePresetRecord(list, 'a', name)).toBe(list);
  expect(renamePresetRecord(list, 'x', 'y')).toBe(list);
  expect(slots(deletePresetRecords(list, ['a', 'x']))).toBe('b2');
});
