import { isRecord } from '#engine';
import {
  areStructureExportSampleIdentitiesEqual,
  createStructureExportProjector,
  readStructureExportSampleIdentity,
  type StructureExportProjection,
  type StructureExportProjectorSample,
} from './structureExportProjector';

/** What a producer page answers to a request for a sample of its sound's structure. */
type StructureExportSampleResponse = {
  readonly producerSessionId: unknown;
  readonly requestId: unknown;
} & ({ readonly kind: 'no-frame' | 'unchanged' } | ({ readonly kind: 'sample' } & StructureExportProjection));

/** One for each producer page, which it serves for its whole life. A failure is for the caller to keep to itself. */
export function createStructureExportSampleResponder() {
  const projector = createStructureExportProjector();
  return {
    async respond(
      reader: (() => StructureExportProjectorSample | null) | null,
      request: unknown,
    ): Promise<StructureExportSampleResponse> {
      const {
        producerSessionId = null,
        requestId = null,
        lastSentSampleIdentity,
        knownTopologyKey,
      } = isRecord(request) ? request : {};
      const answer = { producerSessionId, requestId };
      const read = reader?.();
      const sample = read?.featureFrame ? { ...read, producerSessionId } : null;
      const identity = sample && readStructureExportSampleIdentity(sample);
      if (!sample || !identity) return { ...answer, kind: 'no-frame' };
      const lastSent = isRecord(lastSentSampleIdentity) ? lastSentSampleIdentity : null;
      if (areStructureExportSampleIdentitiesEqual(identity, lastSent as typeof identity | null))
        return { ...answer, kind: 'unchanged' };
      const projection = await projector.project(sample, { knownTopologyKey });
      return projection ? { ...answer, kind: 'sample', ...projection } : { ...answer, kind: 'no-frame' };
    },
  };
}

/** The buffers that go along with an answer, instead of being copied. */
export function collectStructureExportResponseTransfer(response: object): ArrayBuffer[] {
  const { kind, state } = response as Partial<StructureExportProjection> & { readonly kind?: unknown };
  const buffer = kind === 'sample' ? state?.payload?.buffer : undefined;
  return buffer?.byteLength ? [buffer] : [];
}
