/*
 * Defines the camera and preset endpoints that can be driven from outside and joins them with the
 * automatable controls of the performer surface. Small creators fill in what each sort of endpoint
 * shares, and the finished definitions go into frozen lists and lookup maps by key and OSC path.
 * Everything is built once while the module loads, so the lists must stand above the maps and
 * merged lists made from them. Normalizers for commands and settings then use the maps to decide
 * which keys exist and what kind of value they take.
 */
import {
  CAMERA_ORBIT_RANGES,
  type CameraOrbitAxis,
  CONTROL_STATUSES,
  CONTROL_SURFACES,
  type ControlBinding,
  type ControlValue,
  cameraPoseToOrbit,
  DEFAULT_ACTIVE_CAMERA_POSE,
  PERFORMER_CONTROL_SURFACES,
} from '#engine';
import {
  compareRemoteControlPresentationOrder,
  getAutomatableControlDefinitions,
} from './automatableControls';
import type { AutomationRouting, CameraAutomationAction, PresetAutomationAction } from './automationCommand';
import {
  type AutomationDefinition,
  type ControlValueKind,
  getParameterAutomationControlValueKind,
} from './automationValue';

export const PERFORMER_AUTOMATION_SURFACE = CONTROL_SURFACES.performer;
export const CAMERA_AUTOMATION_GROUP = 'Camera';
export const CAMERA_AUTOMATION_GROUP_ORDER = 25;
export const PRESET_AUTOMATION_GROUP = 'Presets';
export const PRESET_AUTOMATION_GROUP_ORDER = 5;
/**
 * Bounds both the range of the recall endpoint and the slot numbers sent back to controllers.
 * Slots count from 1, as 0 is reported when no slot is current.
 */
export const HIGHEST_PRESET_SLOT = 128;

/** What a controller may drive besides the controls: the camera's orbit and the presets. */
export interface PerformerEndpointDefinition extends AutomationDefinition {
  readonly domain: 'camera' | 'preset';
  /** An axis is turned, an action triggered, and a slot named by its number. */
  readonly kind: 'axis' | 'action' | 'slot';
  /**
   * Set only where kind is 'axis'; readEndpointCommandRouting relies on that to tell an axis from
   * an action.
   */
  readonly axis?: CameraOrbitAxis;
  /**
   * Set for actions and for the slot, whose action is 'recall'.
   */
  readonly action?: CameraAutomationAction | PresetAutomationAction;
  /**
   * The full address, matched exactly against incoming messages, so it has to be unique among the
   * endpoints.
   */
  readonly oscPath: string;
}

type EndpointTexts = Pick<PerformerEndpointDefinition, 'key' | 'label' | 'title' | 'controlOrder'>;

interface Endpoint extends EndpointTexts {
  readonly kind: PerformerEndpointDefinition['kind'];
  /** The last part of its path. */
  readonly name: string;
  /**
   * False for an action, 0 for the slot and the home position for an axis.
   */
  readonly defaultValue: ControlValue;
  /**
   * The range and step of an axis or a slot; actions have none.
   */
  readonly binding?: ControlBinding;
}

/**
 * Uses name twice, as the end of the path and as the axis or action. For the camera, the axis
 * 'azimuth' gives '/tessel/camera/orbit/azimuth'; for presets, the action 'next' gives
 * '/tessel/preset/next'. Name is plain text here, and it is the parameter types of the three
 * creators below that hold it to known axes and actions.
 */
function createEndpoint(
  domain: 'camera' | 'preset',
  { key, kind, name, label, title, defaultValue, binding, controlOrder }: Endpoint,
): PerformerEndpointDefinition {
  const isCamera = domain === 'camera';
  const group = isCamera ? CAMERA_AUTOMATION_GROUP : PRESET_AUTOMATION_GROUP;
  // Freezing is shallow, which is why binding is frozen on its own.
  return Object.freeze({
    key,
    domain,
    kind,
    [kind === 'axis' ? 'axis' : 'action']: name,
    oscPath: `${isCamera ? '/tessel/camera/orbit/' : '/tessel/preset/'}${name}`,
    surfaces: PERFORMER_CONTROL_SURFACES,
    label,
    title,
    defaultValue,
    ...(binding && { binding: Object.freeze(binding) }),
    group,
    folder: group,
    groupOrder: isCamera ? CAMERA_AUTOMATION_GROUP_ORDER : PRESET_AUTOMATION_GROUP_ORDER,
    controlOrder,
    status: CONTROL_STATUSES.live,
  });
}

