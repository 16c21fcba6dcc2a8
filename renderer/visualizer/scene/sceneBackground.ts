import { normalizeOutputMode, OUTPUT_MODES } from '#shared';

/** What shows behind the picture; black where the output is to have no background of its own. */
export function resolveSceneBackground({
  outputMode,
  outputBackgroundColor,
  backgroundColor,
}: {
  outputMode?: unknown;
  outputBackgroundColor?: string | undefined;
  backgroundColor?: string | undefined;
}): string {
  const isOpaque = normalizeOutputMode(outputMode) === OUTPUT_MODES.opaque;
  return (isOpaque && (outputBackgroundColor || backgroundColor)) || '#000000';
}
