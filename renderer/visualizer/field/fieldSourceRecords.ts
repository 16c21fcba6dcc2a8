import type { AudioFeatureBasis, AudioFeatureTopologyPacket } from '#engine';

/** Whether the field now follows an observation, and why not. */
export type FieldUploadResult =
  | { readonly accepted: true; readonly epochChanged: boolean; readonly revision: number }
  | { readonly accepted: false; readonly reason: 'stale-topology' | 'non-increasing-observation' };

/** What the field source is working with, for diagnostics. */
export interface FieldSourceSnapshot {
  /** Counts the field chains built; a new number means new GPU resources. */
  readonly revision: number;
  /** The last accepted observation, 0 before the first. */
  readonly frameId: number;
  readonly topology: AudioFeatureTopologyPacket | null;
  readonly basis: AudioFeatureBasis | null;
  readonly basisCompileCount: number;
  readonly observationUploadCount: number;
  readonly textureBytes: number;
  readonly disposed: boolean;
}
