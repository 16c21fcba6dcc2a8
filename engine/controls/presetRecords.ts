import { type CameraPose, normalizeStoredCameraPose } from '../camera/cameraPose';
import { isRecord } from '../contracts/fieldChecks';
import type { ControlValues } from './controlValues';
import { selectPresetControls } from './presetControls';
import { resolveStoredControlValues } from './storedControls';

/** A saved look, with the view it was saved from if the user wished. Lists of them are kept newest first. */
export interface PresetRecord {
  readonly name: string;
  /** Milliseconds since the epoch. */
  readonly createdAt?: number;
  readonly controls: Partial<ControlValues>;
  readonly camera?: CameraPose;
  /** The number by which controllers recall the preset, unique within the list. */
  readonly slot?: number;
}
export type PresetList = readonly PresetRecord[];

export const HIGHEST_PRESET_SLOT = 128;

export function normalizePresetSlot(slot: unknown): number | null {
  return Number.isInteger(slot) && (slot as number) >= 1 && (slot as number) <= HIGHEST_PRESET_SLOT
    ? (slot as number)
    : null;
}

function withSlot({ slot: _slot, ...preset }: PresetRecord, slot: number | null | undefined): PresetRecord {
  return slot ? { ...preset, slot } : preset;
}

export function normalizePresetRecord(entry: unknown): PresetRecord | null {
  if (!isRecord(entry) || typeof entry.name !== 'string' || !entry.name.trim()) return null;
  const camera = normalizeStoredCameraPose(entry.camera);
  const preset = {
    name: entry.name,
    ...(Number.isFinite(entry.createdAt) && { createdAt: entry.createdAt as number }),
    controls: selectPresetControls(resolveStoredControlValues(entry.controls)),
    ...(camera && { camera }),
  };
  return withSlot(preset, normalizePresetSlot(entry.slot));
}

export function findLowestFreePresetSlot(taken: ReadonlySet<number>): number | null {
  for (let slot = 1; slot <= HIGHEST_PRESET_SLOT; slot++) if (!taken.has(slot)) return slot;
  return null;
}

/** Gives every preset a slot of its own while there are any: newer ones keep theirs, older ones get the lower numbers. */
export function normalizePresetSlots(list: PresetList): PresetRecord[] {
  const taken = new Set<number>();
  const presets = list.map((preset) => {
    if (preset.slot === undefined) return preset;
    if (taken.has(preset.slot)) return withSlot(preset, null);
    taken.add(preset.slot);
    return preset;
  });
  for (let index = presets.length - 1; index >= 0; index--) {
    const preset = presets[index]!;
    if (preset.slot !== undefined) continue;
    const slot = findLowestFreePresetSlot(taken);
    if (slot === null) break;
    taken.add(slot);
    presets[index] = withSlot(preset, slot);
  }
  return presets;
}

export function normalizePresetList(stored: unknown): PresetRecord[] {
  if (!Array.isArray(stored)) return [];
  const byName = new Map<string, PresetRecord>();
  for (const preset of stored.map(normalizePresetRecord))
    if (preset && !byName.has(preset.name)) byName.set(preset.name, preset);
  return normalizePresetSlots([...byName.values()]);
}

// The operations below return the very same list when they change nothing.

/** Puts a look first in the list, in place of any preset of its name and with that one's slot. */
export function savePresetRecord(
  list: PresetList,
  name: string,
  controls: Readonly<Record<string, unknown>>,
  createdAt: number = Date.now(),
  cameraPose: unknown = null,
): PresetList {
  const trimmed = name.trim();
  if (!trimmed) return list;
  const camera = normalizeStoredCameraPose(cameraPose);
  const preset = {
    name: trimmed,
    createdAt,
    controls: selectPresetControls(controls),
    ...(camera && { camera }),
  };
  const replaced = list.find((other) => other.name === trimmed);
  return normalizePresetSlots([
    withSlot(preset, replaced?.slot),
    ...list.filter((other) => other.name !== trimmed),
  ]);
}

/** Moves a preset to a slot; whoever holds it takes the slot that becomes free. */
export function assignPresetSlot(list: PresetList, name: string, slot: unknown): PresetList {
  const wanted = normalizePresetSlot(slot);
  const moving = list.find((preset) => preset.name === name);
  if (wanted === null || !moving || moving.slot === wanted) return list;
  return list.map((preset) => {
    if (preset === moving) return withSlot(preset, wanted);
    return preset.slot === wanted ? withSlot(preset, moving.slot) : preset;
  });
}

/** The preset after or before the last recalled slot, round and round. */
export function stepPresetBySlot(
  list: PresetList,
  lastSlot: number | null | undefined,
  step: number,
): PresetRecord | null {
  const bySlot = list.filter(({ slot }) => slot !== undefined).sort((a, b) => a.slot! - b.slot!);
  const from = lastSlot ?? null;
  const next =
    step >= 0
      ? (bySlot.find(({ slot }) => from !== null && slot! > from) ?? bySlot[0])
      : (bySlot.findLast(({ slot }) => from !== null && slot! < from) ?? bySlot.at(-1));
  return next ?? null;
}

export function renamePresetRecord(list: PresetList, oldName: string, newName: unknown): PresetList {
  const name = typeof newName === 'string' ? newName.trim() : '';
  const renamed = list.find((preset) => preset.name === oldName);
  if (!name || !renamed || list.some((preset) => preset.name === name)) return list;
  return list.map((preset) => (preset === renamed ? { ...preset, name } : preset));
}

export function deletePresetRecords(list: PresetList, names: readonly string[]): PresetList {
  return list.filter(({ name }) => !names.includes(name));
}
