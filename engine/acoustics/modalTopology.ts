/*
 * Reads mode indices out of differently shaped sources, derives shell and family keys from them,
 * and counts how many distinct keys a set of modes yields. `readModalTopologyMode` is the single
 * way in for both rectangular keys, so they agree on rounding and on missing indices. The slot
 * summary unpacks its range into records and hands them to the general summary, which knows
 * nothing of geometry and takes its key readers from the caller. The two rectangular functions
 * supply those readers.
 */
import { clamp01 } from '../numbers/clamp';

type NumberSequence = ArrayLike<number>;

interface SlotHolder {
  readonly slot?: NumberSequence | null;
}

/**
 * Anything that names a mode: a record with its three indices, a slot array that begins with them, or a record
 * that carries such an array itself or in its payload.
 */
export type ModalTopologySource =
  | NumberSequence
  | (SlotHolder & {
      readonly mode?: NumberSequence | null;
      readonly payload?: SlotHolder | null;
      readonly lastRenderablePayload?: SlotHolder | null;
      readonly u?: number;
      readonly v?: number;
      readonly w?: number;
    });

export const COORDINATE_NAMES = Object.freeze(['u', 'v', 'w'] as const);

/**
 * Anything but a finite number counts as index 0 instead of failing, so a malformed source reads
 * as the constant mode.
 */
export function normalizeModalTopologyCoordinate(value: unknown): number {
  // Adding zero turns a negative zero into a plain one.
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(value) + 0 : 0;
}

/**
 * The first array found wins and the record's own u, v and w are then ignored, even where the
 * array is too short; its absent entries read as 0.
 */
export function readModalTopologyMode(
  source: ModalTopologySource | null | undefined,
): [number, number, number] {
  const record = (source ?? {}) as Exclude<ModalTopologySource, NumberSequence>;
  // `Array.isArray` is false for typed arrays, hence the second test. Any other array-like object
  // is treated as a record.
  const isSequence = Array.isArray(source) || ArrayBuffer.isView(source);
  const sequence =
    record.mode ??
    record.payload?.slot ??
    record.lastRenderablePayload?.slot ??
    record.slot ??
    (isSequence ? (source as NumberSequence) : null);
  const [u, v, w] = COORDINATE_NAMES.map((name, index) =>
    normalizeModalTopologyCoordinate(sequence ? sequence[index] : record[name]),
  );
  return [u!, v!, w!];
}

/** The eigenvalue u² + v² + w²: modes that share it share their natural frequency. */
export function getRectangularModeShellIndex(source: ModalTopologySource | null | undefined): number {
  const [u, v, w] = readModalTopologyMode(source);
  return u * u + v * v + w * w;
}

/**
 * Built from rounded indices, so 1.4, 2.6, 0 gives 1 + 9 + 0 and the key rect:10.
 */
export function getRectangularModeShellKey(source: ModalTopologySource | null | undefined): string {
  return `rect:${getRectangularModeShellIndex(source)}`;
}

/**
 * Modes that differ just by sign or by order of axes get one key: 3, -1, 2 becomes 1:2:3. The
 * comparator matters, since the default sort compares text and would put 12 before 2. A shell may
 * hold several families, as 0:3:3 and 1:1:4 show.
 */
export function getRectangularModeFamilyKey(source: ModalTopologySource | null | undefined): string {
  return readModalTopologyMode(source)
    .map(Math.abs)
    .sort((left, right) => left - right)
    .join(':');
}

/** How many modes there are, and into how few distinct shells and families they fall. */
interface ModalTopologySummary {
  readonly recordCount: number;
  readonly shellCount: number;
  readonly familyCount: number;
  /** The share of modes that repeat a shell. */
  readonly duplicateShellPressure: number;
}

type ModalTopologyKeyReader = (record: ModalTopologySource) => string;
type ModalTopologyRecordPredicate = (record: ModalTopologySource) => boolean;

interface ModalTopologyKeyReaders {
  readonly getShellKey: ModalTopologyKeyReader;
  readonly getFamilyKey: ModalTopologyKeyReader;
}

interface ModalTopologySummaryOptions extends ModalTopologyKeyReaders {
  /**
   * Records for which this returns false are left out of all counts; null or absent admits every
   * record.
   */
  readonly includeRecord?: ModalTopologyRecordPredicate | null;
}

