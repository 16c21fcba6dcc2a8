import {
  CONTROL_DEFINITIONS,
  type ControlValues,
  getDefaultControlValues,
  isRecord,
  type LiveInputAcousticIntent,
  type LiveInputAnalysisOverrides,
  normalizeLiveInputAcousticIntent,
  normalizeLiveInputAnalysisOverrides,
  normalizePresetList,
  type PersistedControls,
  type PresetList,
  type PresetRecord,
  readPersistedControls,
  serializePersistedControls,
} from '#engine';
import { STORAGE_NAME } from '#identity';
import { type PageStorage, readStoredJson, writeStoredJson } from '../page/pageStorage';

export const SETTINGS_STORAGE_KEY = `${STORAGE_NAME}:settings`;
export const PRESETS_STORAGE_KEY = `${STORAGE_NAME}:presets`;
export const RECALL_CAMERA_STORAGE_KEY = `${STORAGE_NAME}:presets:recall-camera`;

/** What stands under the settings' key: the controls, and beside them what was chosen for single devices. */
interface SettingsRecord extends PersistedControls {
  liveInputAnalysisOverrides?: LiveInputAnalysisOverrides;
}

function readSettings(storage: PageStorage | null): Record<string, unknown> {
  const record = readStoredJson(storage, SETTINGS_STORAGE_KEY);
  return isRecord(record) ? record : {};
}

function writeSettings(
  storage: PageStorage | null,
  overrides: unknown,
  controls: Readonly<Record<string, unknown>>,
  explicitKeys: ReadonlySet<string>,
): boolean {
  const record: SettingsRecord = {
    ...(overrides !== undefined && {
      liveInputAnalysisOverrides: normalizeLiveInputAnalysisOverrides(overrides),
    }),
    ...serializePersistedControls(controls, CONTROL_DEFINITIONS, { explicitKeys }),
  };
  return writeStoredJson(storage, SETTINGS_STORAGE_KEY, record);
}

/** Every control as the user left it, and the keys of those that were set at all. */
export function loadPersistedControls(storage: PageStorage | null): {
  controls: ControlValues;
  explicitKeys: Set<string>;
} {
  const { controls, explicitKeys } = readPersistedControls(readSettings(storage));
  return { controls: { ...getDefaultControlValues(), ...controls }, explicitKeys };
}

export function savePersistedControls(
  storage: PageStorage | null,
  controls: Readonly<Record<string, unknown>>,
  explicitKeys: ReadonlySet<string> = new Set(),
): boolean {
  return writeSettings(storage, readSettings(storage).liveInputAnalysisOverrides, controls, explicitKeys);
}

export function readStoredPresets(storage: PageStorage | null): PresetRecord[] {
  return normalizePresetList(readStoredJson(storage, PRESETS_STORAGE_KEY));
}

export function writeStoredPresets(storage: PageStorage | null, presets: PresetList): boolean {
  return writeStoredJson(storage, PRESETS_STORAGE_KEY, presets);
}

export function readRecallCameraPreference(storage: PageStorage | null): boolean {
  return readStoredJson(storage, RECALL_CAMERA_STORAGE_KEY) === true;
}

export function readStoredAnalysisOverrides(storage: PageStorage | null): LiveInputAnalysisOverrides {
  return normalizeLiveInputAnalysisOverrides(readSettings(storage).liveInputAnalysisOverrides);
}

export function writeStoredAnalysisOverrides(storage: PageStorage | null, overrides: unknown): boolean {
  const { controls, explicitKeys } = readPersistedControls(readSettings(storage));
  return writeSettings(storage, overrides ?? {}, controls, explicitKeys);
}

export function readStoredAcousticIntent(storage: PageStorage | null): LiveInputAcousticIntent {
  const settings = readSettings(storage);
  const { controls } = readPersistedControls(settings);
  return normalizeLiveInputAcousticIntent(
    controls.liveInputAcousticIntent ?? settings.liveInputAcousticIntent,
  );
}
