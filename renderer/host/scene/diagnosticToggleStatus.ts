/*
 * Works out whether each developer's switch has really taken effect, and which label says so. Four
 * switches are judged by the frames: readAppliedDiagnosticControls reduces a frame to what it was
 * made under, and the builder compares that with the controls, provided that both belong to the
 * same renderer generation. The WebGL2 switch is judged by the renderer session alone.
 */
import { isRecord } from '#engine';
import type { RendererLifecycle } from '../../visualizer/recovery/useRendererLifecycle';

/**
 * The frame switches never give 'required' or 'failed', which belong to the WebGL2 switch; 'armed'
 * comes only from suppressPlaybackTelemetry.
 */
type DiagnosticToggleState = 'active' | 'inactive' | 'applying' | 'armed' | 'required' | 'failed';

const DIAGNOSTIC_TOGGLE_KEYS = [
  'auditEnabled',
  'freezeModeSlots',
  'injectTestTone',
  'suppressPlaybackTelemetry',
] as const;
type DiagnosticToggleKey = (typeof DIAGNOSTIC_TOGGLE_KEYS)[number];

/** Whether a developer's switch has taken effect in the picture that is on the screen. */
interface DiagnosticControlStatus {
  readonly requested: boolean;
  /** Null until the picture has said. */
  readonly applied: boolean | null;
  readonly generation: number | null;
  readonly state: DiagnosticToggleState;
  readonly label: string;
}

/** The developer's switches as one frame of the picture had them. */
export type AppliedDiagnosticControls = { readonly [Key in DiagnosticToggleKey]: boolean } & {
  readonly generation: number;
  /** There is playback now, and its telemetry is held back. */
  readonly suppressPlaybackTelemetryActive: boolean;
};

/**
 * Values are unknown on purpose of the checks below: only a strict true counts as on, and a
 * missing key as off.
 */
type Switches = { readonly [Key in DiagnosticToggleKey | 'forceWebGLFallbackTest']?: unknown };
type RuntimeSession = Pick<
  RendererLifecycle,
  'generation' | 'phase' | 'observedBackend' | 'rendererRequiredWebGL'
>;

/** Null for a frame whose features don't say which switches they were made under. */
export function readAppliedDiagnosticControls(frameState: unknown): AppliedDiagnosticControls | null {
  if (!isRecord(frameState) || !isRecord(frameState.featureFrame)) return null;
  const { runtimeGeneration: generation, status } = frameState;
  const { diagnosticControlState: applied } = frameState.featureFrame;
  // Without a whole generation number a reading couldn't be matched to a renderer, so it is
  // refused.
  if (!isRecord(applied) || !Number.isInteger(generation)) return null;
  // Controls that aren't a record count as empty, which makes the two switches that need them read
  // as off.
  const controls = isRecord(frameState.controls) ? frameState.controls : {};
  // On only if the features and the frame's controls agree. While a change has reached just one of
  // them, it reads as off.
  const suppressPlaybackTelemetry =
    applied.suppressPlaybackTelemetry === true && controls.suppressPlaybackTelemetry === true;
  return {
    generation: generation as number,
    auditEnabled: applied.auditEnabled === true && controls.auditEnabled === true,
    freezeModeSlots: applied.freezeModeSlots === true,
    injectTestTone: applied.injectTestTone === true,
    suppressPlaybackTelemetry,
    suppressPlaybackTelemetryActive:
      suppressPlaybackTelemetry && isRecord(status) && status.isPlaying === true,
  };
}

export function areAppliedDiagnosticControlsEqual(
  a: AppliedDiagnosticControls | null,
  b: AppliedDiagnosticControls | null,
): boolean {
  if (a === b) return true;
  // Equal switches from different generations still differ, since the labels depend on the
  // generation.
  if (!a || !b || a.generation !== b.generation) return false;
  return (
    a.suppressPlaybackTelemetryActive === b.suppressPlaybackTelemetryActive &&
    DIAGNOSTIC_TOGGLE_KEYS.every((key) => a[key] === b[key])
  );
}

function describeDiagnosticToggleStatus({
  key,
  controlsState,
  appliedState,
  generation,
}: {
  key: DiagnosticToggleKey;
  controlsState: Switches;
  appliedState: AppliedDiagnosticControls | null;
  generation: number;
}): DiagnosticControlStatus {
  const requested = controlsState[key] === true;
  // A reading from another generation counts as none, which leaves applied null.
  const current = appliedState?.generation === generation ? appliedState : null;
  const applied = current?.[key] ?? null;
  const status = { requested, applied, generation };
  // Null equals neither true nor false, so a switch that is off also reads Applying until a frame
  // of this generation has answered.
  if (applied !== requested) return { ...status, state: 'applying', label: 'Applying' };
  // Reached only when requested and applied agree. Suppression that is on without playback has
  // nothing to hold back yet.
  if (key === 'suppressPlaybackTelemetry' && requested && !current?.suppressPlaybackTelemetryActive) {
    return { ...status, state: 'armed', label: 'Armed' };
  }
  return requested
    ? { ...status, state: 'active', label: 'Active' }
    : { ...status, state: 'inactive', label: 'Off' };
}

function describeWebGlFallbackToggleStatus(
  controlsState: Switches,
  { phase, observedBackend, generation, rendererRequiredWebGL }: RuntimeSession,
): DiagnosticControlStatus {
  const requested = controlsState.forceWebGLFallbackTest === true;
  // Null stays null while no backend has been observed; otherwise this is a plain yes or no.
  const applied = observedBackend && observedBackend === 'webgl2';
  const status = { requested, applied, generation };
  // The phase comes first, because a backend says nothing certain about the switch unless the
  // session is ready.
  if (phase === 'failed') return { ...status, state: 'failed', label: 'Failed' };
  if (phase !== 'ready') return { ...status, state: 'applying', label: 'Restarting' };
  // Must precede the comparison below: WebGL2 that runs out of need, with the switch off, would
  // otherwise read Mismatch.
  if (rendererRequiredWebGL && !requested) {
    return { ...status, applied: true, state: 'required', label: 'Required' };
  }
  // A ready session has no change pending, so a difference is a failure here and not Applying.
  // Requested with 'webgpu' observed gives Mismatch.
  if (applied !== requested) return { ...status, state: 'failed', label: 'Mismatch' };
  return requested
    ? { ...status, state: 'active', label: 'Active' }
    : { ...status, state: 'inactive', label: 'Off' };
}

type DiagnosticControlStatuses = Readonly<
  Record<DiagnosticToggleKey | 'forceWebGLFallbackTest', DiagnosticControlStatus>
>;

/** What is written beside each developer's switch, by the switch's key. */
export function buildDiagnosticControlStatuses({
  controlsState,
  appliedState,
  runtimeSession,
}: {
  controlsState: Switches;
  appliedState: AppliedDiagnosticControls | null;
  runtimeSession: RuntimeSession;
}): DiagnosticControlStatuses {
  const { generation } = runtimeSession;
  const describe = (key: DiagnosticToggleKey) =>
    describeDiagnosticToggleStatus({ key, controlsState, appliedState, generation });
  return {
    auditEnabled: describe('auditEnabled'),
    freezeModeSlots: describe('freezeModeSlots'),
    injectTestTone: describe('injectTestTone'),
    suppressPlaybackTelemetry: describe('suppressPlaybackTelemetry'),
    forceWebGLFallbackTest: describeWebGlFallbackToggleStatus(controlsState, runtimeSession),
  };
}
