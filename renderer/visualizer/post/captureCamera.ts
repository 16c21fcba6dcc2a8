import { type Camera, OrthographicCamera, PerspectiveCamera } from 'three/webgpu';

/** Lets a camera see what another does, in a picture of another shape: as much of it from top to bottom. */
export function syncCaptureCamera(target: Camera, source: Camera, aspect: number): void {
  if (target instanceof PerspectiveCamera && source instanceof PerspectiveCamera) {
    const { fov, near, far, zoom, focus, filmGauge, filmOffset } = source;
    Object.assign(target, { fov, near, far, zoom, focus, filmGauge, filmOffset, aspect });
    target.updateProjectionMatrix();
  } else if (target instanceof OrthographicCamera && source instanceof OrthographicCamera) {
    const { left, right, top, bottom, near, far, zoom } = source;
    const centre = (left + right) / 2;
    const halfWidth = ((top - bottom) / 2) * aspect;
    Object.assign(target, {
      left: centre - halfWidth,
      right: centre + halfWidth,
      top,
      bottom,
      near,
      far,
      zoom,
    });
    target.updateProjectionMatrix();
  }
  target.layers.mask = source.layers.mask;
  target.position.copy(source.position);
  target.quaternion.copy(source.quaternion);
  target.scale.copy(source.scale);
  target.up.copy(source.up);
  target.matrixAutoUpdate = true;
  target.updateMatrix();
  target.updateMatrixWorld(true);
}

/** A camera of any other kind keeps the projection that it has. */
export function createCaptureCamera(source: Camera | null, aspect: number): Camera {
  if (!source) return new PerspectiveCamera(65, aspect, 0.1, 100);
  const target = source.clone();
  syncCaptureCamera(target, source, aspect);
  return target;
}
