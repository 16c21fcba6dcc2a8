import type { AudioSourceSession } from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';
import type { AudioSessionStatus } from '../../audio/session/audioSessionStatus';
import type { AppliedControls, SurfaceControls } from '../runtime/controlApplication';
import type { RaymarchDebugSnapshot } from '../runtime/raymarchDebugRecords';
import type { SceneMotionSnapshot } from '../runtime/sceneMotionState';
import { cloneRuntimeDiagnostics } from './performanceSnapshot';
import type { RuntimeDiagnostics } from './runtimeDiagnostics';

/** One frame with everything that is known about it, from the source to the canvas. */
interface AuditSnapshot extends RaymarchDebugSnapshot {
  readonly visualizationMethod: string;
  readonly renderer: unknown;
  readonly externalOutputDiagnostics: unknown;
  readonly audioDiagnostics: Pick<
    AudioSessionStatus,
    'playbackSessionId' | 'lastPlaybackEndReason' | 'lastPlaybackDiagnostics'
  > & { readonly runtime: unknown };
  readonly sourceSession: AudioSourceSession | null;
}

export type AuditNotice =
  | { readonly enabled: true; readonly snapshot: AuditSnapshot }
  | { readonly enabled: false; readonly snapshot: null };
export type AuditNotifier = (notice: AuditNotice) => void;

/** The applied controls as tests read them. */
interface ControlStateSnapshot extends Omit<AppliedControls, 'visualization'> {
  readonly method: string;
  readonly audio?: unknown;
  readonly visualization: AppliedControls['visualization'];
  /** The same record under its older names, kept for readers. */
  readonly raymarch: AppliedControls['visualization'];
  readonly simulation: AppliedControls['visualization'];
  readonly scene: SceneMotionSnapshot | null;
}

declare global {
  var __tesselAuditSnapshot: AuditSnapshot | undefined;
  var __tesselControlState: ControlStateSnapshot | undefined;
  var __tesselExternalOutputDiagnostics: unknown;
}

export const DISABLED_AUDIT_NOTICE: AuditNotice = Object.freeze({ enabled: false, snapshot: null });

interface AuditedFrame {
  readonly runtime: { readonly method: string };
  readonly runtimeState: { readonly debugSnapshot: RaymarchDebugSnapshot | null };
  readonly status: Partial<AudioSessionStatus> | null;
  readonly runtimeDiagnostics: RuntimeDiagnostics;
}

type SnapshotDiagnostics = (diagnostics: RuntimeDiagnostics) => unknown;

function buildAuditSnapshot({
  runtime,
  runtimeState,
  status,
  runtimeDiagnostics,
  snapshotDiagnostics,
}: AuditedFrame & { readonly snapshotDiagnostics: SnapshotDiagnostics }): AuditSnapshot {
  return {
    visualizationMethod: runtime.method,
    renderer: (globalThis as { __tesselRendererInfo?: unknown }).__tesselRendererInfo ?? null,
    externalOutputDiagnostics: globalThis.__tesselExternalOutputDiagnostics ?? null,
    audioDiagnostics: {
      playbackSessionId: status?.playbackSessionId ?? null,
      lastPlaybackEndReason: status?.lastPlaybackEndReason ?? null,
      lastPlaybackDiagnostics: status?.lastPlaybackDiagnostics ?? null,
      runtime: snapshotDiagnostics(runtimeDiagnostics),
    },
    sourceSession: status?.sourceSession ?? null,
    ...runtimeState.debugSnapshot!,
  };
}

export function publishAuditSnapshot(
  {
    controls,
    suppressPlaybackTelemetryActive,
    ...frame
  }: AuditedFrame & {
    readonly controls: Pick<SurfaceControls, 'auditEnabled' | 'logEveryFrames'>;
    readonly suppressPlaybackTelemetryActive: boolean;
  },
  {
    snapshotDiagnostics,
    logAudit,
    onAuditSnapshotChange = null,
    persistWindowSnapshot = true,
  }: {
    readonly snapshotDiagnostics: SnapshotDiagnostics;
    readonly logAudit: (tag: string, snapshot: AuditSnapshot) => void;
    readonly onAuditSnapshotChange?: AuditNotifier | null;
    readonly persistWindowSnapshot?: boolean;
  },
): void {
  if (!controls.auditEnabled || !frame.runtimeState.debugSnapshot) {
    if (persistWindowSnapshot) delete globalThis.__tesselAuditSnapshot;
    onAuditSnapshotChange?.(DISABLED_AUDIT_NOTICE);
    return;
  }
  const snapshot = buildAuditSnapshot({ ...frame, snapshotDiagnostics });
  if (persistWindowSnapshot) globalThis.__tesselAuditSnapshot = snapshot;
  onAuditSnapshotChange?.({ enabled: true, snapshot });
  const every = Math.max(1, Math.floor(controls.logEveryFrames ?? 1) || 1);
  const isDue = (frame.runtimeDiagnostics.activeFrameCount ?? 0) % every === 0;
  if (isDue && !suppressPlaybackTelemetryActive) logAudit('[Tessel audit]', snapshot);
}

/** What a frame tells about itself to tests, to developers and to whoever audits it; nothing without a page. */
export function publishRenderSnapshots(
  {
    devtoolsEnabled,
    shared,
    output,
    visualization,
    bloom,
    audit,
    sceneSnapshot,
    audio,
    ...frame
  }: Parameters<typeof publishAuditSnapshot>[0] &
    AppliedControls & {
      readonly devtoolsEnabled: boolean;
      readonly sceneSnapshot: SceneMotionSnapshot | null;
      readonly audio: Partial<Pick<AudioSession, 'getLiveInputSettings'>> | null;
    },
  {
    snapshotDiagnostics = cloneRuntimeDiagnostics,
    logAudit = console.log,
    markRuntimeReady = () => {},
    onAuditSnapshotChange = null,
  }: {
    readonly snapshotDiagnostics?: SnapshotDiagnostics;
    readonly logAudit?: (tag: string, snapshot: AuditSnapshot) => void;
    readonly markRuntimeReady?: () => void;
    readonly onAuditSnapshotChange?: AuditNotifier | null;
  } = {},
): void {
  if (typeof window === 'undefined') return;
  publishAuditSnapshot(frame, {
    snapshotDiagnostics,
    logAudit: devtoolsEnabled ? logAudit : () => {},
    onAuditSnapshotChange,
    persistWindowSnapshot: devtoolsEnabled,
  });
  if (!devtoolsEnabled) return;
  if (!frame.suppressPlaybackTelemetryActive) {
    globalThis.__tesselControlState = {
      method: frame.runtime.method,
      audio: audio?.getLiveInputSettings?.(),
      shared,
      output,
      visualization,
      raymarch: visualization,
      simulation: visualization,
      bloom,
      audit,
      scene: sceneSnapshot,
    };
  }
  markRuntimeReady();
}

/** Passes every snapshot on, but of several notices in a row that there is none only the first. */
export function wrapAuditSnapshotNotifier(callback: AuditNotifier | null | undefined): AuditNotifier | null {
  if (!callback) return null;
  let isKnownDisabled = false;
  return (notice) => {
    if (!notice.enabled && isKnownDisabled) return;
    isKnownDisabled = !notice.enabled;
    callback(notice);
  };
}
