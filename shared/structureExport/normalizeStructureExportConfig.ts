import { isRecord } from '#engine';
import {
  DEFAULT_STRUCTURE_EXPORT_CONFIG,
  normalizeStructureExportTargetHost,
  normalizeStructureExportTargetPort,
  normalizeStructureExportUpdateRate,
  type StructureExportConfig,
} from '../output/structureExportSettings';

/** The settings, or a status that carries them, as a plain record; empty for anything else. */
function readSettings(value: unknown): Readonly<Record<string, unknown>> {
  if (!isRecord(value)) return {};
  return isRecord(value.config) ? value.config : value;
}

/** A change merged into the settings as they were: what it doesn't say, or says wrongly, stays. */
export function normalizeStructureExportConfig(
  value?: unknown,
  previous: unknown = DEFAULT_STRUCTURE_EXPORT_CONFIG,
): StructureExportConfig {
  const next = readSettings(value);
  const before = readSettings(previous);
  const { targetHost, targetPort } = DEFAULT_STRUCTURE_EXPORT_CONFIG;
  return {
    enabled: typeof next.enabled === 'boolean' ? next.enabled : before.enabled === true,
    protocol: 'osc',
    targetHost: normalizeStructureExportTargetHost(
      next.targetHost,
      normalizeStructureExportTargetHost(before.targetHost, targetHost),
    ),
    targetPort: normalizeStructureExportTargetPort(
      next.targetPort,
      normalizeStructureExportTargetPort(before.targetPort, targetPort),
    ),
    updateRateHz: normalizeStructureExportUpdateRate(next.updateRateHz, before.updateRateHz),
  };
}
