/*
 * Pins down the modal atlas through exact counts, orders and keys, for rigid and for
 * pressure-release walls, along with its cache and the damping it builds on. The figures follow
 * from the default cavity scale, so a change to those defaults, the passband or the source shifts
 * them. The tests share one atlas cache, which lives as long as the module does.
 */
import { expect, test } from 'vitest';
import {
  buildModalExcitationAtlas,
  CAVITY_ACOUSTIC_DEFAULTS,
  computeLoadedModalQualityFactor,
  type ModalAtlasFamily,
  resolveModalExcitationApparatus,
} from '#engine';

const triple = ({ u, v, w }: ModalAtlasFamily) => [u, v, w];
const shells = (atlas: readonly ModalAtlasFamily[]) => new Set(atlas.map((family) => family.responseModeKey));

test('the atlas between rigid walls', () => {
  const atlas = buildModalExcitationAtlas({ radius: 1 });
  expect(atlas).toHaveLength(85);
  expect(shells(atlas).size).toBe(59);
  // Odd indices are missing because their waves have a node at the centre and a zero mean, so the
  // source can't drive them.
  expect(atlas.slice(0, 6).map(triple).join(' ')).toBe('0,0,2 0,2,2 2,2,2 0,0,4 0,2,4 2,2,4');
  // With a side of 6.25 m and sound at 1480 m/s, index 2 gives 1480 / 12.5 * 2 = 236.8 Hz.
  expect(atlas[0]).toMatchObject({ naturalFrequencyHz: 236.8, qualityFactor: 29.830021466999103 });
  expect(triple(atlas.at(-1)!)).toEqual([8, 12, 12]);
  expect(atlas.filter(({ layer }) => layer === 'source-coupled')).toHaveLength(39);
  // One family of this shell is beyond the cache, so none of them may be drawn.
  expect(shells(atlas)).not.toContain('rect:260');
  // Among even indices 0,0,16 makes up this shell alone. Shell 352 sounds higher and is kept, so
  // the frequency limit isn't what drops this one.
  expect(shells(atlas)).not.toContain('rect:256');

  // Amplitudes are shell norms divided by the largest norm, so exactly 1 marks the strongest
  // shell. Here 0,8,10 and 2,4,12 and 6,8,8 share the sum 164 and add up their force.
  const loudest = atlas.filter(({ sourceCouplingAmplitude }) => sourceCouplingAmplitude === 1);
  expect([...shells(loudest)]).toEqual(['rect:164']);
  for (const key of shells(atlas)) {
    const members = atlas.filter((family) => family.responseModeKey === key);
    // Each weight is a family's force over the root of the shell's summed squares, so the squared
    // weights must come to one.
    const weight = members.reduce((sum, { sourceProjectionWeight }) => sum + sourceProjectionWeight ** 2, 0);
    expect(weight).toBeCloseTo(1, 12);
    expect(new Set(members.map(({ naturalFrequencyHz }) => naturalFrequencyHz)).size).toBe(1);
  }
});

test('the atlas between pressure-release walls', () => {
  const atlas = buildModalExcitationAtlas({ radius: 1, boundaryMode: 'dirichlet' });
  expect(atlas).toHaveLength(55);
  expect(shells(atlas).size).toBe(29);
  // 1 + 1 + 25 and 9 + 9 + 9 both make 27: two different families at one frequency, which the sort
  // then orders by u.
  const shared = atlas.filter(({ responseModeKey }) => responseModeKey === 'rect:27');
  expect(shared.map(triple)).toEqual([
    [1, 1, 5],
    [3, 3, 3],
  ]);
  expect(atlas.slice(-2).map(triple)).toEqual([
    [5, 11, 11],
    [7, 7, 13],
  ]);
});

test('equal apparatus share an atlas, and the oldest of nine makes room', () => {
  const build = (modalLoadLinewidthHz: number) =>
    buildModalExcitationAtlas({
      radius: modalLoadLinewidthHz,
      cavityAcousticScale: { ...CAVITY_ACOUSTIC_DEFAULTS, modalLoadLinewidthHz },
    });
  const first = build(20);
  // The cache key keeps three decimals, so both linewidths read 20.000 and the second call gets
  // the very same array.
  expect(build(20.0004)).toBe(first);
  // Seven more fill the cache of eight, pushing out whatever earlier tests left there.
  for (let linewidth = 21; linewidth < 28; linewidth++) build(linewidth);
  // A hit doesn't renew an entry's place, so 20 remains the oldest and is the one that 28
  // displaces.
  expect(build(20)).toBe(first);
  build(28);
  expect(build(20)).not.toBe(first);
});

test('damping follows the declared apparatus, within bounds', () => {
  const quality = (naturalFrequencyHz: number, intrinsic = 164, linewidth = 7) =>
    computeLoadedModalQualityFactor({
      naturalFrequencyHz,
      modalIntrinsicQualityFactorAt100Hz: intrinsic,
      modalLoadLinewidthHz: linewidth,
    });
  // The intrinsic part is 164 and the load part 100 / 7 = 14.29, which combine to 13.14.
  expect(quality(100)).toBeCloseTo(13.14102564102564, 12);
  expect(quality(1)).toBe(0.5);
  expect(quality(1000, 1e9, 1e-6)).toBe(50000);
  // All three values are bad here, which shows that the frequency is checked first.
  expect(() => quality(0, 0, 0)).toThrow('natural frequency');
  expect(() => quality(1, 0, 0)).toThrow('intrinsic');
  expect(() => quality(1, 1, Number.NaN)).toThrow('linewidth');
});

test('a nested scale declares the damping, but not the size', () => {
  // Damping is read from the nested scale, whereas the size is looked up on the outer object,
  // which has none, so the default 6.25 stands instead of 3.
  const cavityAcousticScale = {
    acousticScale: { ...CAVITY_ACOUSTIC_DEFAULTS, sideLengthMeters: 3, modalLoadLinewidthHz: 9 },
  };
  expect(
    resolveModalExcitationApparatus({ radius: 0, cavityAcousticScale, boundaryMode: 'Dirichlet' }),
  ).toEqual({
    safeRadius: 0.1,
    sideLengthMeters: 6.25,
    soundSpeedMetersPerSecond: 1480,
    boundaryMode: 'neumann',
    modalIntrinsicQualityFactorAt100Hz: 164,
    modalLoadLinewidthHz: 9,
  });
});
