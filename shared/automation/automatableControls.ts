import {
  CONTROL_DEFINITIONS,
  CONTROL_STATUSES,
  type ControlSurface,
  isCanonicalControlSurfaceSet,
  isControlSurface,
} from '#engine';
import { type AutomationDefinition, getParameterAutomationControlValueKind } from './automationValue';

/** The reason by which a control that no message could carry stays out of automation. */
export const UNSUPPORTED_VALUE_CONTRACT_REASON = 'unsupported-value-contract';

/** One side of the product, or null for both. */
export type AutomationSurface = ControlSurface | null;

export function assertParameterAutomationSurface(surface: AutomationSurface): void {
  if (surface !== null && !isControlSurface(surface)) {
    throw new TypeError(`Unknown automation surface ${surface}`);
  }
}

export const hasValidProductSurfaces = ({ surfaces }: AutomationDefinition): boolean =>
  isCanonicalControlSurfaceSet(surfaces);

export function isParameterAutomationCandidate(
  definition: AutomationDefinition,
  surface: AutomationSurface = null,
): boolean {
  assertParameterAutomationSurface(surface);
  return (
    hasValidProductSurfaces(definition) &&
    definition.status === CONTROL_STATUSES.live &&
    (surface === null || definition.surfaces.includes(surface)) &&
    definition.sidebarHidden !== true &&
    definition.publicReferenceHidden !== true
  );
}

export function readRemoteControlExclusionReason({ remoteControl }: AutomationDefinition): string | null {
  const reason: unknown = remoteControl?.excludedReason;
  return (typeof reason === 'string' && reason.trim()) || null;
}

const isAutomatable = (definition: AutomationDefinition, surface: AutomationSurface) =>
  isParameterAutomationCandidate(definition, surface) &&
  readRemoteControlExclusionReason(definition) === null;

/** What keeps a definition from being offered to controllers as its author meant it. */
export function getParameterAutomationDefinitionIssues(definition: AutomationDefinition): string[] {
  const key = definition.key || 'Unknown control';
  if (!hasValidProductSurfaces(definition)) return [`Control ${key} has invalid product surfaces`];
  if (!isParameterAutomationCandidate(definition)) return [];
  const issues: string[] = [];
  const { groupOrder, controlOrder, remoteControl } = definition;
  const excludedReason = readRemoteControlExclusionReason(definition);
  if (!Number.isFinite(groupOrder) || !Number.isFinite(controlOrder)) {
    issues.push(`Remote control ${key} has invalid presentation order`);
  }
  if (remoteControl && excludedReason === null) {
    issues.push(`Remote control ${key} has an empty excludedReason`);
  }
  if (
    getParameterAutomationControlValueKind(definition) === null &&
    excludedReason !== UNSUPPORTED_VALUE_CONTRACT_REASON
  ) {
    issues.push(
      `Remote control ${key} has an unsupported value contract without excludedReason ${UNSUPPORTED_VALUE_CONTRACT_REASON}`,
    );
  }
  return issues;
}

export function assertParameterAutomationDefinitions(definitions: readonly AutomationDefinition[]): void {
  const issues = definitions.flatMap(getParameterAutomationDefinitionIssues);
  if (issues.length > 0) throw new TypeError(issues.join('; '));
}

type Presented = Pick<AutomationDefinition, 'key' | 'groupOrder' | 'controlOrder'>;

export function compareRemoteControlPresentationOrder(left: Presented, right: Presented): number {
  return (
    left.groupOrder - right.groupOrder ||
    (left.controlOrder ?? 0) - (right.controlOrder ?? 0) ||
    (left.key < right.key ? -1 : 1)
  );
}

/** What controllers may drive, in the order in which people see it. Throws when the table contradicts itself. */
export function getAutomatableControlDefinitions(
  definitions: readonly AutomationDefinition[] = CONTROL_DEFINITIONS,
  { surface = null }: { surface?: AutomationSurface } = {},
): AutomationDefinition[] {
  assertParameterAutomationSurface(surface);
  assertParameterAutomationDefinitions(definitions);
  return definitions
    .filter((definition) => isAutomatable(definition, surface))
    .sort(compareRemoteControlPresentationOrder);
}

export const AUTOMATABLE_CONTROL_DEFINITION_BY_KEY: ReadonlyMap<string, AutomationDefinition> = new Map(
  getAutomatableControlDefinitions().map((definition) => [definition.key, definition]),
);

export function findAutomatableControlDefinition(
  key: string,
  definitions: readonly AutomationDefinition[] = CONTROL_DEFINITIONS,
  surface: AutomationSurface = null,
): AutomationDefinition | null {
  assertParameterAutomationSurface(surface);
  // The built-in table was checked when it loaded; every message asks for one of its keys.
  const builtIn = definitions === CONTROL_DEFINITIONS;
  if (!builtIn) assertParameterAutomationDefinitions(definitions);
  const definition = builtIn
    ? AUTOMATABLE_CONTROL_DEFINITION_BY_KEY.get(key)
    : definitions.find((candidate) => candidate.key === key);
  return definition && isAutomatable(definition, surface) ? definition : null;
}
