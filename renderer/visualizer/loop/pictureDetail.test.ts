/*
 * Feeds a fresh detail chooser a sequence of moments and checks which are drawn, and how finely.
 * The chooser keeps what it showed last, so the order of the calls and their rising times are part
 * of each case.
 */
import { expect, test } from 'vitest';
import { createPictureDetail, type PictureMoment } from './pictureDetail';

const still = { hasMoved: false, seesLight: false, isReduced: true, mayRest: true };

// The resting row turns full at 300, as 300 - 0 reaches the rest time; at 400 the detail is full
// already, hence null.
test.each<[what: string, change: Partial<PictureMoment>, drawn: (string | null)[]]>([
  ['rests', {}, ['fluent', null, null, 'full', null, null]],
  ['loses nothing while it moves', { isReduced: false }, ['fluent', null, null, null, null, null]],
  ['may change at any moment', { mayRest: false }, ['fluent', null, null, null, null, null]],
  ['moves', { hasMoved: true }, ['fluent', 'fluent', 'fluent', 'fluent', 'fluent', 'fluent']],
])('a picture that %s', (_what, change, drawn) => {
  const detail = createPictureDetail();
  const moments = [0, 100, 200, 300, 400, 900].map((nowMs) => ({ ...still, nowMs, ...change }));
  expect(moments.map((moment) => detail.choose(moment))).toEqual(drawn);
});

test('a glow that only the full picture shows is drawn in full, and the picture stays', () => {
  const detail = createPictureDetail();
  const choose = (nowMs: number, change = {}) => detail.choose({ ...still, nowMs, ...change });
  choose(0, { hasMoved: true });
  expect(choose(300)).toBe('full');
  // Only the light differs from the frame at 300, which is enough for one more drawing.
  expect(choose(320, { seesLight: true })).toBe('full');
  expect(choose(1000, { seesLight: true })).toBeNull();
  expect(choose(1020, { seesLight: true, hasMoved: true })).toBe('fluent');
});
