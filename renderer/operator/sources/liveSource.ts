import type { LiveInputDeviceKind, LiveInputSelection } from '#engine';

/** Stands for the whole system's audio wherever a source is known by an id. */
export const NATIVE_SYSTEM_SOURCE_ID = 'native-system';
export const SYSTEM_AUDIO_LABEL = 'System audio';

/** What a live source is called. A loopback device carries what the system plays, and is called so. */
export function resolveLiveSourceLabel(
  deviceKind: LiveInputDeviceKind | null,
  deviceLabel: string | null | undefined,
  selection?: LiveInputSelection | null,
): string {
  if (selection?.type === 'application') return selection.label.trim() || 'Application audio';
  if (selection?.type === 'system' || deviceKind === 'system') return SYSTEM_AUDIO_LABEL;
  return deviceLabel?.trim() || 'Audio input';
}

export function resolveLiveSourceId(
  selection: LiveInputSelection | null | undefined,
  fallbackDeviceId: string | null = null,
): string | null {
  if (selection?.type === 'application') return selection.applicationToken;
  return selection?.type === 'system' ? NATIVE_SYSTEM_SOURCE_ID : fallbackDeviceId;
}

/** The name of a live source within a sentence. */
export const nameWithinSentence = (label: string) =>
  label === SYSTEM_AUDIO_LABEL ? label.toLowerCase() : label;
