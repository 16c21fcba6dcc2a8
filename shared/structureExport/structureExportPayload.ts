/*
 * Packs a topology or a state into one run of bytes: a prefix, a JSON header, then the raw arrays
 * back to back. The source is checked first, then described as arrays and metadata in a fixed
 * order, and only then laid out. The header gives the name, type and length of each array, from
 * which a receiver can work out where each one starts. Equal sources must give equal bytes,
 * because the projector compares topologies byte by byte and names them by their digest.
 */
import {
  type AudioFeatureObservationPacket,
  type AudioFeatureTopologyPacket,
  isAdmittedPacket,
  isAudioFeatureObservationPacket,
  isAudioFeatureTopologyPacket,
  isRecord,
  TRACER_ENERGY_WEIGHTS,
  table,
} from '#engine';
import {
  isStructureExportMaterial,
  normalizeStructureExportMaterial,
  type StructureExportMaterial,
} from './structureExportMaterial';
import { STRUCTURE_EXPORT_OSC_SCHEMA } from './structureExportSchema';

/** "TSN5", the one number of a payload that is written high byte first. */
export const STRUCTURE_EXPORT_PAYLOAD_MAGIC = 0x54534e35;
/**
 * Counts the JSON header in bytes of UTF-8, without the prefix before it.
 */
export const STRUCTURE_EXPORT_MAX_HEADER_BYTES = 16384;
/**
 * Four bytes for the magic number and four for the length of the header.
 */
const PREFIX_BYTES = 8;

/** How the exported moments become the field that the picture shows. */
interface StructureExportFieldConvention {
  readonly representation: 'full-shell-quadratic-gorkov-v1';
  readonly coordinateHalfExtent: 1;
  readonly pressureEnergyWeight: number;
  readonly velocityEnergyWeight: number;
}

/**
 * The weights are taken from the engine's own constants, so the exported convention follows them
 * if they change.
 */
export const STRUCTURE_EXPORT_FIELD_CONVENTION: StructureExportFieldConvention = table({
  representation: 'full-shell-quadratic-gorkov-v1',
  coordinateHalfExtent: 1,
  pressureEnergyWeight: TRACER_ENERGY_WEIGHTS.pressureEnergyWeight,
  velocityEnergyWeight: TRACER_ENERGY_WEIGHTS.velocityEnergyWeight,
});

type StructureExportPayloadSource =
  | {
      readonly kind: 'topology';
      readonly topology: AudioFeatureTopologyPacket;
      readonly fieldConvention: StructureExportFieldConvention;
    }
  | {
      readonly kind: 'state';
      readonly observation: AudioFeatureObservationPacket;
      readonly material: StructureExportMaterial;
    };

/** One array of a payload, named as receivers find it in the header. */
interface PayloadArray {
  readonly name: string;
  /**
   * Tells a receiver the size of an element: two bytes for u16, eight for f64.
   */
  readonly type: 'u16' | 'f64';
  readonly values: Uint16Array | Float64Array;
}

const isWeight = (value: unknown) => Number.isFinite(value) && (value as number) >= 0;

/**
 * Either weight may be zero, but not both: 0 and 0.5 pass, 0 and 0 don't.
 */
function isStructureExportFieldConvention(value: unknown): value is StructureExportFieldConvention {
  return (
    isRecord(value) &&
    value.representation === 'full-shell-quadratic-gorkov-v1' &&
    value.coordinateHalfExtent === 1 &&
    isWeight(value.pressureEnergyWeight) &&
    isWeight(value.velocityEnergyWeight) &&
    (value.pressureEnergyWeight as number) + (value.velocityEnergyWeight as number) > 0
  );
}

/** The whole test of a packet costs more than all the rest; one that this page has admitted passed it. */
function isStructureExportPayloadSource(source: StructureExportPayloadSource): boolean {
  // Admission spares only the test of the packet. The convention or the material beside it is
  // tested each time, and an unknown kind is refused.
  return source.kind === 'topology'
    ? (isAdmittedPacket(source.topology) || isAudioFeatureTopologyPacket(source.topology)) &&
        isStructureExportFieldConvention(source.fieldConvention)
    : source.kind === 'state' &&
        (isAdmittedPacket(source.observation) || isAudioFeatureObservationPacket(source.observation)) &&
        isStructureExportMaterial(source.material);
}

/** The named fields in this very order, since equal payloads must have equal bytes. */
function pick<Source, Key extends keyof Source>(source: Source, keys: readonly Key[]): Pick<Source, Key> {
  // Only listed keys are copied, so a field that is added to a packet stays out of the header
  // until it is named in a list.
  return Object.fromEntries(keys.map((key) => [key, source[key]])) as Pick<Source, Key>;
}

/**
 * Both kinds of payload carry these first in their metadata, so a state can be matched with its
 * topology.
 */
const REVISIONS = [
  'protocolVersion',
  'sourceGeneration',
  'workerGeneration',
  'timelineRevision',
  'processingRevision',
  'topologyRevision',
] as const;

const float = (name: string, values: Float64Array): PayloadArray => ({ name, type: 'f64', values });
const word = (name: string, values: Uint16Array): PayloadArray => ({ name, type: 'u16', values });

