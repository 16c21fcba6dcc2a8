import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { type Camera, Vector3 } from 'three/webgpu';
import { LARGEST_CAMERA_DISTANCE } from '#engine';

const WORLD_UP = new Vector3(0, 1, 0);
/** The library's numbers for a drag that turns the view, by mouse and by one or two fingers. */
const TURNING_STATES: ReadonlySet<number> = new Set([0, 3, 6]);
/** Well within the picture, and still a view that can be stored. */
const SMALLEST_DISTANCE = 0.1;

/**
 * Orbit controls that keep the horizon level. The view from above has its "up" lying flat, and a drag that kept it
 * would do nothing sideways and then roll the picture over; so the world's own takes its place as a drag begins.
 */
export function createUprightOrbitControls(camera: Camera, canvas: HTMLElement | null): OrbitControls {
  const upBefore = camera.up.clone();
  // The controls turn about whatever is up as they are made.
  camera.up.copy(WORLD_UP);
  const controls = new OrbitControls(camera as never, canvas);
  camera.up.copy(upBefore);
  controls.minDistance = SMALLEST_DISTANCE;
  controls.maxDistance = LARGEST_CAMERA_DISTANCE;

  let moved = false;
  controls.addEventListener('start', () => {
    moved = false;
    upBefore.copy(camera.up);
    if (TURNING_STATES.has(controls.state)) camera.up.copy(WORLD_UP);
  });
  controls.addEventListener('change', () => {
    moved = true;
  });
  controls.addEventListener('end', () => {
    if (!moved) camera.up.copy(upBefore);
  });
  return controls;
}
