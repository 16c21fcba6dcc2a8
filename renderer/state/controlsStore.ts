import {
  assignPresetSlot,
  type CameraPose,
  CONTROL_DEFINITIONS,
  CONTROL_STATUSES,
  type ControlKey,
  type ControlValue,
  type ControlValues,
  deletePresetRecords,
  getDefaultControlValues,
  isDefaultControlValue,
  listPresetControlKeys,
  mergePresetControls,
  type PresetList,
  type PresetRecord,
  renamePresetRecord,
  savePresetRecord,
  stepPresetBySlot,
} from '#engine';
import { followLoss, getPageStorage, type PageStorage, writeStoredJson } from '../page/pageStorage';
import type { PersistMode } from './controlsEvents';
import { createDebouncedPersister } from './debouncedPersister';
import {
  loadPersistedControls,
  PRESETS_STORAGE_KEY,
  RECALL_CAMERA_STORAGE_KEY,
  readRecallCameraPreference,
  readStoredPresets,
  savePersistedControls,
  writeStoredPresets,
} from './storedSettings';

const CONTROLS_PERSIST_DEBOUNCE_MS = 500;

/** The controls that a preset carries: the look. */
export const PRESET_CONTROL_KEYS: ReadonlySet<string> = new Set(listPresetControlKeys());

const LIVE_CONTROL_KEYS: ReadonlySet<string> = new Set(
  CONTROL_DEFINITIONS.filter(({ status }) => status === CONTROL_STATUSES.live).map(({ key }) => key),
);

/** What the page shows of its controls and presets; the same record until something changes. */
export interface ControlsStoreSnapshot {
  readonly controlsState: Readonly<ControlValues>;
  /** Newest first. */
  readonly presets: PresetList;
  /** Typed into the save form, not yet saved. */
  readonly presetName: string;
  /** The preset last saved or recalled, until the look changes; empty for none. */
  readonly selectedPresetName: string;
  readonly presetsWriteFailed: boolean;
  /** Whether recalling a preset moves the camera too. */
  readonly recallCamera: boolean;
}

interface PresetRecallEvent {
  readonly name: string;
  readonly slot: number | null;
  /** Where the camera is to go; null when it stays. */
  readonly camera: CameraPose | null;
}

/** Names a preset by its name, by its slot, or by the way to go from the last one. */
export interface PresetRecallRequest {
  readonly name?: string;
  readonly slot?: number;
  readonly step?: 1 | -1;
}

/**
 * The page's single owner of every control's value and of the saved presets. Whoever changes a control goes
 * through it; it remembers them, and tells the rest of the page.
 */
export interface ControlsStore {
  /** For readers that follow every frame: the controls themselves, changed in place. */
  readonly controlsRef: { readonly current: ControlValues };
  getSnapshot(): ControlsStoreSnapshot;
  subscribe(listener: () => void): () => void;
  /** Throws for a key that no control has. */
  updateControl(
    key: ControlKey,
    value: ControlValue,
    options?: { persistMode?: PersistMode; clearPresetSelection?: boolean },
  ): ControlsStoreSnapshot;
  resetControls(): ControlsStoreSnapshot;
  setPresetName(name: string): ControlsStoreSnapshot;
  savePreset(options?: { cameraPose?: CameraPose | null }): ControlsStoreSnapshot;
  setRecallCamera(value: boolean): ControlsStoreSnapshot;
  subscribePresetRecall(listener: (event: PresetRecallEvent) => void): () => void;
  /** Whether there was such a preset. */
  recallPreset(request: PresetRecallRequest): boolean;
  /** Whether a changed list has been written. */
  setPresetSlot(name: string, slot: number): boolean;
  renamePreset(oldName: string, newName: string): boolean;
  deletePresets(names: readonly string[]): ControlsStoreSnapshot;
  dispose(): void;
}

function subscribeTo<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  if (typeof listener !== 'function') return () => {};
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function resolvePresetRecallTarget(
  presets: PresetList,
  { name, slot, step }: PresetRecallRequest,
  lastSlot: number | null,
): PresetRecord | null {
  if (typeof name === 'string') return presets.find((preset) => preset.name === name) ?? null;
  if (Number.isInteger(slot)) return presets.find((preset) => preset.slot === slot) ?? null;
  return step === 1 || step === -1 ? stepPresetBySlot(presets, lastSlot, step) : null;
}