function assertTopologyKeyReader(
  reader: ModalTopologyKeyReader | undefined,
  name: keyof ModalTopologyKeyReaders,
): ModalTopologyKeyReader {
  if (typeof reader !== 'function') throw new TypeError(`A modal topology summary requires ${name}`);
  return reader;
}

export function summarizeModalTopology(
  records: Iterable<ModalTopologySource | null | undefined> | null | undefined,
  options: ModalTopologySummaryOptions,
): ModalTopologySummary {
  // Both readers are checked before the loop, so a missing one throws even when there are no
  // records to read.
  const getShellKey = assertTopologyKeyReader(options?.getShellKey, 'getShellKey');
  const getFamilyKey = assertTopologyKeyReader(options?.getFamilyKey, 'getFamilyKey');
  const { includeRecord = null } = options;
  const shells = new Set<string>();
  const families = new Set<string>();
  let recordCount = 0;
  for (const record of records ?? []) {
    // Skipped entries must not reach `recordCount`, or gaps in the list would pass for repeated
    // shells in the pressure.
    if (record === null || record === undefined || (includeRecord && !includeRecord(record))) continue;
    recordCount += 1;
    shells.add(getShellKey(record));
    families.add(getFamilyKey(record));
  }
  return {
    recordCount,
    shellCount: shells.size,
    familyCount: families.size,
    duplicateShellPressure: recordCount > 0 ? clamp01((recordCount - shells.size) / recordCount) : 0,
  };
}

interface ModalSlotTopologyRangeOptions extends ModalTopologyKeyReaders {
  /**
   * Start and count are measured in slots, not in array elements.
   */
  readonly startIndex?: number | null;
  readonly count?: number | null;
  readonly skipZeroCoefficient?: boolean;
}

const SLOT_LENGTH = 4;

/** Summarises a range of a flat slot array: u, v, w and a coefficient for each slot. */
export function summarizeModalSlotTopologyRange(
  slots: NumberSequence | null | undefined,
  options: ModalSlotTopologyRangeOptions,
): ModalTopologySummary {
  // Missing options are tolerated here, but the absent key readers then make
  // `summarizeModalTopology` throw.
  const { startIndex, count, skipZeroCoefficient = true, getShellKey, getFamilyKey } = options ?? {};
  // Rounding down discards an incomplete slot at the end: 15 numbers hold three slots.
  const slotCount = Math.floor((slots?.length ?? 0) / SLOT_LENGTH);
  // A negative start becomes 0, and one past the end becomes the slot count, which yields an empty
  // range.
  const start = Math.min(slotCount, Math.max(0, Math.floor(startIndex ?? 0)));
  // A count that is absent or not finite means the rest of the array, whereas zero or a negative
  // one means nothing.
  const rangeCount =
    typeof count === 'number' && Number.isFinite(count) ? Math.max(0, Math.floor(count)) : slotCount - start;
  const records: ModalTopologySource[] = [];
  // The count itself may overshoot; this bound keeps the loop within whole slots.
  for (let slot = start; slot < Math.min(slotCount, start + rangeCount); slot++) {
    const read = (offset: number) => slots?.[SLOT_LENGTH * slot + offset] ?? 0;
    // Written as a negated comparison so that NaN is skipped too, along with negative
    // coefficients.
    if (skipZeroCoefficient && !(read(3) > 0)) continue;
    records.push({ u: read(0), v: read(1), w: read(2) });
  }
  return summarizeModalTopology(records, { getShellKey, getFamilyKey });
}

const RECTANGULAR_KEYS: ModalTopologyKeyReaders = {
  getShellKey: getRectangularModeShellKey,
  getFamilyKey: getRectangularModeFamilyKey,
};

export function summarizeRectangularModalTopology(
  records: Iterable<ModalTopologySource | null | undefined> | null | undefined,
  options: Partial<ModalTopologySummaryOptions> = {},
): ModalTopologySummary {
  // Options come last so that a caller can replace a key reader. One passed explicitly as
  // undefined also replaces it, and the summary then throws.
  return summarizeModalTopology(records, { ...RECTANGULAR_KEYS, ...options });
}

export function summarizeRectangularModalSlotTopologyRange(
  slots: NumberSequence | null | undefined,
  options: Partial<ModalSlotTopologyRangeOptions> = {},
): ModalTopologySummary {
  return summarizeModalSlotTopologyRange(slots, { ...RECTANGULAR_KEYS, ...options });
}
