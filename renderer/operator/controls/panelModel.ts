import {
  CONTROL_STATUSES,
  type ControlBinding,
  type ControlDefinition,
  type ControlKey,
  type ControlSurface,
  type ControlValue,
  type ControlValues,
  getDefaultControlValues,
  getGroupControlDefinitions,
  isControlSurface,
  listControlGroups,
} from '#engine';

export const CONTROLS_DOCK_WIDTH = 'min(19.5rem, calc(100vw - 2.4rem))';

type ChangeControl = (key: ControlKey, value: ControlValue) => void;

/** A setting that the sidebar shows among the controls although its value lives elsewhere. */
interface PanelOnlyControl {
  readonly key: string;
  readonly label: string;
  readonly title: string;
  readonly defaultValue: ControlValue;
  readonly binding: Omit<ControlBinding, 'view'> & { readonly view?: ControlBinding['view'] | 'toggle' };
  readonly pinnedPlacement?: ControlDefinition['pinnedPlacement'];
  getValue(controlsState: Readonly<ControlValues>): ControlValue;
  applyChange(value: ControlValue, controlsState: Readonly<ControlValues>, onChange: ChangeControl): void;
}

export type PanelControl = ControlDefinition<ControlKey> | PanelOnlyControl;

/** One folder of the sidebar, its controls in the order in which they are read. */
export interface ControlFolderGroup {
  readonly id: string;
  readonly title: string;
  readonly expanded: boolean;
  readonly controls: readonly PanelControl[];
}

/** What the sidebar shows of the controls, for one surface and the values as they stand. */
export interface ControlsPanelModel {
  readonly folderGroups: readonly ControlFolderGroup[];
  /** Controls that stand beside the presets instead of in a folder. */
  readonly presetsAreaControls: readonly PanelControl[];
}

const PRESETS_AREA_GROUP_ID = 'presetsArea';
const PRESETS_AREA_CONTROL_KEYS: readonly string[] = [];
const DIAGNOSTICS_GROUP_ID = 'diagnostics';

interface ControlGroupsOptions {
  controlsState: Readonly<ControlValues> | null;
  /** Shows the diagnostics of development builds. */
  devtoolsEnabled: boolean;
  surface: ControlSurface;
  method?: string;
  /** Diagnostics that are shown all the same. */
  operatorControlKeys?: readonly string[];
  hiddenControlKeys?: readonly string[];
}

const toKeySet = (keys: unknown): ReadonlySet<unknown> =>
  new Set(Array.isArray(keys) ? keys.filter((key) => typeof key === 'string') : []);

function isControlVisibleInState({ visibleWhen }: ControlDefinition, state: Readonly<ControlValues>) {
  if (!visibleWhen) return true;
  const value = state[visibleWhen.key as ControlKey];
  const wanted = visibleWhen.value;
  return Array.isArray(wanted) ? wanted.includes(value) : value === wanted;
}

/** Every folder of the schema with the controls that show now, empty folders included. */
function buildControlGroups({
  controlsState,
  devtoolsEnabled,
  surface,
  method = 'raymarch',
  operatorControlKeys = [],
  hiddenControlKeys = [],
}: ControlGroupsOptions): ControlFolderGroup[] {
  const state = controlsState ?? getDefaultControlValues();
  const operatorKeys = toKeySet(operatorControlKeys);
  const hiddenKeys = toKeySet(hiddenControlKeys);
  const shows = (definition: ControlDefinition) =>
    definition.surfaces.includes(surface) &&
    !hiddenKeys.has(definition.key) &&
    isControlVisibleInState(definition, state) &&
    (definition.status === CONTROL_STATUSES.live || devtoolsEnabled || operatorKeys.has(definition.key));
  return listControlGroups().map(({ id, title, expanded }) => ({
    id,
    title,
    expanded,
    controls: getGroupControlDefinitions(title, method).filter(shows),
  }));
}

/** Lifts the presets' own controls out of their folders, and leaves out folders without any. */
function splitPresetsAreaControls(groups: readonly ControlFolderGroup[]): ControlsPanelModel {
  const byKey = new Map(groups.flatMap(({ controls }) => controls.map((control) => [control.key, control])));
  return {
    presetsAreaControls: PRESETS_AREA_CONTROL_KEYS.map((key) => byKey.get(key)).filter(
      (control) => control !== undefined,
    ),
    folderGroups: groups
      .filter(({ id }) => id !== PRESETS_AREA_GROUP_ID)
      .map((group) => ({
        ...group,
        controls: group.controls.filter(({ key }) => !PRESETS_AREA_CONTROL_KEYS.includes(key)),
      }))
      .filter(({ controls }) => controls.length > 0),
  };
}

function createInterfaceGroup(
  showUiInFullscreen: boolean,
  onChange: (value: boolean) => void,
): ControlFolderGroup {
  return {
    id: 'interface',
    title: 'Interface',
    expanded: false,
    controls: [
      {
        key: 'showUiInFullscreen',
        label: 'Show controls in fullscreen',
        title: 'Press F to enter or exit fullscreen.',
        defaultValue: false,
        binding: { view: 'toggle' },
        getValue: () => showUiInFullscreen === true,
        applyChange: (value) => onChange(Boolean(value)),
      },
    ],
  };
}

export function buildControlsPanelModel({
  showUiInFullscreen = false,
  onShowUiInFullscreenChange,
  ...options
}: ControlGroupsOptions & {
  showUiInFullscreen?: boolean;
  onShowUiInFullscreenChange?: ((value: boolean) => void) | null;
}): ControlsPanelModel {
  if (!isControlSurface(options.surface)) {
    throw new TypeError(`[Tessel controls] Unknown surface: ${options.surface}`);
  }
  const groups = buildControlGroups(options);
  if (typeof onShowUiInFullscreenChange === 'function') {
    groups.push(createInterfaceGroup(showUiInFullscreen, onShowUiInFullscreenChange));
  }
  // What few people need stands last.
  const isDiagnostics = ({ id }: ControlFolderGroup) => id === DIAGNOSTICS_GROUP_ID;
  return splitPresetsAreaControls([
    ...groups.filter((group) => !isDiagnostics(group)),
    ...groups.filter(isDiagnostics),
  ]);
}

export function readPanelControlValue(
  entry: PanelControl,
  controlsState: Readonly<ControlValues>,
): ControlValue {
  return 'getValue' in entry ? entry.getValue(controlsState) : controlsState[entry.key];
}

export function applyPanelControlChange(
  entry: PanelControl,
  value: ControlValue,
  controlsState: Readonly<ControlValues>,
  onChange: ChangeControl,
): void {
  if ('applyChange' in entry) entry.applyChange(value, controlsState, onChange);
  else onChange(entry.key, value);
}
