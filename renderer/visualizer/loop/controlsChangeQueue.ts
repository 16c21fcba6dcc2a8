import type { SurfaceControls } from '../runtime/controlApplication';

interface ControlsChange {
  readonly type: 'controls.changed';
  readonly controls: SurfaceControls;
  readonly source: string | null;
}

/** Holds the newest controls until a frame can take them; changes in between need no frame of their own. */
export function createControlsChangeQueue() {
  let pending: ControlsChange | null = null;
  return {
    enqueue(controls: SurfaceControls, source: string | null = null) {
      pending = {
        type: 'controls.changed',
        controls: { ...controls },
        source: source ?? pending?.source ?? null,
      };
    },
    drain() {
      const drained = pending;
      pending = null;
      return drained;
    },
  };
}
