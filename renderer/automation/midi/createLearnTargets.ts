import type { MidiColorComponent } from '#engine';
import {
  CAMERA_ORBIT_XY_MIDI_LEARN_KEY,
  getPerformerAutomationTargetValueKind,
  type ParameterAutomationLearnTarget,
} from '#shared';

/** What MIDI learn waits for when somebody chooses an entry of its list. */
export function createLearnTargets(
  key: string,
  colorComponent: MidiColorComponent = 'hue',
): ParameterAutomationLearnTarget[] {
  if (key === CAMERA_ORBIT_XY_MIDI_LEARN_KEY) {
    // A pad sends both axes at once: the first one to move is across, and must not be taken for the other again.
    return [
      { key: 'cameraOrbitAzimuth', captureMode: 'movement' },
      { key: 'cameraOrbitElevation', captureMode: 'movement', excludeMappedKeys: ['cameraOrbitAzimuth'] },
    ];
  }
  const valueKind = getPerformerAutomationTargetValueKind(key);
  if (!valueKind) return [];
  return [{ key, ...(valueKind === 'color' && { colorComponent }) }];
}
