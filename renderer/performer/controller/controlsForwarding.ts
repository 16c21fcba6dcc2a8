import type { ControlValues } from '#engine';
import { readLiveInputSettings } from '#shared';
import type { OutputQuality } from '../bootstrap/outputQuality';
import type { AuthoritativeCommandBus } from '../commands/authoritativeCommandBus';

const CONTROLS_STRUCTURAL_SYNC_COMMAND = 'controls:structural-sync';
const CONTROLS_LIVE_SYNC_COMMAND = 'controls:live-sync';

/** Controls that rebuild a picture's passes. */
const STRUCTURAL_CONTROL_KEYS: readonly string[] = Object.freeze([
  'visualizationMethod',
  'renderQualityPreset',
  'customTargetFps',
  'traaEnabled',
  'smaaEnabled',
]);

type Controls = Readonly<Partial<ControlValues>>;

/** The controls that have another value; null for none. */
export function diffControlValues(previous: Controls | null, next: Controls | null): Controls | null {
  if (!previous || !next) return next;
  const changed = Object.entries(next).filter(
    ([key, value]) => !Object.is(value, previous[key as keyof ControlValues]),
  );
  return changed.length > 0 ? Object.fromEntries(changed) : null;
}

export function touchesStructuralControls(delta: Controls | null): boolean {
  return !delta || Object.keys(delta).some((key) => STRUCTURAL_CONTROL_KEYS.includes(key));
}

/** A rebuild that waits to be sent is never lost to a live change. */
function classifyControlsSyncCommand({
  currentQueuedType,
  controlDelta,
}: {
  currentQueuedType: string | null;
  controlDelta: Controls | null;
}): typeof CONTROLS_STRUCTURAL_SYNC_COMMAND | typeof CONTROLS_LIVE_SYNC_COMMAND {
  return currentQueuedType === CONTROLS_STRUCTURAL_SYNC_COMMAND || touchesStructuralControls(controlDelta)
    ? CONTROLS_STRUCTURAL_SYNC_COMMAND
    : CONTROLS_LIVE_SYNC_COMMAND;
}

/** Sends the stage what the operator does to the controls. Gives the listener for the controls store. */
export function createControlsForwarding({
  bus,
  readControls,
  onForwarded,
  onQuality,
}: {
  readonly bus: AuthoritativeCommandBus;
  readonly readControls: () => Readonly<ControlValues>;
  readonly onForwarded: () => void;
  /** Hears when the quality was touched, if only back to what it was. */
  readonly onQuality: (quality: { readonly [Field in keyof OutputQuality]?: unknown }) => void;
}): () => void {
  let last = readControls();

  function forward(controls: Readonly<ControlValues>, controlDelta: Controls, hasCaptureChanged: boolean) {
    const { visualizationMethod = null, backgroundColor = null } = controls;
    const currentQueuedType = bus.getQueuedCommandType('controls');
    const commandType = classifyControlsSyncCommand({ currentQueuedType, controlDelta });
    bus.queueAuthoritativeCommand('controls', commandType, {
      controls,
      visualizationMethod,
      backgroundColor,
    });
    if (hasCaptureChanged) {
      const liveInputSettings = readLiveInputSettings(controls);
      bus.queueAuthoritativeCommand('liveInputSettings', 'live-input:update-settings', { liveInputSettings });
    }
    onForwarded();
  }

  return () => {
    const controls = readControls();
    const controlDelta = diffControlValues(last, controls);
    if (!controlDelta) return;
    const previous = readLiveInputSettings(last);
    last = controls;
    const next = readLiveInputSettings(controls);
    const hasCaptureChanged = (Object.keys(next) as (keyof typeof next)[]).some(
      (key) => next[key] !== previous[key],
    );
    if (bus.canAcceptOutputAuthoritativeCommand()) forward(controls, controlDelta, hasCaptureChanged);
    const { renderQualityPreset, customTargetFps } = controlDelta;
    if (renderQualityPreset !== undefined || customTargetFps !== undefined) {
      onQuality({ qualityPreset: controls.renderQualityPreset, customTargetFps: controls.customTargetFps });
    }
  };
}
