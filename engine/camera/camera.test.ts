/*
 * Checks the camera functions exported by '#engine' with literal numbers: storing and comparing
 * poses, orbit arithmetic, moves between poses, intents, commands and feedback. Most poses come
 * from the at helper or from the two preset poses below, so a case spells out only what differs
 * from a plain camera. The tables feed one assertion each and hold the boundary values. Where toBe
 * is used on an object, identity is part of what is checked, not just equal contents.
 */
import { expect, test, vi } from 'vitest';
import {
  AUTOMATIC_CAMERA_INTENT,
  areCameraPosesEqual,
  areCameraPosesNear,
  buildCameraFeedback,
  type CameraPose,
  cameraPoseToOrbit,
  createCameraIntentStore,
  DEFAULT_ACTIVE_CAMERA_POSE,
  DEFAULT_CAMERA_DISTANCE,
  DEFAULT_SIDE_CAMERA_POSE,
  interpolateCameraPose,
  matchCameraViewPreset,
  mergeCameraPose,
  normalizeCameraIntent,
  normalizeCameraPose,
  normalizeStoredCameraPose,
  orbitToCameraPose,
  resolveCameraCommand,
  resolveCameraIntentPose,
  resolveCameraPresetMenuState,
  resolvePresetCameraPose,
  setCameraOrbitAxis,
  snapCameraCoordinate,
} from '#engine';

/**
 * The rest is spread last, so an override replaces a whole part: a given target takes the place of
 * the origin and isn't merged with it.
 */
const at = (x: number, y: number, z: number, rest: Partial<CameraPose> = {}): CameraPose => ({
  position: { x, y, z },
  target: { x: 0, y: 0, z: 0 },
  up: { x: 0, y: 1, z: 0 },
  fov: 65,
  ...rest,
});
/**
 * Stands at (0, 0, 7.79…) with +y up, while the top-down pose stands at (0, 7.79…, 0) with -z up.
 */
const side = resolvePresetCameraPose('side');
const topDown = resolvePresetCameraPose('top-down');

// The distance is checked after rounding to four decimals, and 0.05 itself still passes. An up of
// 0.00004 rounds to zero length and is refused, while a position at 3e15 is pulled in along the
// line of view to 32 from its target. The field of view is clamped rather than refused.
test.each<[string, unknown, Partial<CameraPose> | null]>([
  ['too close to its target', at(0, 0, 0.04), null],
  ['just far enough', at(0, 0, 0.05), { position: { x: 0, y: 0, z: 0.05 } }],
  [
    'far beyond every limit',
    at(0, 3e15, 1, { target: { x: 0, y: 0, z: 1 } }),
    { position: { x: 0, y: 32, z: 1 } },
  ],
  ['without a way up', at(1, 1, 1, { up: { x: 0.00004, y: 0, z: 0 } }), null],
  ['wider than any lens', at(0, 0, 3, { fov: 150 }), { fov: 120 }],
  ['with a coordinate as text', at('1' as unknown as number, 0, 3), null],
  ['a hair below the origin', at(-0.00004, 0, 3), { position: { x: 0, y: 0, z: 3 } }],
])('a pose %s is stored as it should be', (_case, pose, stored) => {
  if (stored) expect(normalizeStoredCameraPose(pose)).toMatchObject(stored);
  else expect(normalizeStoredCameraPose(pose)).toBeNull();
});

// Equality compares the field of view and all nine coordinates with ===, so -0 equals 0. Nearness
// leaves out fov and up, and its tolerance of 0.05 is inclusive for each coordinate: 0.05 passes
// and 0.06 doesn't.
test('poses are equal in everything, and near in where they stand and look', () => {
  expect(areCameraPosesEqual(at(0, -0, 1), at(0, 0, 1))).toBe(true);
  expect(areCameraPosesEqual(at(0, 0, 1), at(0, 0, 1, { fov: 64 }))).toBe(false);
  expect([areCameraPosesEqual(null, null), areCameraPosesEqual(null, side)]).toEqual([true, false]);
  expect(areCameraPosesNear(at(0, 0, 3), at(0, 0.05, 3, { fov: 20 }))).toBe(true);
  expect(areCameraPosesNear(at(0, 0, 3), at(0, 0.06, 3))).toBe(false);
});

