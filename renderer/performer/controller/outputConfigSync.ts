import {
  normalizeOutputResolutionPreset,
  normalizeStructureExportConfig,
  type OutputAuthorityMode,
  type OutputBridge,
  type OutputConfigPatch,
  type OutputResolutionPresetKey,
  type OutputStatus,
  readEnabledOutputSinks,
  type StageOutputConfig,
  type StructureExportConfig,
} from '#shared';
import {
  normalizeOutputQualitySelection,
  type OutputQuality,
  resolveOutputRenderProfile,
} from '../bootstrap/outputQuality';
import type { AuthoritativeCommandBus } from '../commands/authoritativeCommandBus';

/** The settings that every configuration carries, as the operator last chose them. */
export interface OutputSettings {
  readonly quality: OutputQuality;
  readonly resolutionPreset: OutputResolutionPresetKey | null;
  readonly structureExport: StructureExportConfig | null;
}

function buildOutputConfigSyncPayload({
  outputStatus = null,
  resolutionPreset,
  ...quality
}: OutputQuality & {
  outputStatus?: OutputStatus | null;
  resolutionPreset: OutputResolutionPresetKey | null;
}): { readonly config: StageOutputConfig } {
  const normalized = normalizeOutputQualitySelection(quality);
  const chosen = resolutionPreset ?? outputStatus?.resolutionPreset ?? null;
  return {
    config: {
      enabledSinks: readEnabledOutputSinks(outputStatus),
      previewEnabled: outputStatus?.previewEnabled !== false,
      resolutionPreset: chosen && normalizeOutputResolutionPreset(chosen),
      ...normalized,
      resolvedRenderProfile: resolveOutputRenderProfile(normalized),
    },
  };
}

/** What was chosen while an earlier choice was on its way. It leaves as one. */
interface WaitingConfig {
  patch: OutputConfigPatch;
  readonly authorityMode: OutputAuthorityMode;
  readonly configuring: Promise<OutputStatus | null>;
}

const mergePatches = (before: OutputConfigPatch, after: OutputConfigPatch): OutputConfigPatch => ({
  ...before,
  ...after,
  ...(before.programOutput && { programOutput: { ...before.programOutput, ...after.programOutput } }),
});

/**
 * Brings the operator's choices to the main process, one at a time and in their order, and then to the stage.
 * Resolves with the status that followed; null without an output.
 */
export type SyncOutputConfig = (patch?: OutputConfigPatch) => Promise<OutputStatus | null>;

export function createOutputConfigSync({
  outputApi,
  readAuthorityMode,
  readRendererEligible,
  readSettings,
  readLatestStatus,
  onSettings,
  onPendingChange,
  onStatus,
  sendCommand,
}: {
  readonly outputApi: Pick<OutputBridge, 'configureOutput'> | null;
  readonly readAuthorityMode: () => OutputAuthorityMode;
  readonly readRendererEligible: () => boolean;
  readonly readSettings: () => OutputSettings;
  readonly readLatestStatus: () => OutputStatus | null;
  readonly onSettings: (settings: OutputSettings) => void;
  readonly onPendingChange: (isPending: boolean) => void;
  readonly onStatus: (status: OutputStatus) => void;
  readonly sendCommand: AuthoritativeCommandBus['sendOutputAuthoritativeCommand'];
}): SyncOutputConfig {
  /** Ends with the last configuration that anybody has asked for. */
  let busy: Promise<void> | null = null;
  let waiting: WaitingConfig | null = null;

  async function configure(patch: OutputConfigPatch, authorityMode: OutputAuthorityMode) {
    const before = readSettings();
    const quality = normalizeOutputQualitySelection({
      qualityPreset: patch.qualityPreset ?? before.quality.qualityPreset,
      customTargetFps: patch.customTargetFps ?? before.quality.customTargetFps,
    });
    const resolutionPreset =
      'resolutionPreset' in patch
        ? normalizeOutputResolutionPreset(patch.resolutionPreset)
        : before.resolutionPreset;
    const structureExport =
      'structureExport' in patch
        ? normalizeStructureExportConfig(
            patch.structureExport,
            before.structureExport ?? readLatestStatus()?.structureExport ?? undefined,
          )
        : before.structureExport;
    onSettings({ quality, resolutionPreset, structureExport });
    const status = await outputApi!.configureOutput({
      ...patch,
      ...(resolutionPreset && { resolutionPreset }),
      ...(structureExport && { structureExport }),
      authorityMode,
      rendererEligible: readRendererEligible(),
      ...quality,
    });
    if (!status) return null;
    onStatus(status);
    const payload = buildOutputConfigSyncPayload({ outputStatus: status, resolutionPreset, ...quality });
    sendCommand('output-config:sync', payload, { domain: 'outputConfig' });
    return status;
  }

  function follow(configuring: Promise<OutputStatus | null>) {
    const own = configuring.then(
      () => {},
      () => {},
    );
    busy = own;
    onPendingChange(true);
    own.then(() => {
      if (busy !== own) return;
      busy = null;
      onPendingChange(false);
    });
    return configuring;
  }

  return (patch = {}) => {
    if (!outputApi) return Promise.resolve(null);
    const authorityMode = readAuthorityMode();
    if (!busy) return follow(configure(patch, authorityMode));
    if (waiting?.authorityMode === authorityMode) {
      waiting.patch = mergePatches(waiting.patch, patch);
      return waiting.configuring;
    }
    const next: WaitingConfig = {
      patch,
      authorityMode,
      configuring: busy.then(() => {
        if (waiting === next) waiting = null;
        return configure(next.patch, authorityMode);
      }),
    };
    waiting = next;
    return follow(next.configuring);
  };
}
