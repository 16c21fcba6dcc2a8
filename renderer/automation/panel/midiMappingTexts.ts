import type { MidiColorComponent } from '#engine';
import {
  MIDI_LEARN_TARGET_DEFINITIONS,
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

/** Whether a learn is for the target that this mapping drives. */
export function isLearnedAgain(
  target: ParameterAutomationLearnTarget,
  mapping: ParameterAutomationMidiMapping,
): boolean {
  const component = readMappingComponent(mapping);
  return target.key === mapping.key && (!component || target.colorComponent === component);
}

/** What to do now, for the person at the controller. */
export function describeArmedLearn(
  target: ParameterAutomationLearnTarget,
  learnKey: string,
  colorComponent: MidiColorComponent | null,
): string {
  if (target.captureMode === 'movement') {
    return target.key === 'cameraOrbitElevation'
      ? 'Release the pad, then move Y only · Orbit Vertical (2 of 2)'
      : 'Move X only · Orbit Horizontal (1 of 2)';
  }
  const label = MIDI_LEARN_TARGET_DEFINITIONS.find(({ key }) => key === learnKey)?.label ?? learnKey;
  const part = colorComponent ? ` · ${MIDI_COLOR_COMPONENT_LABELS[colorComponent]}` : '';
  return `Move a control for ${label}${part}`;
}