// Missing parts are borrowed from the preset under comparison, and an up of length 2 is scaled to
// 1 first. A pose inside its target has no direction, so +z stands in for it, which is the side
// view's own direction. Turning the top-down pose round gives an up product of -1.
test.each<[string, unknown, string | null]>([
  ['the top-down pose', topDown, 'top-down'],
  ['the top-down pose turned round', { ...topDown, up: { x: 0, y: 0, z: 1 } }, null],
  ['the diagonal pose', DEFAULT_ACTIVE_CAMERA_POSE, null],
  ['a side pose without a target', { position: { x: 0, y: 0, z: 20 }, up: { x: 0, y: 2, z: 0 } }, 'side'],
  ['a pose inside its target', at(0, 0, 0), 'side'],
  ['no pose', 'side', null],
])('%s matches %s', (_case, pose, preset) => {
  expect(matchCameraViewPreset(pose)).toBe(preset);
});

test('the view menu marks the view that is shown', () => {
  expect(resolveCameraPresetMenuState()).toEqual({ visible: false, activePreset: null });
  expect(resolveCameraPresetMenuState({ available: true })).toEqual({
    visible: true,
    activePreset: 'top-down',
  });
  // An applied pose that matches no preset leaves the menu unmarked. The fallback counts only
  // while no pose is applied.
  expect(
    resolveCameraPresetMenuState({ available: true, appliedCameraPose: DEFAULT_ACTIVE_CAMERA_POSE }),
  ).toEqual({ visible: true, activePreset: null });
});

test('a pose becomes an orbit and comes back', () => {
  const orbit = cameraPoseToOrbit(DEFAULT_ACTIVE_CAMERA_POSE);
  // With an offset of 4.5 on each axis, azimuth is atan2(4.5, 4.5) = 45, elevation is asin(1/√3) ≈
  // 35.26 and distance is 4.5·√3 ≈ 7.79.
  expect(orbit).toEqual({ azimuth: 45, elevation: 35.264389682754654, distance: 7.794228634059948 });
  expect(DEFAULT_CAMERA_DISTANCE).toBe(orbit.distance);
  // Sines and cosines don't bring back the exact bits, so the return trip is compared within a
  // tolerance.
  expect(
    areCameraPosesNear(
      orbitToCameraPose(DEFAULT_ACTIVE_CAMERA_POSE, orbit),
      DEFAULT_ACTIVE_CAMERA_POSE,
      1e-4,
    ),
  ).toBe(true);
  // Straight above, both horizontal offsets are 0 and atan2(0, 0) gives azimuth 0.
  expect(cameraPoseToOrbit(topDown)).toEqual({
    azimuth: 0,
    elevation: 90,
    distance: DEFAULT_CAMERA_DISTANCE,
  });
  // The offset is (0, 0, 4). At distance 6 the camera must land at z = -2 + 6 = 4, with x and y
  // kept.
  const offCentre = at(3, 1, 2, { target: { x: 3, y: 1, z: -2 } });
  expect(cameraPoseToOrbit(offCentre)).toEqual({ azimuth: 0, elevation: 0, distance: 4 });
  // A controller turns it about what it looks at, wherever that is.
  expect(setCameraOrbitAxis(offCentre, 'distance', 6)).toEqual({
    ...offCentre,
    position: { x: 3, y: 1, z: 4 },
  });
});

