/** Which observation of the sound a finished frame shows. */
export interface RenderedObservation {
  readonly sourceGeneration: number;
  readonly workerGeneration: number;
  readonly timelineRevision: number;
  readonly processingRevision: number;
  readonly topologyRevision: number;
  readonly sampleRate: number;
  readonly frameId: number;
  readonly endSample: number;
  readonly preparationDelayFrames: number;
}

/**
 * The renderer's word that a frame is finished: what it shows, which settings it had consumed, and when it
 * began, was handed to the GPU, and was done. Times are monotonic page milliseconds and never run backwards.
 */
export interface FrameReceipt {
  /** The newest live control change that the frame had consumed; absent on surfaces without live controls. */
  liveControlVersion?: number;
  /** `failure`: why the volume can't be drawn, which stays so until its basis, shape or output changes. */
  preparation: { ready: boolean; controlsVersion: number; failure: string | null };
  frameSequence: number | null;
  qualityPreset: string | null;
  renderedObservation: RenderedObservation | null;
  renderedCameraPosition: { x: number; y: number; z: number } | null;
  timing: { startedAtMs: number; submittedAtMs: number; completedAtMs: number };
}

/** A finished frame on its way to an output compositor, which owns the bitmap and must close it. */
export interface OutputCompositorFrame {
  readonly bitmap: ImageBitmap;
  readonly width: number;
  readonly height: number;
}
