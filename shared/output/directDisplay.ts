import { isRecord, table } from '#engine';

/** Whether the program goes fullscreen to a monitor, and to which one, by the desktop shell's id. */
export interface DirectDisplayConfig {
  enabled: boolean;
  /** Any safe integer, negative ones included. */
  displayId: number | null;
}

export const DEFAULT_DIRECT_DISPLAY_CONFIG: Readonly<DirectDisplayConfig> = table({
  enabled: false,
  displayId: null,
});

function readDisplayId(value: unknown): number | null {
  return Number.isSafeInteger(value) ? (value as number) : null;
}

/** An explicit null clears the display; a value that is no id leaves the one there was. */
export function normalizeDisplayId(value: unknown, fallback: unknown = null): number | null {
  return value === null ? null : (readDisplayId(value) ?? readDisplayId(fallback));
}

/** Lays a change over the previous settings. Without a display, nothing is ever enabled. */
export function normalizeDirectDisplayConfig(
  value: unknown = null,
  previous: unknown = DEFAULT_DIRECT_DISPLAY_CONFIG,
): DirectDisplayConfig {
  const source = isRecord(value) ? value : {};
  const base = isRecord(previous) ? previous : { ...DEFAULT_DIRECT_DISPLAY_CONFIG };
  const displayId = normalizeDisplayId(
    'displayId' in source ? source.displayId : base.displayId,
    base.displayId,
  );
  const enabled = typeof source.enabled === 'boolean' ? source.enabled : base.enabled === true;
  return { enabled: enabled && displayId !== null, displayId };
}

export function isDirectDisplayConfigured(
  config: { readonly enabled?: unknown; readonly displayId?: unknown } | null = null,
): boolean {
  return config?.enabled === true && Number.isSafeInteger(config.displayId);
}

export function areDirectDisplayConfigsEqual(
  left: Partial<DirectDisplayConfig> | null | undefined,
  right: Partial<DirectDisplayConfig> | null | undefined,
): boolean {
  return left?.enabled === right?.enabled && left?.displayId === right?.displayId;
}