test('one axis moves within its range and leaves the others alone', () => {
  // The distance of 40 lies beyond the controllers' maximum of 32 and must survive, because only
  // the axis being set is clamped.
  expect(cameraPoseToOrbit(setCameraOrbitAxis(at(0, 0, 40), 'elevation', 120)!)).toMatchObject({
    distance: 40,
  });
  // Numeric text is accepted as well, and 120 is held at the elevation limit of 85.
  expect(cameraPoseToOrbit(setCameraOrbitAxis(at(0, 0, 40), 'elevation', '120')!).elevation).toBeCloseTo(
    85,
    9,
  );
  // This pose starts at azimuth 90, so the 0 shows that null is taken as a number and not refused.
  expect(cameraPoseToOrbit(setCameraOrbitAxis(at(3, 0, 0), 'azimuth', null)!).azimuth).toBe(0);
  // 'toString' is inherited by ordinary objects, so this row fails if the axis is looked up
  // without an own-property check.
  for (const [pose, axis, value] of [
    [null, 'azimuth', 1],
    [side, 'toString', 1],
    [side, 'azimuth', undefined],
    [side, 'azimuth', 'left'],
  ] as const) {
    expect(setCameraOrbitAxis(pose, axis, value)).toBeNull();
  }
});

test('a controller that leaves the view from above gets a level horizon', () => {
  // At elevation 30 the -z up of the top-down view gives way to +y. Changing the distance stays at
  // 90 degrees, beyond the 89 degree pole limit, so up is kept.
  expect(setCameraOrbitAxis(topDown, 'elevation', 30)?.up).toEqual({ x: 0, y: 1, z: 0 });
  expect(setCameraOrbitAxis(topDown, 'distance', 9)?.up).toEqual(topDown.up);
});

// From 170 to -170 the short way is +20, so half of it ends at 180. Exact half turns follow the
// sign of the plain difference: -90 to 90 goes up through -45, and 90 to -90 goes down through 45.
// A t outside 0 to 1 is clamped to an endpoint.
test.each([
  [170, -170, 0.5, 180],
  [-90, 90, 0.25, -45],
  [90, -90, 0.25, 45],
  [10, 20, 2, 20],
  [10, 20, -1, 10],
])('from azimuth %i to %i, %f of the way is %i', (from, to, t, expected) => {
  const pose = (azimuth: number) => orbitToCameraPose({}, { azimuth, elevation: 0, distance: 5 });
  const halfway = cameraPoseToOrbit(interpolateCameraPose(pose(from), pose(to), t)!);
  // 180 and -180 are the same direction and rounding may give either, so size and sign are checked
  // apart.
  expect(Math.abs(halfway.azimuth)).toBeCloseTo(Math.abs(expected), 9);
  expect(Math.sign(halfway.azimuth) === Math.sign(expected) || Math.abs(expected) === 180).toBe(true);
});

test('a move fills what either pose lacks', () => {
  const from = { position: { x: 0, y: 0, z: 4 } };
  const to = { position: { x: 0, y: 0, z: 8 }, fov: 35, up: { x: 2 } };
  // The missing fov starts at 65, and halfway to 35 is 50. The target's up {x: 2} is completed
  // from the starting up to (2, 1, 0), so halfway is (1, 1, 0).
  expect(interpolateCameraPose(from, to, 0.5)).toEqual(at(0, 0, 6, { fov: 50, up: { x: 1, y: 1, z: 0 } }));
  expect(interpolateCameraPose(null, to, 0.5)).toBeNull();
});

test('intents are read whole or not at all', () => {
  // The automatic intent is one shared object, and a pose sent along with it is dropped.
  expect(normalizeCameraIntent({ mode: 'automatic', pose: side })).toBe(AUTOMATIC_CAMERA_INTENT);
  expect(normalizeCameraIntent({ mode: 'explicit', pose: { ...side, fov: '65' } })).toBeNull();
  const intent = normalizeCameraIntent({ mode: 'explicit', pose: side });
  expect(intent).toEqual({ mode: 'explicit', pose: side });
  expect(Object.isFrozen((intent as { pose: CameraPose }).pose.position)).toBe(true);
});

