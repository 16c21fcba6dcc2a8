import { type CameraOrbitAxis, CONTROL_DEFINITIONS, type ControlValue } from '#engine';
import { type AutomationSurface, findAutomatableControlDefinition } from './automatableControls';
import {
  type AutomationDefinition,
  type AutomationFailure,
  type ControlValueKind,
  createFailure,
  normalizeAutomationValue,
} from './automationValue';

/** The version of the commands that a window applies; it ignores every other. */
export const PARAMETER_AUTOMATION_SCHEMA_VERSION = 8;

/** A control's address is this, then its key. */
export const OSC_CONTROL_PREFIX = '/tessel/control/';

type AutomationTransport = 'osc' | 'midi';
export type AutomationPersistMode = 'none' | 'debounced' | 'immediate';
export type PresetAutomationAction = 'recall' | 'next' | 'previous';
export type CameraAutomationAction = 'home' | 'center';

/** Whom a command is for, when no control has its key. */
export type AutomationRouting =
  | { readonly domain: 'preset'; readonly presetAction: PresetAutomationAction }
  | { readonly domain: 'camera'; readonly cameraAction: CameraAutomationAction }
  | { readonly domain: 'camera'; readonly cameraAxis: CameraOrbitAxis };

/** One accepted value on its way to the window that applies it. */
export interface ParameterAutomationCommand {
  readonly schemaVersion: typeof PARAMETER_AUTOMATION_SCHEMA_VERSION;
  /** Rises with every message of one transport. */
  readonly sequence: number;
  readonly transport: AutomationTransport;
  readonly domain?: 'preset' | 'camera';
  readonly presetAction?: PresetAutomationAction;
  readonly cameraAction?: CameraAutomationAction;
  readonly cameraAxis?: CameraOrbitAxis;
  readonly key: string;
  readonly value: ControlValue;
  /** How the window keeps the change. */
  readonly persistMode: AutomationPersistMode;
  /** On the monotonic clock of the process that received it. */
  readonly receivedAtMs: number;
}

export type AutomationCommandResult<Reason extends string = AutomationFailure['reason']> =
  | {
      readonly ok: true;
      readonly command: ParameterAutomationCommand;
      readonly valueKind: ControlValueKind;
    }
  | AutomationFailure<Reason>;

/** What an input runtime adds to every value it accepts. */
export interface AutomationCommandOptions {
  readonly sequence?: number;
  readonly persistMode?: unknown;
  readonly receivedAtMs?: number;
}

/** A decoded OSC message. */
export interface OscMessage {
  readonly address: string;
  readonly args?: unknown;
}

export function normalizePersistMode(value: unknown, fallback: AutomationPersistMode): AutomationPersistMode {
  return value === 'immediate' || value === 'debounced' || value === 'none' ? value : fallback;
}

export const normalizeAutomationPersistMode = (mode: unknown): AutomationPersistMode =>
  normalizePersistMode(mode, 'none');

export function createAutomationCommand({
  key,
  value,
  transport,
  routing,
  sequence = 0,
  persistMode,
  receivedAtMs = 0,
}: AutomationCommandOptions & {
  key: string;
  value: ControlValue;
  transport: AutomationTransport;
  routing?: AutomationRouting;
}): ParameterAutomationCommand {
  return {
    schemaVersion: PARAMETER_AUTOMATION_SCHEMA_VERSION,
    sequence,
    transport,
    ...routing,
    key,
    value,
    persistMode: normalizeAutomationPersistMode(persistMode),
    receivedAtMs,
  };
}

export function readOscControlKey(address: unknown): string | null {
  if (typeof address !== 'string' || !address.startsWith(OSC_CONTROL_PREFIX)) return null;
  const key = address.slice(OSC_CONTROL_PREFIX.length);
  return key && !key.includes('/') ? key : null;
}

export function normalizeOscAutomationCommand(
  { address, args }: OscMessage,
  {
    definitions = CONTROL_DEFINITIONS,
    surface = null,
    ...options
  }: AutomationCommandOptions & {
    definitions?: readonly AutomationDefinition[];
    surface?: AutomationSurface;
  } = {},
): AutomationCommandResult {
  const key = readOscControlKey(address);
  if (key === null) return createFailure('invalid-address');
  const definition = findAutomatableControlDefinition(key, definitions, surface);
  if (!definition) return createFailure('unknown-key');
  const result = normalizeAutomationValue(definition, args);
  if (!result.ok) return result;
  const { value, valueKind } = result;
  return {
    ok: true,
    command: createAutomationCommand({ ...options, key, value, transport: 'osc' }),
    valueKind,
  };
}
