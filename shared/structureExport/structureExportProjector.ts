/*
 * Turns the current frame of a page into a topology payload and a state payload, each with its
 * digest. A moment first gets an identity, by which callers can skip one that they have sent
 * before; a frame without render authority gets none and isn't projected. Both payloads are
 * encoded before the first wait, then their digests are awaited together. A projector remembers
 * the latest topology between calls, to reuse its digest and to notice a change that came without
 * a new revision.
 */
import { hasFeatureFrameRenderAuthority, REVISION_KEYS, type RendererFeatureFrame } from '#engine';
import { normalizeStructureExportMaterial } from './structureExportMaterial';
import {
  encodeStructureExportPayload,
  STRUCTURE_EXPORT_FIELD_CONVENTION,
  sha256Hex,
} from './structureExportPayload';
import type { StructureExportEnvelope } from './structureExportSchema';

/** One moment of a producer page: what sounds, how it is coloured, and for whom it is read. */
export interface StructureExportProjectorSample {
  readonly featureFrame: RendererFeatureFrame;
  readonly materialControls: object;
  readonly producerSessionId?: unknown;
}

/**
 * The material belongs to the identity, so recolouring a frame that hasn't changed still counts as
 * a new moment.
 */
const IDENTITY_KEYS = [
  'producerSessionId',
  ...REVISION_KEYS,
  'frameId',
  'sourcePhase',
  'endSample',
  'materialKey',
] as const;

/** Tells whether a moment has been exported already. */
export type StructureExportSampleIdentity = Readonly<Record<(typeof IDENTITY_KEYS)[number], string | number>>;

/** A moment as it leaves its page; the topology is missing where the receiver has it. */
export interface StructureExportProjection {
  readonly sampleIdentity: StructureExportSampleIdentity;
  readonly topologyKey: string;
  readonly topology: StructureExportEnvelope | null;
  readonly state: StructureExportEnvelope;
}

/**
 * Longer ids are cut, so two that share their first 96 UTF-16 units count as the same session.
 */
const LONGEST_SESSION_ID = 96;

export function readStructureExportSampleIdentity(
  sample: StructureExportProjectorSample,
): StructureExportSampleIdentity | null {
  const { featureFrame, materialControls, producerSessionId } = sample;
  if (!hasFeatureFrameRenderAuthority(featureFrame)) return null;
  const { observation } = featureFrame;
  // The material is normalized before it becomes a key, so controls with the same effect compare
  // equal: a red part of 2 gives the same key as 1.
  const values: Readonly<Record<string, string | number>> = {
    ...Object.fromEntries(REVISION_KEYS.map((key) => [key, observation[key]])),
    producerSessionId: String(producerSessionId ?? '').slice(0, LONGEST_SESSION_ID),
    frameId: observation.frameId,
    sourcePhase: observation.sourcePhase,
    endSample: observation.endSample,
    materialKey: JSON.stringify(normalizeStructureExportMaterial(materialControls)),
  };
  // Rebuilding from the key list leaves exactly the fields that the comparison below goes through.
  return Object.freeze(
    Object.fromEntries(IDENTITY_KEYS.map((key) => [key, values[key]])),
  ) as StructureExportSampleIdentity;
}

type MaybeIdentity = Partial<StructureExportSampleIdentity> | null | undefined;

/**
 * Two missing identities are equal, one missing is not. Values are compared strictly, so a frameId
 * of 7 differs from '7'.
 */
export function areStructureExportSampleIdentitiesEqual(a: MaybeIdentity, b: MaybeIdentity): boolean {
  return a && b ? IDENTITY_KEYS.every((key) => a[key] === b[key]) : !a && !b;
}

/**
 * Walks back from the end and is equal only on reaching 0. For [1, 2, 3] and [1, 9, 3] it stops at
 * 2; different lengths start at -1, and two empty arrays at 0.
 */
function areBytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  let index = a.length === b.length ? a.length : -1;
  while (index > 0 && a[index - 1] === b[index - 1]) index--;
  return index === 0;
}

/** Turns a page's moments into payloads. The topology is encoded every time, so that no change of it goes unnoticed. */
export function createStructureExportProjector() {
  // Holds the latest topology only. The digest is kept as a promise, so overlapping calls share
  // one computation.
  let cache: {
    readonly epoch: string;
    readonly payload: Uint8Array<ArrayBuffer>;
    readonly digest: Promise<string>;
  } | null = null;

  return {
    async project(
      sample: StructureExportProjectorSample,
      { knownTopologyKey = null }: { readonly knownTopologyKey?: unknown } = {},
    ): Promise<StructureExportProjection | null> {
      const sampleIdentity = readStructureExportSampleIdentity(sample);
      if (!sampleIdentity) return null;
      const { topology, observation } = sample.featureFrame;
      const payload = encodeStructureExportPayload({
        kind: 'topology',
        topology,
        fieldConvention: STRUCTURE_EXPORT_FIELD_CONVENTION,
      });
      // The separator keeps revisions apart: 1 and 12 give '1:12', 11 and 2 give '11:2'.
      const epoch = REVISION_KEYS.map((key) => topology[key]).join(':');
      // Another epoch replaces the cache. Within the same epoch the bytes have to match, or the
      // cached digest would name a different topology.
      if (cache?.epoch !== epoch) cache = { epoch, payload, digest: sha256Hex(payload) };
      else if (!areBytesEqual(cache.payload, payload))
        throw new Error('Static export topology changed without a revision');
      // Kept in a constant because another call may replace the cache during the wait below.
      const known = cache;
      const state = encodeStructureExportPayload({
        kind: 'state',
        observation,
        material: normalizeStructureExportMaterial(sample.materialControls),
      });
      const [topologyKey, digest] = await Promise.all([known.digest, sha256Hex(state)]);
      // A topology leaves as a copy, since the cached bytes are needed for later comparisons. The
      // state was made for this call alone and is handed over as it is.
      return Object.freeze({
        sampleIdentity,
        topologyKey,
        topology:
          topologyKey === knownTopologyKey
            ? null
            : Object.freeze({ payload: known.payload.slice(), digest: topologyKey }),
        state: Object.freeze({ payload: state, digest }),
      });
    },
  };
}
