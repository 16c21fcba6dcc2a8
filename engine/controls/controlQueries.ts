import { normalizePersistedPerformanceProfile } from '../render/performanceProfile';
import { CONTROL_DEFINITIONS } from './controlTable';
import type { ControlKey, ControlValues } from './controlValues';
import {
  CONTROL_GROUPS,
  CONTROL_STATUSES,
  type ControlDefinition,
  type ControlGroup,
  type ControlGroupId,
} from './controlVocabulary';
import { DEFAULT_VISUALIZATION_METHOD } from './visualizationMethod';

/** A new record of every control at its default, in table order, which the caller may change. */
export function getDefaultControlValues(): ControlValues {
  return Object.fromEntries(
    CONTROL_DEFINITIONS.map(({ key, defaultValue }) => [key, defaultValue]),
  ) as unknown as ControlValues;
}

export function getControlDefinitionsForMethod(
  method: string = DEFAULT_VISUALIZATION_METHOD,
): ControlDefinition<ControlKey>[] {
  return CONTROL_DEFINITIONS.filter(({ methods }) => (methods as readonly string[]).includes(method));
}

export function listControlGroups(): ({ id: ControlGroupId } & ControlGroup)[] {
  return (Object.keys(CONTROL_GROUPS) as ControlGroupId[])
    .map((id) => ({ id, ...CONTROL_GROUPS[id] }))
    .sort((left, right) => left.order - right.order);
}

export function compareControlOrder(
  left: Pick<ControlDefinition, 'controlOrder'>,
  right: Pick<ControlDefinition, 'controlOrder'>,
): number {
  return (left.controlOrder ?? Number.MAX_SAFE_INTEGER) - (right.controlOrder ?? Number.MAX_SAFE_INTEGER);
}

/** The controls that the sidebar lists under a group, which it names by its title. */
export function getGroupControlDefinitions(
  groupTitle: string,
  method?: string,
): ControlDefinition<ControlKey>[] {
  return getControlDefinitionsForMethod(method)
    .filter(({ sidebarHidden, group, folder }) => sidebarHidden !== true && (group ?? folder) === groupTitle)
    .sort(compareControlOrder);
}

/** The values of a show: every live control's, without the diagnostics of the page they come from. */
export function readLiveControlValues(
  controlsState: Readonly<Record<string, unknown>>,
  definitions: readonly ControlDefinition[],
): Record<string, unknown> {
  return Object.fromEntries(
    definitions
      .filter(({ status }) => status === CONTROL_STATUSES.live)
      .map(({ key }) => [
        key,
        key === 'renderQualityPreset'
          ? normalizePersistedPerformanceProfile(controlsState[key])
          : controlsState[key],
      ]),
  );
}
