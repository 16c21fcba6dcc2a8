import { attribute, mix, uniform, varying, vec4 } from 'three/tsl';
import {
  type Camera,
  Matrix4,
  type Mesh,
  type Node,
  type PerspectiveCamera,
  type Renderer,
  Vector2,
  Vector3,
  Vector4,
} from 'three/webgpu';
import { FULL_SCREEN, resolveScreenBounds } from './screenBounds';

/** How the camera of the current draw looks into a volume, as its material reads it. */
export type VolumeView = {
  /** The eye in the volume's local units. */
  readonly eyeLocal: Node<'vec3'>;
  /** From the eye through the pixel, of any length. */
  readonly towardPixelLocal: Node<'vec3'>;
  /** What a quarter of a pixel to the right, or up, adds to that. */
  readonly quarterRight: Node<'vec3'>;
  readonly quarterUp: Node<'vec3'>;
  /**
   * Half a pixel's width at a distance of 1. It is 0 unless the picture is drawn smaller than the screen: thin lines
   * would then fall between the rays and break into beads.
   */
  readonly pixelSpread: Node<'float'>;
  /** From a local place to where the last frame of the same camera showed it, in clip coordinates. */
  readonly previousClipFromLocal: Node<'mat4'>;
  readonly clipFromLocal: Node<'mat4'>;
  /** Where a corner of the quad lies on the screen. */
  readonly cornerPosition: Node<'vec4'>;
  /** Looks from another camera, or at a moved volume; called before each draw. */
  readonly update: (renderer: Renderer, mesh: Mesh, camera: Camera, leftHalfOnly?: boolean) => void;
};

/** A few pixels beyond the middle of any screen. */
const PAST_THE_MIDDLE = 0.02;

const localEye = new Vector3();
const drawingSize = new Vector2();

/** The camera's projection without the shift of a view offset, which moves the picture by parts of a pixel. */
function readSteadyProjection(camera: Camera): Matrix4 {
  const steady = camera.projectionMatrix.clone();
  const { view } = camera as PerspectiveCamera;
  if (view?.enabled) {
    steady.elements[8]! -= (2 * view.offsetX) / view.fullWidth;
    steady.elements[9]! += (2 * view.offsetY) / view.fullHeight;
  }
  return steady;
}

/**
 * Sees a volume through two triangles that cover just its place on the screen. The rays through the corners are
 * worked out here, in double precision, and every ray between them is a plain interpolation.
 */
export function createVolumeView(): VolumeView {
  const eyeLocal = uniform(new Vector3());
  const rayOrigin = uniform(new Vector3());
  const rayRight = uniform(new Vector3());
  const rayUp = uniform(new Vector3());
  const quarterRight = uniform(new Vector3());
  const quarterUp = uniform(new Vector3());
  const bounds = uniform(new Vector4());

  const pixelSpread = uniform(0);
  const clipFromLocal = uniform(new Matrix4());
  const previousClipFromLocal = uniform(new Matrix4());
  const lastSeen = new WeakMap<Camera, Matrix4>();

  const corner = attribute<'vec3'>('position', 'vec3').xy;
  const place = mix(bounds.xy, bounds.zw, corner);

  return {
    eyeLocal,
    quarterRight,
    quarterUp,
    pixelSpread,
    clipFromLocal,
    previousClipFromLocal,
    towardPixelLocal: varying(rayOrigin.add(rayRight.mul(place.x)).add(rayUp.mul(place.y))),
    cornerPosition: vec4(place, 0, 1),

    update(renderer, mesh, camera, leftHalfOnly = false) {
      const isReduced = renderer.getPixelRatio() < 1;
      const { height } = renderer.getDrawingBufferSize(drawingSize);
      pixelSpread.value = isReduced ? 1 / (camera.projectionMatrix.elements[5]! * height) : 0;
      // Whoever asks what the volume lets through wants to know it of every pixel.
      const { minX, minY, maxX, maxY } = renderer.getMRT()?.has('transmittance')
        ? FULL_SCREEN
        : resolveScreenBounds(mesh.geometry, mesh.matrixWorld, camera);
      bounds.value.set(minX, minY, leftHalfOnly ? Math.min(maxX, PAST_THE_MIDDLE) : maxX, maxY);
      const toLocal = mesh.matrixWorld.clone().invert();
      eyeLocal.value.copy(localEye.setFromMatrixPosition(camera.matrixWorld).applyMatrix4(toLocal));
      const ray = (x: number, y: number, target: Vector3) =>
        target
          .set(x, y, 0.5)
          .applyMatrix4(camera.projectionMatrixInverse)
          .applyMatrix4(camera.matrixWorld)
          .applyMatrix4(toLocal)
          .sub(eyeLocal.value);
      const seen = readSteadyProjection(camera)
        .multiply(camera.matrixWorldInverse)
        .multiply(mesh.matrixWorld);
      clipFromLocal.value.copy(seen);
      previousClipFromLocal.value.copy(lastSeen.get(camera) ?? seen);
      lastSeen.set(camera, seen);
      ray(0, 0, rayOrigin.value);
      ray(1, 0, rayRight.value).sub(rayOrigin.value);
      ray(0, 1, rayUp.value).sub(rayOrigin.value);
      const target = renderer.getRenderTarget() ?? drawingSize;
      quarterRight.value.copy(rayRight.value).divideScalar(2 * target.width);
      quarterUp.value.copy(rayUp.value).divideScalar(2 * target.height);
    },
  };
}
