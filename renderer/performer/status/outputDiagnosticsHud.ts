/*
 * Turns an output status into labelled values, in the order in which they are listed. Values come
 * from the status or from its normalized stage runtime, and missing ones get a fallback, so the
 * rows stay the same whatever was reported.
 */
import { describePerformanceProfile } from '#engine';
import {
  normalizeStageRuntimeStatus,
  normalizeStatusFrameSize,
  normalizeStatusText,
  type OutputStatus,
  readAuthoritativeStageRuntimeStatus,
  readCount,
  readFlag,
  readRecord,
} from '#shared';

interface OutputDiagnosticsHudItem {
  readonly label: string;
  readonly value: string | number;
}

/** The output's rows in the diagnostics display; null while no stage has reported. */
export function buildOutputDiagnosticsHudItems(
  status: OutputStatus | null,
): OutputDiagnosticsHudItem[] | null {
  // Read before the status is checked, so null goes through these readers too. One check then
  // covers both.
  const runtime = normalizeStageRuntimeStatus(readAuthoritativeStageRuntimeStatus(status));
  if (!status || !runtime) return null;
  const given = status as Readonly<Record<string, unknown>>;
  const { renderProfile, osrPerfMetrics } = runtime;
  const frameSize = normalizeStatusFrameSize(status.frameSize);
  const fps = osrPerfMetrics?.fps;
  // The metrics come before the profile. A false there wins over the profile's true, as `??`
  // passes on only null and undefined.
  const traaEnabled = readRecord(osrPerfMetrics?.render)?.traaEnabled ?? renderProfile?.traaEnabled;
  // The most telling word comes first: classification, then reason, then the bare flag. An
  // unhealthy runtime that gives neither shows 'unhealthy'.
  const stall =
    runtime.stallClassification ?? runtime.stallReason ?? (runtime.unhealthy ? 'unhealthy' : 'none');
  // A frame rate of 59.94 shows as '59.9', while undefined, NaN or infinity shows as 'n/a'. A
  // missing publish count shows as 0.
  const rows: readonly (readonly [label: string, value: string | number])[] = [
    ['Authority', normalizeStatusText(given.authorityMode) ?? 'local-presented'],
    ['Sync Driver', normalizeStatusText(given.stageSyncDriver) ?? 'none'],
    ['View Surface', normalizeStatusText(given.viewSurfaceKind) ?? 'local-render'],
    ['Authority Host', normalizeStatusText(given.runtimeAuthorityHost) ?? 'main-window'],
    ['Render Mode', normalizeStatusText(given.renderMode) ?? 'local-presented'],
    ['Output', frameSize ? `${frameSize.width}x${frameSize.height}` : 'n/a'],
    ['Profile', describePerformanceProfile(renderProfile?.qualityPreset, renderProfile?.targetFps)],
    ['FPS', Number.isFinite(fps) ? (fps as number).toFixed(1) : 'n/a'],
    ['TRAA', String(readFlag(traaEnabled))],
    ['SMAA', String(readFlag(readRecord(osrPerfMetrics?.postProcess)?.smaaGraphEnabled))],
    ['Phase', runtime.phase ?? 'n/a'],
    ['Clients', String(readFlag(status.hasClients))],
    ['Publishes', readCount(runtime.publishCount) ?? 0],
    ['Stall', stall],
  ];
  return rows.map(([label, value]) => ({ label, value }));
}