test('the automatic camera rests at the side, and an explicit pose is never scaled', () => {
  const idle = { intent: AUTOMATIC_CAMERA_INTENT, active: false };
  // A scale of 1 hands back the same pose object, which toBe relies on.
  expect(resolveCameraIntentPose(idle)).toBe(DEFAULT_SIDE_CAMERA_POSE);
  expect(resolveCameraIntentPose(idle, { distanceScale: 2 }).position.z).toBe(2 * DEFAULT_CAMERA_DISTANCE);
  expect(resolveCameraIntentPose({ ...idle, active: true })).toBe(DEFAULT_ACTIVE_CAMERA_POSE);
  const pose = at(1, 2, 3);
  expect(
    resolveCameraIntentPose({ intent: { mode: 'explicit', pose }, active: false }, { distanceScale: 2 }),
  ).toBe(pose);
});

test('the intent store tells of changes, and of the same intent only when it is applied again', () => {
  const store = createCameraIntentStore();
  const listener = vi.fn();
  const unsubscribe = store.subscribe(listener);
  const first = store.getSnapshot();
  expect(store.setIntent(AUTOMATIC_CAMERA_INTENT)).toBe(false);
  // Being invalid outweighs reapply: nothing changes and the snapshot stays the same object.
  expect(store.setIntent({ mode: 'explicit' }, { reapply: true })).toBe(false);
  expect(store.getSnapshot()).toBe(first);
  expect(store.setIntent(AUTOMATIC_CAMERA_INTENT, { reapply: true })).toBe(true);
  expect(store.setIntent({ mode: 'explicit', pose: at(0, -0, 3) })).toBe(true);
  // Intents are compared as JSON text, in which -0 is written as 0, so this counts as the present
  // intent.
  expect(store.setIntent({ mode: 'explicit', pose: at(0, 0, 3) })).toBe(false);
  expect(store.getSnapshot().resetNonce).toBe(1);
  unsubscribe();
  store.setIntent(AUTOMATIC_CAMERA_INTENT);
  // The two calls are the reapplied automatic intent and the first explicit pose. The last change
  // comes after unsubscribing.
  expect(listener).toHaveBeenCalledTimes(2);
});

// The order of precedence is reset, orbit, pose, then view name. A null cameraPose lets the older
// names be read, but an empty object doesn't, so the valid pose beside it is ignored. An unknown
// view name gives null instead of falling back to the side.
test.each<[string, unknown, unknown]>([
  [
    'a reset beside an orbit',
    { cameraReset: true, cameraOrbit: { axis: 'azimuth', value: 1 } },
    { cameraReset: true },
  ],
  [
    'an orbit beyond its range',
    { cameraOrbit: { axis: 'distance', value: 50, transport: 'OSC' } },
    { cameraOrbit: { axis: 'distance', value: 32, transport: null } },
  ],
  ['a pose under an older name', { cameraPose: null, cameraState: side }, { cameraPose: side }],
  ['an invalid pose before a valid one', { cameraPose: {}, desiredCameraPose: side }, null],
  ['a view by name', { cameraViewPreset: 'top-down' }, { cameraPose: topDown }],
  ['an unknown view', { cameraViewPreset: 'below' }, null],
  ['nothing', undefined, null],
])('%s is resolved', (_case, command, resolved) => {
  expect(resolveCameraCommand(command)).toEqual(resolved);
});

test('feedback carries the endpoints of the controllers', () => {
  // Feedback reports the real distance, even above the 32 that a controller may set.
  expect(buildCameraFeedback(at(0, 0, 50))?.values).toEqual({
    cameraOrbitAzimuth: 0,
    cameraOrbitElevation: 0,
    cameraOrbitDistance: 50,
  });
  expect(buildCameraFeedback({ position: 1 })).toBeNull();
});

test('parts of a pose are taken from the fallback', () => {
  // The position lacks z, so the whole vector comes from the fallback and its x and y are dropped.
  const merged = mergeCameraPose({ position: { x: 1, y: 1 }, fov: 30 }, side);
  expect(merged).toEqual({ ...side, fov: 30 });
  expect(mergeCameraPose(null, side)).toBe(side);
  expect(mergeCameraPose({})).toEqual(topDown);
  expect(normalizeCameraPose({ ...side, fov: Number.NaN })).toBeNull();
  expect([-0.004, '3', 0.005].map(snapCameraCoordinate)).toEqual([0, 0, 0.005]);
});
