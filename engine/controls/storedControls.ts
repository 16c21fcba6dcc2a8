import { isRecord } from '../contracts/fieldChecks';
import { clamp } from '../numbers/clamp';
import {
  normalizePerformanceTargetFps,
  normalizePersistedPerformanceProfile,
} from '../render/performanceProfile';
import { normalizeLiveInputAcousticIntent, normalizeLiveInputAnalysisClass } from '../sources/liveInputKinds';
import { CONTROL_DEFINITIONS } from './controlTable';
import {
  CONTROL_STATUSES,
  type ControlBinding,
  type ControlDefinition,
  type ControlValue,
} from './controlVocabulary';
import { parseHexColor } from './hexColor';
import {
  isLegacyBloomDefaultValue,
  isLegacyControlsVersion,
  migrateLegacyControls,
  migrateVersionedLegacyControls,
} from './legacyControls';
import { normalizeVisualizationMethod } from './visualizationMethod';

type Definitions = readonly ControlDefinition[];

export const PERSISTED_CONTROLS_VERSION = 6;

/**
 * What a page keeps of its controls: only the live ones that somebody set, so that a better default
 * reaches everyone else with the next version.
 */
export interface PersistedControls {
  version: typeof PERSISTED_CONTROLS_VERSION;
  controls: Record<string, ControlValue>;
}

/** The first live control of that key. Diagnostics are never stored, so they are not found here. */
export function findLiveControlDefinition(definitions: Definitions, key: string): ControlDefinition | null {
  return (
    definitions.find((definition) => definition.key === key && definition.status === CONTROL_STATUSES.live) ??
    null
  );
}

export function matchesControlValueType(
  { defaultValue }: Pick<ControlDefinition, 'defaultValue'>,
  value: unknown,
): value is ControlValue {
  return typeof value === typeof defaultValue && (typeof value !== 'number' || Number.isFinite(value));
}

const OWN_NORMALIZERS: Readonly<Record<string, (value: unknown) => ControlValue>> = {
  liveInputAnalysisClass: normalizeLiveInputAnalysisClass,
  liveInputAcousticIntent: normalizeLiveInputAcousticIntent,
  renderQualityPreset: normalizePersistedPerformanceProfile,
  customTargetFps: normalizePerformanceTargetFps,
  visualizationMethod: normalizeVisualizationMethod,
};

/** Another version may have stored a word that this one has no meaning for, and nothing behind the store expects one. */
function isKnownWord({ options, view }: ControlBinding, word: string): boolean {
  return options ? Object.values(options).includes(word) : view !== 'color' || parseHexColor(word) !== null;
}

/** Brings a value into its control's range; undefined when no live control has that key, or knows that word. */
export function normalizeStoredControlValue(
  key: string,
  value: unknown,
  definitions: Definitions = CONTROL_DEFINITIONS,
): unknown {
  const definition = findLiveControlDefinition(definitions, key);
  if (!definition) return undefined;
  const { binding = {} } = definition;
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = binding;
  const held = typeof value === 'number' && Number.isFinite(value) ? clamp(value, min, max) : value;
  if (Object.hasOwn(OWN_NORMALIZERS, key)) return OWN_NORMALIZERS[key]!(held);
  return typeof held === 'string' && !isKnownWord(binding, held) ? undefined : held;
}

export function readStoredControlValue(
  record: Readonly<Record<string, unknown>>,
  definition: ControlDefinition,
  definitions: Definitions = CONTROL_DEFINITIONS,
): { readonly ok: true; readonly value: ControlValue } | { readonly ok: false; readonly value?: undefined } {
  const stored = record[definition.key];
  if (!matchesControlValueType(definition, stored)) return { ok: false };
  const value = normalizeStoredControlValue(definition.key, stored, definitions);
  return matchesControlValueType(definition, value) ? { ok: true, value } : { ok: false };
}

export function isDefaultControlValue(
  key: string,
  value: unknown,
  definitions: Definitions = CONTROL_DEFINITIONS,
): boolean {
  const definition = findLiveControlDefinition(definitions, key);
  if (!definition || !matchesControlValueType(definition, value)) return false;
  return Object.is(
    normalizeStoredControlValue(key, value, definitions),
    normalizeStoredControlValue(key, definition.defaultValue, definitions),
  );
}

export function serializePersistedControls(
  values: Readonly<Record<string, unknown>>,
  definitions: Definitions = CONTROL_DEFINITIONS,
  { explicitKeys = new Set() }: { explicitKeys?: ReadonlySet<string> } = {},
): PersistedControls {
  const controls: PersistedControls['controls'] = {};
  for (const definition of definitions) {
    const { key, status } = definition;
    if (status !== CONTROL_STATUSES.live || !explicitKeys.has(key)) continue;
    const value = normalizeStoredControlValue(key, values[key], definitions);
    if (matchesControlValueType(definition, value)) controls[key] = value;
  }
  return { version: PERSISTED_CONTROLS_VERSION, controls };
}

/** The controls that a stored record sets, in whatever form it was written, and their keys. */
interface StoredControls {
  readonly controls: Record<string, ControlValue>;
  readonly explicitKeys: Set<string>;
}

export function readPersistedControls(
  record: unknown,
  definitions: Definitions = CONTROL_DEFINITIONS,
): StoredControls {
  const read: StoredControls = { controls: {}, explicitKeys: new Set() };
  if (!isRecord(record)) return read;
  const versioned = record.version === PERSISTED_CONTROLS_VERSION || isLegacyControlsVersion(record.version);
  let stored: unknown;
  if (!versioned) stored = migrateLegacyControls(record);
  else if (isLegacyControlsVersion(record.version)) stored = migrateVersionedLegacyControls(record.controls);
  else stored = record.controls;
  if (!isRecord(stored)) return read;

  for (const definition of definitions) {
    const { key } = definition;
    if (!Object.hasOwn(stored, key)) continue;
    const { ok, value } = readStoredControlValue(stored, definition, definitions);
    if (!ok) continue;
    // Unversioned records hold every control, so what nobody chose has to be told from its value.
    if (
      !versioned &&
      (isDefaultControlValue(key, value, definitions) || isLegacyBloomDefaultValue(key, stored[key]))
    ) {
      continue;
    }
    read.controls[key] = value;
    read.explicitKeys.add(key);
  }
  return read;
}

/** Every control: the stored values where they are sound, the defaults elsewhere. */
export function resolveStoredControlValues(
  record: unknown,
  definitions: Definitions = CONTROL_DEFINITIONS,
): Record<string, ControlValue> {
  const values = Object.fromEntries(definitions.map(({ key, defaultValue }) => [key, defaultValue]));
  const stored = migrateLegacyControls(record);
  if (!isRecord(stored)) return values;
  for (const definition of definitions) {
    if (!Object.hasOwn(stored, definition.key)) continue;
    const { ok, value } = readStoredControlValue(stored, definition, definitions);
    if (ok) values[definition.key] = value;
  }
  return values;
}
