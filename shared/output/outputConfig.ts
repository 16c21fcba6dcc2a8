import { DEFAULT_PERFORMANCE_PROFILE, type PerformanceProfile, table } from '#engine';
import { DEFAULT_DIRECT_DISPLAY_CONFIG, type DirectDisplayConfig } from './directDisplay';
import { DEFAULT_OUTPUT_RESOLUTION_PRESET, type OutputResolutionPresetKey } from './outputResolution';
import type { OutputSink } from './outputStageAddress';
import { DEFAULT_STRUCTURE_EXPORT_CONFIG, type StructureExportConfig } from './structureExportSettings';

/** The name under which other programs on this machine find the program picture. */
export const OUTPUT_SERVER_NAME = 'Tessel';

/** Where and how the program goes out: what the main window asks of the output side. */
export interface OutputConfig {
  enabledSinks: readonly OutputSink[];
  /** Who renders what is shown: the main window itself, or the output stage. */
  authorityMode?: 'local-presented' | 'output-stage-authoritative' | null;
  directDisplay: Readonly<DirectDisplayConfig>;
  previewEnabled: boolean;
  resolutionPreset: OutputResolutionPresetKey;
  qualityPreset: PerformanceProfile;
  customTargetFps: number;
  rendererEligible: boolean;
  structureExport: Readonly<StructureExportConfig>;
}

export const DEFAULT_OUTPUT_CONFIG: Readonly<OutputConfig> = table({
  enabledSinks: Object.freeze([]),
  directDisplay: DEFAULT_DIRECT_DISPLAY_CONFIG,
  previewEnabled: true,
  resolutionPreset: DEFAULT_OUTPUT_RESOLUTION_PRESET,
  qualityPreset: DEFAULT_PERFORMANCE_PROFILE,
  customTargetFps: 60,
  rendererEligible: false,
  structureExport: DEFAULT_STRUCTURE_EXPORT_CONFIG,
});

/** The default configuration as a record of one's own, to its last field. */
export function createDefaultOutputConfig(): OutputConfig & {
  enabledSinks: OutputSink[];
  directDisplay: DirectDisplayConfig;
  structureExport: StructureExportConfig;
} {
  return {
    ...DEFAULT_OUTPUT_CONFIG,
    enabledSinks: [],
    directDisplay: { ...DEFAULT_DIRECT_DISPLAY_CONFIG },
    structureExport: { ...DEFAULT_STRUCTURE_EXPORT_CONFIG },
  };
}

export function normalizePreviewEnabled(value: unknown): boolean {
  return value !== false;
}
