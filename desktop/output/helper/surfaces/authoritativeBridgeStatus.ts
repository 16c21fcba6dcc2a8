import type { FrameSize } from '../program/frameSize';

/** How the program of the long-lived stage is published, as the output status tells it. */
export interface AuthoritativeBridgeStatus {
  readonly publishActive: boolean;
  readonly publishErrors: readonly string[];
  readonly frameSize: FrameSize | null;
  readonly serverName: string | null;
  readonly serverDescriptionHandle: unknown;
  readonly publishFps: number | null;
}

export function createDefaultAuthoritativeBridgeStatus(): AuthoritativeBridgeStatus {
  return {
    publishActive: false,
    publishErrors: [],
    frameSize: null,
    serverName: null,
    serverDescriptionHandle: null,
    publishFps: null,
  };
}
