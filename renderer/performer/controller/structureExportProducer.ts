import type { StructureExportSampleReader } from '../../audio/useAudioFeatureRuntime';
import type { OutputAuthoritativeDriver } from '../commands/outputAuthoritativeDriver';

/** Makes the answer to a request for a sample of the sound's structure. */
export type StructureExportResponder = (
  reader: StructureExportSampleReader | null,
  request: unknown,
) => Promise<object>;

/** Offers this window's sound to the structure export, while there is somebody who can read it. */
export function createStructureExportProducer({
  driver,
  respond,
}: {
  readonly driver: Pick<
    OutputAuthoritativeDriver,
    'registerStructureExportProducer' | 'sendStructureExportSampleResponse' | 'onStructureExportSampleRequest'
  >;
  readonly respond: StructureExportResponder;
}) {
  let reader: StructureExportSampleReader | null = null;
  let runtimeGeneration = 0;
  return {
    register(next: StructureExportSampleReader | null) {
      reader = typeof next === 'function' ? next : null;
      runtimeGeneration += 1;
      driver.registerStructureExportProducer({ available: reader !== null, runtimeGeneration });
    },
    start: () =>
      driver.onStructureExportSampleRequest(async (request) => {
        driver.sendStructureExportSampleResponse(await respond(reader, request));
      }),
  };
}
