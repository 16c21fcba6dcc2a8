import type { Camera } from 'three/webgpu';
import type { PostNodes } from '../post/postNodes';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';

/** Temporal anti-aliasing goes on refining a still picture for as many frames as its jitter has places. */
const TEMPORAL_SETTLING_FRAMES = 32;

interface PictureSources {
  readonly runtimeState: RaymarchRuntimeState;
  readonly camera: Camera;
  readonly postNodes: PostNodes | null;
  /** Something outside these sources asks for a new picture. */
  readonly changed: boolean;
}

/**
 * Tells whether a frame would show exactly what the one before did, however finely either is drawn. Everything that
 * moves the picture without a control is compared by value; whatever can't be compared counts as changed.
 */
export function createPictureSignature() {
  let known: number[] = [];
  let knownSound: RaymarchRuntimeState['lastBakedFeatureFrame'] = null;
  let stillFrames = 0;

  return {
    /** Takes the frame as drawn unless it answers true. */
    isUnchanged({ runtimeState, camera, postNodes, changed }: PictureSources): boolean {
      const { volumeMesh, idleOverlay, cymaticRoot, uniforms } = runtimeState;
      camera.updateMatrixWorld();
      const values = [
        ...camera.matrixWorld.elements,
        ...camera.projectionMatrix.elements,
        cymaticRoot.rotation.x,
        cymaticRoot.rotation.y,
        cymaticRoot.rotation.z,
        volumeMesh.material.id,
        volumeMesh.visible ? 1 : 0,
        // The logo breathes and flickers with time.
        idleOverlay.visible ? uniforms.uTime.value : 0,
        idleOverlay.visible ? idleOverlay.rotation.y : 0,
      ];
      // Several observations may arrive for one frame, and the last of them need not be the one that was baked.
      const { lastBakedFeatureFrame: sound, cymaticObserverBakeResult } = runtimeState;
      const hasBaked = cymaticObserverBakeResult?.baked === true || sound !== knownSound;
      const isStill =
        !changed && !hasBaked && known.length > 0 && values.every((value, index) => value === known[index]);
      known = values;
      knownSound = sound;
      stillFrames = isStill ? stillFrames + 1 : 0;
      return isStill && (!postNodes?.traaNode || stillFrames > TEMPORAL_SETTLING_FRAMES);
    },
    forget() {
      known = [];
    },
  };
}
