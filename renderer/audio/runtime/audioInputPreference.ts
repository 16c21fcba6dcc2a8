import { isRecord } from '#engine';
import { STORAGE_NAME } from '#identity';
import { type CaptureApplicationIdentity, normalizeCaptureApplicationIdentity } from '#shared';
import { isBoundedText, type PageStorage, readStoredJson, writeStoredJson } from '../../page/pageStorage';

/**
 * The live input that is remembered from one start to the next. An application is remembered by what it is,
 * never by the token of one run.
 */
export type AudioInputPreference = { readonly version: 2; readonly label: string } & (
  | { readonly type: 'device'; readonly deviceId: string }
  | { readonly type: 'system' }
  | { readonly type: 'application'; readonly identity: CaptureApplicationIdentity }
);

const PREFERENCE_KEY = `${STORAGE_NAME}.audio.inputPreference.v2`;
/** Where devices were remembered before there were other inputs. */
const FORMER_PREFERENCE_KEY = `${STORAGE_NAME}.audio.inputPreference.v1`;

function normalizeAudioInputPreference(value: unknown): AudioInputPreference | null {
  if (!isRecord(value) || value.version !== 2) return null;
  const { type, deviceId } = value;
  const label = isBoundedText(value.label, 512) ? value.label.trim() : '';
  if (type === 'system') return { version: 2, type, label };
  if (type === 'device' && isBoundedText(deviceId, 1024) && deviceId.trim() !== '')
    return { version: 2, type, label, deviceId };
  const identity = type === 'application' ? normalizeCaptureApplicationIdentity(value.identity) : null;
  return identity && { version: 2, type: 'application', label, identity };
}

/** Answers what is remembered now. An unusable record changes nothing, and none at all forgets everything. */
export function writeAudioInputPreference(
  storage: PageStorage | null,
  record: unknown,
): AudioInputPreference | null {
  const preference = normalizeAudioInputPreference(record);
  try {
    if (preference) writeStoredJson(storage, PREFERENCE_KEY, preference);
    else if (record === null || record === undefined) storage?.removeItem(PREFERENCE_KEY);
    else return null;
    storage?.removeItem(FORMER_PREFERENCE_KEY);
  } catch {
    // What can't be stored is at least used until the page ends.
  }
  return preference;
}

export function readAudioInputPreference(storage: PageStorage | null): AudioInputPreference | null {
  try {
    if (storage?.getItem(PREFERENCE_KEY))
      return normalizeAudioInputPreference(readStoredJson(storage, PREFERENCE_KEY));
    const former = readStoredJson(storage, FORMER_PREFERENCE_KEY);
    const migrated =
      isRecord(former) && normalizeAudioInputPreference({ ...former, version: 2, type: 'device' });
    return migrated ? writeAudioInputPreference(storage, migrated) : null;
  } catch {
    return null;
  }
}
