import { OUTPUT_STAGE_RENDERER_WEBGPU } from '#shared';

/** The program is rendered with WebGPU or not at all; a stage that does otherwise needs to be built anew. */
export function describeStageRendererRouteMismatch(
  reportedRenderer: string | null | undefined,
): string | null {
  if (!reportedRenderer || reportedRenderer === OUTPUT_STAGE_RENDERER_WEBGPU) return null;
  return (
    'Native output requires the WebGPU output stage renderer, but the output stage is rendering with ' +
    `"${reportedRenderer}". Toggle the output sink off and on to rebuild the output stage.`
  );
}
