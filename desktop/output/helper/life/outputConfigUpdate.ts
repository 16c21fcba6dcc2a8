/*
 * Builds a complete output configuration from a request of unknown shape, field by field, with the
 * configuration that held before as the fallback. The queue passes in its newest desired
 * configuration and compares the serialized results, so two requests that normalize alike in a row
 * count as one.
 */
import { isRecord, normalizePerformanceTargetFps, normalizePersistedPerformanceProfile } from '#engine';
import {
  normalizeDirectDisplayConfig,
  normalizeOutputResolutionPreset,
  normalizeOutputSinkList,
  normalizePreviewEnabled,
  type OutputConfig,
  snapshotOutputConfig,
} from '#shared';

/** Older names of the custom frame rate, the newest first. */
const TARGET_FPS_FIELDS = ['customTargetFps', 'customFrameBudgetFps', 'customPerformanceTargetFps'] as const;

/**
 * Lays a request over the configuration that held before. Structure export isn't the helper's, so that it keeps what
 * it began with.
 */
export function normalizeOutputConfigUpdate(update: unknown, previous: OutputConfig): OutputConfig {
  // A request that is no record, such as `undefined`, is read as an empty one, so that each field
  // below takes its fallback.
  const asked = isRecord(update) ? update : {};
  // The first name with a value other than null or undefined wins: `{ customTargetFps: null,
  // customFrameBudgetFps: 30 }` gives 30. A 0 counts as a value too and goes on to the normalizer.
  const targetFps = TARGET_FPS_FIELDS.map((field) => asked[field]).find((value) => value != null);
  return snapshotOutputConfig({
    enabledSinks: Array.isArray(asked.enabledSinks)
      ? normalizeOutputSinkList(asked.enabledSinks)
      : previous.enabledSinks,
    authorityMode: (typeof asked.authorityMode === 'string'
      ? asked.authorityMode
      : previous.authorityMode) as OutputConfig['authorityMode'],
    directDisplay: normalizeDirectDisplayConfig(asked.directDisplay, previous.directDisplay),
    previewEnabled: normalizePreviewEnabled(asked.previewEnabled ?? previous.previewEnabled),
    resolutionPreset: normalizeOutputResolutionPreset(asked.resolutionPreset ?? previous.resolutionPreset),
    qualityPreset: normalizePersistedPerformanceProfile(asked.qualityPreset ?? previous.qualityPreset),
    customTargetFps: normalizePerformanceTargetFps(targetFps ?? previous.customTargetFps),
    rendererEligible: (asked.rendererEligible ?? previous.rendererEligible) as boolean,
    structureExport: previous.structureExport,
  });
}
