/*
 * Sends one automation command to the place that its domain names: the preset store, the camera or
 * the controls. Commands that are no record, have another schema version or lack a text key are
 * dropped first. A preset command ends in its own branch, while whatever matches no camera case
 * goes to the controls by its key.
 */
import { isRecord } from '#engine';
import {
  normalizeAutomationPersistMode,
  PARAMETER_AUTOMATION_SCHEMA_VERSION,
  type ParameterAutomationCommand,
} from '#shared';
import { dispatchCameraCommand } from '../operator/camera/dispatchCameraCommand';
import { dispatchControlsCommand } from '../state/controlsEvents';
import type { ControlsStore, PresetRecallRequest } from '../state/controlsStore';

function resolvePresetAutomationAction({
  presetAction,
  value,
}: ParameterAutomationCommand): PresetRecallRequest | null {
  // A recall needs a whole number: 5 becomes { slot: 5 }, while 2.5 or true becomes null. The
  // steps are buttons and act on true alone, so letting go does not step again.
  if (presetAction === 'recall') return Number.isInteger(value) ? { slot: value as number } : null;
  if (value !== true) return null;
  if (presetAction === 'next') return { step: 1 };
  return presetAction === 'previous' ? { step: -1 } : null;
}

/** Does what a controller asks for, wherever in the page it belongs. Commands of another version are left alone. */
export function applyParameterAutomationCommand(
  command: ParameterAutomationCommand,
  controlsStore: Pick<ControlsStore, 'recallPreset'>,
): void {
  if (!isRecord(command) || command.schemaVersion !== PARAMETER_AUTOMATION_SCHEMA_VERSION) return;
  const { key, value, domain, transport, cameraAxis, cameraAction } = command;
  if (typeof key !== 'string') return;
  if (domain === 'preset') {
    const request = resolvePresetAutomationAction(command);
    if (request) controlsStore.recallPreset(request);
    // Returns without a request too, or a released preset button would reach the controls as a
    // value.
    return;
  }
  const turn = (axis: string, angle: unknown) =>
    dispatchCameraCommand({ cameraOrbit: { axis, value: angle, transport } });
  if (domain === 'camera' && typeof cameraAxis === 'string' && Number.isFinite(value)) {
    turn(cameraAxis, value);
  } else if (domain === 'camera' && value === true && cameraAction === 'home') {
    dispatchCameraCommand({ cameraReset: true });
  } else if (domain === 'camera' && value === true && cameraAction === 'center') {
    // Centering is two commands, one for each axis, because an orbit command carries a single
    // axis.
    turn('azimuth', 0);
    turn('elevation', 0);
  } else {
    const persistMode = normalizeAutomationPersistMode(command.persistMode);
    dispatchControlsCommand({ key, value, persistMode });
  }
}