/** What a payload consists of: its arrays in their order, and what the header says besides. */
export function describeStructureExportPayload(source: StructureExportPayloadSource): {
  readonly arrays: readonly PayloadArray[];
  readonly metadata: object;
} {
  // Callers get an exception here before anything is encoded, so an invalid source never yields
  // part of a payload.
  if (!isStructureExportPayloadSource(source))
    throw new TypeError('Invalid full-model structure export payload');
  if (source.kind === 'topology') {
    const { topology, fieldConvention } = source;
    const { spectrum } = topology;
    return {
      arrays: [
        word('familyIndices', topology.familyIndices),
        word('familyShells', topology.familyShells),
        float('sourceOverlaps', topology.sourceOverlaps),
        float('naturalFrequenciesHz', topology.naturalFrequenciesHz),
        float('qualityFactors', topology.qualityFactors),
        float('transitions', spectrum.transitions),
      ],
      metadata: {
        topology: {
          ...pick(topology, REVISIONS),
          ...pick(topology, [
            'basisConvention',
            'boundaryMode',
            'sampleRate',
            'channelCount',
            'exposureSeconds',
            'familyCount',
            'shellCount',
          ]),
          spectrum: pick(spectrum, ['representation', 'frameSize', 'hopSize']),
        },
        fieldConvention: pick(fieldConvention, [
          'representation',
          'coordinateHalfExtent',
          'pressureEnergyWeight',
          'velocityEnergyWeight',
        ]),
      },
    };
  }
  // The material has passed its guard by now. Normalizing it again drops extra fields and puts the
  // rest in the fixed order, which keeps the bytes of equal states equal.
  const { observation, material } = source;
  const { spectrum } = observation;
  return {
    arrays: [
      float('pressure', observation.pressure),
      float('velocity', observation.velocity),
      float('pressureMoments', observation.pressureMoments),
      float('velocityMoments', observation.velocityMoments),
      float('inputSpectrum', spectrum.inputSpectrum),
      float('boundaryDelta', spectrum.boundaryDelta),
    ],
    metadata: {
      observation: {
        ...pick(observation, REVISIONS),
        ...pick(observation, [
          'frameId',
          'startSample',
          'endSample',
          'inputEndSample',
          'preparationDelayFrames',
          'sourcePhase',
          'normalizationEnergy',
        ]),
        spectrum: pick(spectrum, ['frameEndSample']),
      },
      material: normalizeStructureExportMaterial(material),
    },
  };
}

/** The payload whole, or an error: nothing is ever cut short to fit. Arrays keep the low byte first, as every machine that runs Tessel does. */
export function encodeStructureExportPayload(source: StructureExportPayloadSource): Uint8Array<ArrayBuffer> {
  const { arrays, metadata } = describeStructureExportPayload(source);
  // The header is encoded before the sizes are added up, since its length in bytes can differ from
  // its length as a string. Array lengths in it count elements: three f64 values have length 3 and
  // take 24 bytes.
  const header = new TextEncoder().encode(
    JSON.stringify({
      schemaVersion: STRUCTURE_EXPORT_OSC_SCHEMA.schemaVersion,
      kind: source.kind,
      metadata,
      arrays: arrays.map(({ name, type, values }) => ({ name, type, length: values.length })),
    }),
  );
  // With a header of 500 bytes, four u16 values and three f64 values, this is 8 + 500 + 8 + 24 =
  // 540.
  const total = arrays.reduce((bytes, { values }) => bytes + values.byteLength, PREFIX_BYTES + header.length);
  // Both bounds are inclusive and are tested before the payload is allocated. The larger one is
  // 4,194,304 bytes, prefix and header included.
  if (
    header.length > STRUCTURE_EXPORT_MAX_HEADER_BYTES ||
    total > STRUCTURE_EXPORT_OSC_SCHEMA.maxPayloadBytes
  )
    throw new RangeError(
      'Structure export payload exceeds the declared transport bound; no basis is truncated',
    );
  const payload = new Uint8Array(total);
  const view = new DataView(payload.buffer);
  // Without a third argument setUint32 writes the high byte first; the header length below passes
  // true for the low byte first.
  view.setUint32(0, STRUCTURE_EXPORT_PAYLOAD_MAGIC);
  view.setUint32(4, header.length, true);
  payload.set(header, PREFIX_BYTES);
  // Arrays follow without padding, so an f64 array may start at an offset that isn't a multiple of
  // 8. After a header of 501 bytes the first array starts at 509, and a receiver has to copy it
  // before viewing it as a Float64Array.
  let at = PREFIX_BYTES + header.length;
  for (const { values } of arrays) {
    // An array may be a view into a larger buffer. Without its offset and length, neighbouring
    // data would be copied too.
    payload.set(new Uint8Array(values.buffer, values.byteOffset, values.byteLength), at);
    at += values.byteLength;
  }
  return payload;
}

/**
 * Browsers offer crypto.subtle only in secure contexts; elsewhere the promise rejects with this
 * error.
 */
export async function sha256Hex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  if (!crypto.subtle) throw new Error('Web Crypto SHA-256 is unavailable');
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
  // Padding keeps two digits for each byte, so 10 becomes '0a' and the digest always has 64
  // digits.
  return [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}
