import { CONTROL_DEFINITIONS } from './controlTable';
import type { ControlValues } from './controlValues';
import { CONTROL_PRESET_SCOPES, type ControlDefinition } from './controlVocabulary';

// A preset is a look. What belongs to the machine, from its inputs to its sample budget, stays where it is.

export function listPresetControlKeys(
  definitions: readonly ControlDefinition[] = CONTROL_DEFINITIONS,
): string[] {
  return definitions
    .filter(({ presetScope }) => presetScope === CONTROL_PRESET_SCOPES.look)
    .map(({ key }) => key);
}

/** The look in a map of controls. */
export function selectPresetControls(
  controls: Readonly<Record<string, unknown>>,
  definitions: readonly ControlDefinition[] = CONTROL_DEFINITIONS,
): Partial<ControlValues> {
  return Object.fromEntries(
    listPresetControlKeys(definitions)
      .filter((key) => Object.hasOwn(controls, key))
      .map((key) => [key, controls[key]]),
  );
}

/** The controls of this machine with the look of a preset. */
export function mergePresetControls<Values extends Readonly<Record<string, unknown>>>(
  current: Values,
  presetControls: Readonly<Record<string, unknown>>,
  definitions: readonly ControlDefinition[] = CONTROL_DEFINITIONS,
): Values {
  return { ...current, ...selectPresetControls(presetControls, definitions) };
}
