import type { GraphicsDevice } from '#shell';

/** How many times longer everything may take while the processor also draws the pictures, or may have to. */
export const choosePatience = (device: GraphicsDevice | null | undefined): number =>
  device?.isSoftware === false ? 1 : 4;
