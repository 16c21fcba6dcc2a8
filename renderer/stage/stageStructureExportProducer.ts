import {
  collectStructureExportResponseTransfer,
  STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
} from '#shared';
import type { StructureExportSampleReader } from '../audio/useAudioFeatureRuntime';
import type { StructureExportResponder } from '../performer/controller/structureExportProducer';
import type { StageLine } from './stageLine';

/** Offers the stage's sound to the structure export, while a bootstrap is on the screen. */
export function createStructureExportProducer({
  line,
  respond,
  readSession,
}: {
  readonly line: StageLine;
  readonly respond: StructureExportResponder;
  readonly readSession: () => { sinkSessionId: string; bootstrapEpoch: number; isReady: boolean } | null;
}) {
  let reader: StructureExportSampleReader | null = null;
  let runtimeGeneration = 0;

  function announce() {
    const session = readSession();
    if (!session) return;
    const { isReady, ...identity } = session;
    line.post(STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE, {
      ...identity,
      runtimeGeneration,
      available: isReady && reader !== null,
    });
  }

  return {
    announce,
    register(next: StructureExportSampleReader | null) {
      reader = next;
      runtimeGeneration += 1;
      announce();
    },
    async answer(request: unknown) {
      const isSamePort = line.watchPort();
      const asked = readSession();
      const response = await respond(reader, request);
      const session = readSession();
      if (
        !session ||
        !isSamePort() ||
        session.sinkSessionId !== asked?.sinkSessionId ||
        session.bootstrapEpoch !== asked.bootstrapEpoch
      ) {
        return;
      }
      const { sinkSessionId } = session;
      line.post(
        STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
        { ...response, sinkSessionId },
        collectStructureExportResponseTransfer(response),
      );
    },
  };
}
