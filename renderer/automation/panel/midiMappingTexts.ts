import type { MidiColorComponent } from '#engine';
import {
  CAMERA_ORBIT_XY_MIDI_LEARN_KEY,
  type ParameterAutomationLearnTarget,
  type ParameterAutomationMidiMapping,
  PERFORMER_AUTOMATION_DEFINITION_BY_KEY,
} from '#shared';

export const MIDI_COLOR_COMPONENT_LABELS: Readonly<Record<MidiColorComponent, string>> = {
  hue: 'Hue Sweep',
  saturation: 'Saturation',
  brightness: 'Brightness',
};

export const readMappingComponent = ({
  mode,
  colorComponent = 'hue',
}: ParameterAutomationMidiMapping): MidiColorComponent | undefined =>
  mode === 'color' ? colorComponent : undefined;

export function describeMappingTarget(mapping: ParameterAutomationMidiMapping): string {
  const label = PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get(mapping.key)?.label ?? mapping.key;
  const component = readMappingComponent(mapping);
  return component ? `${label} · ${MIDI_COLOR_COMPONENT_LABELS[component]}` : label;
}

export const formatMidiRoute = ({ channel, controller }: ParameterAutomationMidiMapping): string =>
  `ch${channel} · cc${controller}`;

/** Whether a mapping waits for another device than the chosen one, which may bear the same name. */
export const isOfOtherInput = (
  { inputId }: ParameterAutomationMidiMapping,
  selectedInputId: string | null,
): boolean => inputId != null && selectedInputId !== null && inputId !== selectedInputId;

/** Whether a learn is for the target that this mapping drives. */
export function isLearnedAgain(
  target: ParameterAutomationLearnTarget,
  mapping: ParameterAutomationMidiMapping,
): boolean {
  const component = readMappingComponent(mapping);
  return target.key === mapping.key && (!component || target.colorComponent === component);
}

/** The entry of the list of targets that somebody has chosen to get this one. */
export const readLearnKey = ({ key, captureMode }: ParameterAutomationLearnTarget): string =>
  captureMode === 'movement' ? CAMERA_ORBIT_XY_MIDI_LEARN_KEY : key;

/** What to do now, for the person at the controller. */
export function describeArmedLearn({
  key,
  captureMode,
  colorComponent,
}: ParameterAutomationLearnTarget): string {
  if (captureMode === 'movement') {
    return key === 'cameraOrbitElevation'
      ? 'Release the pad, then move Y only · Orbit Vertical (2 of 2)'
      : 'Move X only · Orbit Horizontal (1 of 2)';
  }
  const label = PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get(key)?.label ?? key;
  const part = colorComponent ? ` · ${MIDI_COLOR_COMPONENT_LABELS[colorComponent]}` : '';
  return `Move a control for ${label}${part}`;
}
