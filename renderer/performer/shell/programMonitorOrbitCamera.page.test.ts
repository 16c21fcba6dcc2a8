/*
 * Drives the orbit camera with made-up pointer events on a 400 by 200 element and checks which
 * poses it reports and where it ends up. Each test gets a new camera at x = 8, and sets the shared
 * streamed variable to play the part of a controller that has moved the picture. The mock is
 * cleared again after a drag where only later reports count.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CameraPose, DEFAULT_CAMERA_POSE } from '#engine';
import { createProgramMonitorOrbitCamera, type ProgramMonitorOrbitCamera } from './programMonitorOrbitCamera';

const fromTheSide: CameraPose = { ...DEFAULT_CAMERA_POSE, position: { x: 8, y: 0, z: 0 } };
const fromTheFront: CameraPose = { ...DEFAULT_CAMERA_POSE, position: { x: 0, y: 0, z: 8 } };
const onPoseChange = vi.fn();

let element: HTMLElement;
let orbit: ProgramMonitorOrbitCamera;
let streamed: CameraPose | null;

beforeEach(() => {
  onPoseChange.mockClear();
  streamed = null;
  element = document.body.appendChild(document.createElement('div'));
  Object.assign(element.style, { width: '400px', height: '200px' });
  // Only real pointers can be captured.
  Object.assign(element, { setPointerCapture() {}, releasePointerCapture() {} });
  orbit = createProgramMonitorOrbitCamera({
    element,
    initialPose: fromTheSide,
    onPoseChange,
    // Read through a closure, so a test can change streamed after the camera was made.
    readStreamedPose: () => streamed,
  });
});
afterEach(() => {
  orbit.dispose();
  element.remove();
});

const point = (target: EventTarget, type: string, clientX: number) =>
  target.dispatchEvent(new PointerEvent(type, { pointerId: 1, clientX, clientY: 50, bubbles: true }));
/**
 * The press lands on the element, but the move and the release go to the document.
 */
function drag() {
  point(element, 'pointerdown', 100);
  point(document, 'pointermove', 130);
  point(document, 'pointerup', 130);
}
const readPhases = () => onPoseChange.mock.calls.map(([{ phase }]) => phase);

test('a drag begins where the picture is, and says when it is over', () => {
  streamed = fromTheFront;
  drag();
  expect(readPhases()).toEqual(['change', 'end']);
  const { position } = onPoseChange.mock.calls[0]![0].cameraPose;
  // A drag begun from the initial pose would have started at x = 8 and z = 0 instead.
  expect(position.z).toBeGreaterThan(6);
  expect(Math.abs(position.x)).toBeLessThan(5);
});

test('a drag that still runs out gives way to a controller', async () => {
  drag();
  onPoseChange.mockClear();
  streamed = fromTheFront;
  // The damping frame left by the drag runs in this time, finds a streamed pose and takes it over
  // silently.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  expect(onPoseChange).not.toHaveBeenCalled();
  expect(orbit.getPose().position.z).toBeCloseTo(8);
});

test('a pose moves the camera once, or again when it is forced, and never comes back as news', () => {
  expect([orbit.applyPose(fromTheFront), orbit.applyPose(fromTheFront)]).toEqual([true, false]);
  drag();
  onPoseChange.mockClear();
  // Refused because it equals the last request, although the drag has since moved the camera.
  expect(orbit.applyPose(fromTheFront)).toBe(false);
  expect(orbit.applyPose(fromTheFront, true)).toBe(true);
  expect(orbit.getPose().position.z).toBeCloseTo(8);
  expect(onPoseChange).not.toHaveBeenCalled();
});

test('a locked camera stands still', () => {
  orbit.setLocked(true);
  drag();
  expect(onPoseChange).not.toHaveBeenCalled();
  expect(orbit.getPose().position.x).toBeCloseTo(8);
});
