import { attribute, mix, uniform, varying, vec4 } from 'three/tsl';
import { type Camera, type Mesh, type Node, Vector3, Vector4 } from 'three/webgpu';
import { resolveScreenBounds } from './screenBounds';

/** How the camera of the current draw looks into a volume, as its material reads it. */
export type VolumeView = {
  /** The eye in the volume's local units. */
  readonly eyeLocal: Node<'vec3'>;
  /** From the eye through the pixel, of any length. */
  readonly towardPixelLocal: Node<'vec3'>;
  /** Where a corner of the quad lies on the screen. */
  readonly cornerPosition: Node<'vec4'>;
  /** Looks from another camera, or at a moved volume; called before each draw. */
  readonly update: (mesh: Mesh, camera: Camera) => void;
};

const localEye = new Vector3();

/**
 * Sees a volume through two triangles that cover just its place on the screen. The rays through the corners are
 * worked out here, in double precision, and every ray between them is a plain interpolation.
 */
export function createVolumeView(): VolumeView {
  const eyeLocal = uniform(new Vector3());
  const rayOrigin = uniform(new Vector3());
  const rayRight = uniform(new Vector3());
  const rayUp = uniform(new Vector3());
  const bounds = uniform(new Vector4());

  const corner = attribute<'vec3'>('position', 'vec3').xy;
  const place = mix(bounds.xy, bounds.zw, corner);

  return {
    eyeLocal,
    towardPixelLocal: varying(rayOrigin.add(rayRight.mul(place.x)).add(rayUp.mul(place.y))),
    cornerPosition: vec4(place, 0, 1),

    update(mesh, camera) {
      const { minX, minY, maxX, maxY } = resolveScreenBounds(mesh.geometry, mesh.matrixWorld, camera);
      bounds.value.set(minX, minY, maxX, maxY);
      const toLocal = mesh.matrixWorld.clone().invert();
      eyeLocal.value.copy(localEye.setFromMatrixPosition(camera.matrixWorld).applyMatrix4(toLocal));
      const ray = (x: number, y: number, target: Vector3) =>
        target
          .set(x, y, 0.5)
          .applyMatrix4(camera.projectionMatrixInverse)
          .applyMatrix4(camera.matrixWorld)
          .applyMatrix4(toLocal)
          .sub(eyeLocal.value);
      ray(0, 0, rayOrigin.value);
      ray(1, 0, rayRight.value).sub(rayOrigin.value);
      ray(0, 1, rayUp.value).sub(rayOrigin.value);
    },
  };
}