export function createCameraAutomationDefinition({
  axis,
  ...rest
}: EndpointTexts & { axis: CameraOrbitAxis; defaultValue: number }): PerformerEndpointDefinition {
  // The spread makes a copy, so the freeze in createEndpoint doesn't reach the engine's shared
  // ranges.
  const binding = { ...CAMERA_ORBIT_RANGES[axis], step: 0.01 };
  return createEndpoint('camera', { ...rest, kind: 'axis', name: axis, binding });
}

/**
 * The value false only marks the resting state; triggering is left to the command that the
 * endpoint is routed to.
 */
export function createCameraActionDefinition({
  action,
  ...rest
}: EndpointTexts & { action: CameraAutomationAction }): PerformerEndpointDefinition {
  return createEndpoint('camera', { ...rest, kind: 'action', name: action, defaultValue: false });
}

export function createPresetAutomationDefinition({
  action,
  kind,
  ...rest
}: EndpointTexts & {
  kind: 'slot' | 'action';
  action: PresetAutomationAction;
}): PerformerEndpointDefinition {
  // A slot takes whole numbers from 0 to 128, and an action needs no range at all.
  const value =
    kind === 'slot'
      ? { defaultValue: 0, binding: { min: 0, max: HIGHEST_PRESET_SLOT, step: 1 } }
      : { defaultValue: false };
  return createEndpoint('preset', { ...rest, ...value, kind, name: action });
}

/**
 * Has a name of its own because the MIDI learn list below leaves it out by its key.
 */
export const PRESET_RECALL_AUTOMATION_DEFINITION = createPresetAutomationDefinition({
  key: 'presetRecall',
  kind: 'slot',
  action: 'recall',
  label: 'Recall Preset',
  title:
    'Recall the preset in a slot by its number. Reads back the current slot, or 0 once the look is edited.',
  controlOrder: 10,
});

export const PERFORMER_PRESET_AUTOMATION_DEFINITIONS: readonly PerformerEndpointDefinition[] = Object.freeze([
  PRESET_RECALL_AUTOMATION_DEFINITION,
  createPresetAutomationDefinition({
    key: 'presetNext',
    kind: 'action',
    action: 'next',
    label: 'Next Preset',
    title: 'Recall the preset in the next slot, wrapping after the last.',
    controlOrder: 20,
  }),
  createPresetAutomationDefinition({
    key: 'presetPrevious',
    kind: 'action',
    action: 'previous',
    label: 'Previous Preset',
    title: 'Recall the preset in the previous slot, wrapping before the first.',
    controlOrder: 30,
  }),
]);

/** Where the camera stands at home. */
const HOME = cameraPoseToOrbit(DEFAULT_ACTIVE_CAMERA_POSE);

/**
 * The three axes start from the home pose, so their defaults follow if that pose changes. The two
 * actions differ in distance: home restores it, center keeps it.
 */
export const PERFORMER_CAMERA_AUTOMATION_DEFINITIONS: readonly PerformerEndpointDefinition[] = Object.freeze([
  createCameraAutomationDefinition({
    key: 'cameraOrbitAzimuth',
    axis: 'azimuth',
    label: 'Orbit Horizontal',
    title: 'Rotate the viewing camera horizontally around its target.',
    defaultValue: HOME.azimuth,
    controlOrder: 10,
  }),
  createCameraAutomationDefinition({
    key: 'cameraOrbitElevation',
    axis: 'elevation',
    label: 'Orbit Vertical',
    title: 'Rotate the viewing camera vertically around its target.',
    defaultValue: HOME.elevation,
    controlOrder: 20,
  }),
  createCameraAutomationDefinition({
    key: 'cameraOrbitDistance',
    axis: 'distance',
    label: 'Camera Distance',
    title: 'Move the viewing camera toward or away from its orbit target.',
    defaultValue: HOME.distance,
    controlOrder: 30,
  }),
  createCameraActionDefinition({
    key: 'cameraOrbitHome',
    action: 'home',
    label: 'Camera Home',
    title: "Return the viewing camera to Tessel's default diagonal pose.",
    controlOrder: 40,
  }),
  createCameraActionDefinition({
    key: 'cameraOrbitCenter',
    action: 'center',
    label: 'Orbit Center',
    title: 'Return horizontal and vertical orbit to zero while preserving distance.',
    controlOrder: 50,
  }),
]);

export const PERFORMER_ENDPOINT_AUTOMATION_DEFINITIONS: readonly PerformerEndpointDefinition[] =
  Object.freeze([...PERFORMER_PRESET_AUTOMATION_DEFINITIONS, ...PERFORMER_CAMERA_AUTOMATION_DEFINITIONS]);