export function createControlsStore({
  storage = getPageStorage(),
}: {
  storage?: PageStorage | null;
} = {}): ControlsStore {
  const stored = loadPersistedControls(storage);
  const controls = stored.controls;
  /** The values to write: without those that were only meant for the moment. */
  const kept: ControlValues = { ...controls };
  /** What is written: controls that somebody set, and only live ones. */
  const explicitKeys = stored.explicitKeys;
  let presets: PresetList = readStoredPresets(storage);
  let presetName = '';
  let selectedPresetName = '';
  let presetsWriteFailed = false;
  let recallCamera = readRecallCameraPreference(storage);
  let lastRecalledSlot: number | null = null;

  const listeners = new Set<() => void>();
  const recallListeners = new Set<(event: PresetRecallEvent) => void>();
  const persister = createDebouncedPersister({
    persist: (state: { controls: ControlValues; explicitKeys: Set<string> }) => {
      savePersistedControls(storage, state.controls, state.explicitKeys);
    },
    delay: CONTROLS_PERSIST_DEBOUNCE_MS,
  });
  let snapshot = buildControlsStoreSnapshot();

  function buildControlsStoreSnapshot(): ControlsStoreSnapshot {
    return Object.freeze({
      controlsState: { ...controls },
      presets,
      presetName,
      selectedPresetName,
      presetsWriteFailed,
      recallCamera,
    });
  }

  function publish(): ControlsStoreSnapshot {
    snapshot = buildControlsStoreSnapshot();
    for (const listener of [...listeners]) listener();
    return snapshot;
  }

  function persist(mode: PersistMode): void {
    if (mode === 'none') return;
    const state = { controls: { ...kept }, explicitKeys: new Set(explicitKeys) };
    if (mode === 'immediate') persister.flush(state);
    else persister.schedule(state);
  }

  /** Whether the control became explicit or ceased to be. */
  function updateExplicitness(key: ControlKey, value: ControlValue): boolean {
    if (!LIVE_CONTROL_KEYS.has(key)) return false;
    const before = explicitKeys.size;
    if (isDefaultControlValue(key, value)) explicitKeys.delete(key);
    else explicitKeys.add(key);
    return explicitKeys.size !== before;
  }

  /** The list as it stands now: another page of the application may have changed it. */
  function readPresets(): PresetList {
    return storage ? readStoredPresets(storage) : presets;
  }

  function writePresets(list: PresetList): boolean {
    presetsWriteFailed = !writeStoredPresets(storage, list);
    if (presetsWriteFailed) return false;
    presets = list;
    followLoss((isLost) => {
      if (presets !== list) return;
      presetsWriteFailed = isLost;
      publish();
    });
    return true;
  }

  function followOtherPages({ key }: StorageEvent): void {
    if (key === RECALL_CAMERA_STORAGE_KEY) {
      recallCamera = readRecallCameraPreference(storage);
    } else if (key === PRESETS_STORAGE_KEY || key === null) {
      presets = readStoredPresets(storage);
      if (!presets.some(({ name }) => name === selectedPresetName)) selectedPresetName = '';
    } else return;
    publish();
  }

  const page = storage && typeof window !== 'undefined' ? window : null;
  page?.addEventListener('storage', followOtherPages);
  // A window may close before the last change has come to rest.
  page?.addEventListener('pagehide', persister.flushPending);

  return {
    controlsRef: { current: controls },
    getSnapshot: () => snapshot,
    subscribe: (listener) => subscribeTo(listeners, listener),

    updateControl(key, value, { persistMode = 'debounced', clearPresetSelection } = {}) {
      if (!Object.hasOwn(controls, key)) throw new Error(`[Tessel controls] Unknown control key: ${key}`);
      const isKept = persistMode !== 'none';
      const keptChanged = isKept && (updateExplicitness(key, value) || !Object.is(kept[key], value));
      if (isKept) Object.assign(kept, { [key]: value });
      const valueChanged = !Object.is(controls[key], value);
      if (!valueChanged && !keptChanged) return snapshot;
      Object.assign(controls, { [key]: value });
      if (clearPresetSelection ?? (valueChanged && PRESET_CONTROL_KEYS.has(key))) selectedPresetName = '';
      persist(persistMode);
      return publish();
    },

    resetControls() {
      Object.assign(controls, getDefaultControlValues());
      Object.assign(kept, controls);
      explicitKeys.clear();
      selectedPresetName = '';
      persist('immediate');
      return publish();
    },

    setPresetName(name) {
      const next = typeof name === 'string' ? name : '';
      if (next === presetName) return snapshot;
      presetName = next;
      return publish();
    },

    savePreset({ cameraPose = null } = {}) {
      const list = readPresets();
      const saved = savePresetRecord(list, presetName, controls, Date.now(), cameraPose);
      if (saved === list) return snapshot;
      if (writePresets(saved)) {
        selectedPresetName = presetName.trim();
        presetName = '';
      }
      return publish();
    },

    setRecallCamera(value) {
      const next = value === true;
      if (next === recallCamera) return snapshot;
      recallCamera = next;
      writeStoredJson(storage, RECALL_CAMERA_STORAGE_KEY, recallCamera);
      return publish();
    },

    subscribePresetRecall: (listener) => subscribeTo(recallListeners, listener),

    recallPreset(request) {
      const preset = resolvePresetRecallTarget(presets, request, lastRecalledSlot);
      if (!preset) return false;
      Object.assign(controls, mergePresetControls(controls, preset.controls));
      Object.assign(kept, mergePresetControls(kept, preset.controls));
      for (const key of PRESET_CONTROL_KEYS) explicitKeys.add(key);
      selectedPresetName = preset.name;
      lastRecalledSlot = preset.slot ?? lastRecalledSlot;
      persist('immediate');
      publish();
      const event: PresetRecallEvent = {
        name: preset.name,
        slot: preset.slot ?? null,
        camera: (recallCamera && preset.camera) || null,
      };
      for (const listener of [...recallListeners]) listener(event);
      return true;
    },

    setPresetSlot(name, slot) {
      const list = readPresets();
      const changed = assignPresetSlot(list, name, slot);
      if (changed === list) return false;
      const written = writePresets(changed);
      publish();
      return written;
    },

    renamePreset(oldName, newName) {
      const list = readPresets();
      const renamed = renamePresetRecord(list, oldName, newName);
      if (renamed === list) return false;
      const written = writePresets(renamed);
      if (written && selectedPresetName === oldName) selectedPresetName = newName.trim();
      publish();
      return written;
    },

    deletePresets(names) {
      const list = readPresets();
      const kept = deletePresetRecords(list, Array.isArray(names) ? names : []);
      if (kept.length === list.length) return snapshot;
      if (writePresets(kept) && names.includes(selectedPresetName)) selectedPresetName = '';
      return publish();
    },

    dispose() {
      persister.flushPending();
      page?.removeEventListener('storage', followOtherPages);
      page?.removeEventListener('pagehide', persister.flushPending);
      listeners.clear();
      recallListeners.clear();
    },
  };
}
