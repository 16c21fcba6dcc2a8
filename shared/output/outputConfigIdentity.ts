import { isPositiveProtocolInteger, isRecord } from '#engine';

/** Which configuration a helper was given: the helper's generation, and the configuration's number. */
export interface OutputConfigIdentity {
  readonly helperGeneration: number;
  /** A decimal text, since it counts to the end of 64 bits. */
  readonly configRevision: string;
}

/** The helper's word on a configuration: first that it was accepted, later how applying it went. */
export type OutputConfigReceipt = OutputConfigIdentity &
  (
    | { readonly state: 'accepted' }
    | { readonly state: 'applied'; readonly publication: unknown }
    | { readonly state: 'failed'; readonly error: { readonly code: string; readonly message: string } }
  );

export const MAX_CONFIG_REVISION = 2n ** 64n - 1n;
const REVISION = /^[1-9]\d{0,19}$/;

export function normalizeOutputConfigIdentity(value: unknown): OutputConfigIdentity {
  const { helperGeneration, configRevision } = isRecord(value) ? value : {};
  if (
    !isPositiveProtocolInteger(helperGeneration) ||
    typeof configRevision !== 'string' ||
    !REVISION.test(configRevision) ||
    BigInt(configRevision) > MAX_CONFIG_REVISION
  ) {
    throw new TypeError('Invalid helper configuration identity.');
  }
  return Object.freeze({ helperGeneration, configRevision });
}

/** A deep copy in which no record and no list can change any more. */
export function snapshotOutputConfig<Value>(value: Value): Value {
  if (Array.isArray(value)) return Object.freeze(value.map(snapshotOutputConfig)) as Value;
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).map(([key, field]) => [key, snapshotOutputConfig(field)]);
  return Object.freeze(Object.fromEntries(fields)) as Value;
}