/**
 * With a repeated key the later endpoint would silently replace the earlier one, so keys must stay
 * unique.
 */
export const PERFORMER_ENDPOINT_DEFINITION_BY_KEY: ReadonlyMap<string, PerformerEndpointDefinition> = new Map(
  PERFORMER_ENDPOINT_AUTOMATION_DEFINITIONS.map((endpoint) => [endpoint.key, endpoint]),
);
export const PERFORMER_ENDPOINT_DEFINITION_BY_OSC_PATH: ReadonlyMap<string, PerformerEndpointDefinition> =
  new Map(PERFORMER_ENDPOINT_AUTOMATION_DEFINITIONS.map((endpoint) => [endpoint.oscPath, endpoint]));

/**
 * Holds only controls of the performer surface; the endpoints are added in the next list.
 */
export const PERFORMER_AUTOMATABLE_CONTROL_DEFINITIONS: readonly AutomationDefinition[] = Object.freeze(
  getAutomatableControlDefinitions(undefined, { surface: PERFORMER_AUTOMATION_SURFACE }),
);

/** Everything that a controller may drive in a show, in the order in which people see it. */
export const PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS: readonly AutomationDefinition[] = Object.freeze(
  [...PERFORMER_AUTOMATABLE_CONTROL_DEFINITIONS, ...PERFORMER_ENDPOINT_AUTOMATION_DEFINITIONS].sort(
    compareRemoteControlPresentationOrder,
  ),
);

/**
 * Decides which keys can be mapped, learned and sent back. Controls and endpoints share this one
 * space of keys, so a new endpoint must not reuse the key of a control.
 */
export const PERFORMER_AUTOMATION_DEFINITION_BY_KEY: ReadonlyMap<string, AutomationDefinition> = new Map(
  PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS.map((definition) => [definition.key, definition]),
);

/** An entry of the list from which MIDI learn lets people choose. */
export type MidiLearnTargetDefinition = Pick<
  AutomationDefinition,
  'key' | 'label' | 'title' | 'group' | 'groupOrder' | 'controlOrder'
>;

/**
 * Absent from the definitions above, so normalizing drops a mapping or learn target with this key.
 * The two orbit axes have to be listed under their own keys to be learned.
 */
export const CAMERA_ORBIT_XY_MIDI_LEARN_KEY = 'cameraOrbitXY';
/** Stands for two targets, learned one after the other; no mapping ever has its key. */
export const CAMERA_ORBIT_XY_MIDI_LEARN_DEFINITION: MidiLearnTargetDefinition = Object.freeze({
  key: CAMERA_ORBIT_XY_MIDI_LEARN_KEY,
  label: 'Orbit XY',
  title: 'Learn horizontal and vertical orbit together from a two-axis controller.',
  group: CAMERA_AUTOMATION_GROUP,
  groupOrder: CAMERA_AUTOMATION_GROUP_ORDER,
  controlOrder: 5,
});

/**
 * filter and the spread create new arrays, so sorting doesn't touch the frozen list, where it
 * would throw. Leaving presetRecall out affects only what is offered here: its key still passes
 * the check for learn targets.
 */
export const MIDI_LEARN_TARGET_DEFINITIONS: readonly MidiLearnTargetDefinition[] = Object.freeze(
  [
    ...PERFORMER_PARAMETER_AUTOMATION_DEFINITIONS.filter(
      ({ key }) => key !== PRESET_RECALL_AUTOMATION_DEFINITION.key,
    ),
    CAMERA_ORBIT_XY_MIDI_LEARN_DEFINITION,
  ].sort(compareRemoteControlPresentationOrder),
);

/**
 * The kind follows from the definition alone. When none comes back, as for the combined orbit key,
 * normalizeMapping refuses the mapping.
 */
export function getPerformerAutomationTargetValueKind(key: string): ControlValueKind | null {
  return getParameterAutomationControlValueKind(PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get(key));
}

/**
 * Tells the receiver of a command what to do beyond its key: cameraOrbitAzimuth gives the camera
 * domain with cameraAxis 'azimuth', and presetRecall gives the preset domain with presetAction
 * 'recall'.
 */
export function readEndpointCommandRouting({
  domain,
  axis,
  action,
}: PerformerEndpointDefinition): AutomationRouting {
  // The domain is tested first because the type of action spans both domains. The casts hold as
  // long as endpoints are built by the creators above, which pair each domain with its own
  // actions.
  if (domain === 'preset') return { domain, presetAction: action as PresetAutomationAction };
  return axis ? { domain, cameraAxis: axis } : { domain, cameraAction: action as CameraAutomationAction };
}
