/*
 * Holds the settings of the structure export, their defaults, and normalizers for host, port and
 * update rate. A normalizer takes an unchecked value and gives a fallback where it can't use it.
 */
import { clamp, readNumber, table } from '#engine';

export const STRUCTURE_EXPORT_UPDATE_RATES = Object.freeze([15, 30, 60] as const);
type StructureExportUpdateRate = (typeof STRUCTURE_EXPORT_UPDATE_RATES)[number];

/** Where the stream of modal structure goes, and how often. */
export interface StructureExportConfig {
  enabled: boolean;
  protocol: 'osc';
  targetHost: string;
  targetPort: number;
  updateRateHz: StructureExportUpdateRate;
}

export const DEFAULT_STRUCTURE_EXPORT_TARGET_HOST = '127.0.0.1';
export const DEFAULT_STRUCTURE_EXPORT_TARGET_PORT = 9000;
export const DEFAULT_STRUCTURE_EXPORT_UPDATE_RATE_HZ: StructureExportUpdateRate = 30;
export const DEFAULT_STRUCTURE_EXPORT_CONFIG: Readonly<StructureExportConfig> = table({
  enabled: false,
  protocol: 'osc',
  targetHost: DEFAULT_STRUCTURE_EXPORT_TARGET_HOST,
  targetPort: DEFAULT_STRUCTURE_EXPORT_TARGET_PORT,
  updateRateHz: DEFAULT_STRUCTURE_EXPORT_UPDATE_RATE_HZ,
});

const LONGEST_HOST = 253;
const HIGHEST_PORT = 65535;

export function normalizeStructureExportTargetHost(value: unknown, fallback: string): string {
  // A text of blanks trims to nothing and takes the fallback, which is returned unchecked. A host
  // that is too long is cut, not refused.
  const host = typeof value === 'string' ? value.trim() : '';
  return host ? host.slice(0, LONGEST_HOST) : fallback;
}

export function normalizeStructureExportTargetPort(value: unknown, fallback: number): number {
  // A port out of range is moved to the nearest end, so 0 gives 1 and 70000 gives 65535.
  const port = Math.trunc(readNumber(value));
  return Number.isFinite(port) ? clamp(port, 1, HIGHEST_PORT) : fallback;
}

export function normalizeStructureExportUpdateRate(
  value: unknown,
  fallback?: unknown,
): StructureExportUpdateRate {
  // Rates are not rounded to a known one: 45 takes the fallback, and if that is unknown too, 30.
  const rate = readNumber(value);
  return (
    STRUCTURE_EXPORT_UPDATE_RATES.find((known) => known === rate) ??
    STRUCTURE_EXPORT_UPDATE_RATES.find((known) => known === fallback) ??
    DEFAULT_STRUCTURE_EXPORT_UPDATE_RATE_HZ
  );
}
