import { table } from '../table';
import { VISUALIZATION_METHODS, type VisualizationMethod } from './visualizationMethod';

/** A live control is in normal use; a debug-only one is a developer's diagnostic that is never stored or sent. */
export const CONTROL_STATUSES = Object.freeze({ live: 'live', debugOnly: 'debug-only' });
type ControlStatus = (typeof CONTROL_STATUSES)[keyof typeof CONTROL_STATUSES];

/** Whether a value belongs to the look, and travels with presets, or to this machine, and stays. */
export const CONTROL_PRESET_SCOPES = Object.freeze({ look: 'look', device: 'device' });
type ControlPresetScope = (typeof CONTROL_PRESET_SCOPES)[keyof typeof CONTROL_PRESET_SCOPES];

/** The two sides of the product on which a control may exist. */
export const CONTROL_SURFACES = Object.freeze({ listener: 'listener', performer: 'performer' });
export type ControlSurface = (typeof CONTROL_SURFACES)[keyof typeof CONTROL_SURFACES];

export const SHARED_CONTROL_SURFACES: readonly ControlSurface[] = Object.freeze(['listener', 'performer']);
export const LISTENER_CONTROL_SURFACES: readonly ControlSurface[] = Object.freeze(['listener']);
export const PERFORMER_CONTROL_SURFACES: readonly ControlSurface[] = Object.freeze(['performer']);

const CANONICAL_SURFACE_SETS: readonly unknown[] = [
  SHARED_CONTROL_SURFACES,
  LISTENER_CONTROL_SURFACES,
  PERFORMER_CONTROL_SURFACES,
];

export function isControlSurface(surface: unknown): surface is ControlSurface {
  return surface === 'listener' || surface === 'performer';
}

/** Only the three lists themselves count, so no control can be declared for a combination that doesn't exist. */
export function isCanonicalControlSurfaceSet(surfaces: unknown): surfaces is readonly ControlSurface[] {
  return CANONICAL_SURFACE_SETS.includes(surfaces);
}

export const ALL_METHODS: readonly VisualizationMethod[] = Object.freeze(
  Object.values(VISUALIZATION_METHODS),
);

/** To which visualization methods a control applies. */
export const METHOD_SCOPES = table({
  shared: ALL_METHODS,
  volume: ALL_METHODS,
  raymarchOnly: Object.freeze([VISUALIZATION_METHODS.raymarch]) as readonly VisualizationMethod[],
});

export function methodsFor(scope: keyof typeof METHOD_SCOPES): readonly VisualizationMethod[] {
  return METHOD_SCOPES[scope];
}

/** Bounds of the bloom controls, which the renderer's bloom pass holds its effective values to as well. */
export const BLOOM_ENHANCER_LIMITS = table({ maximumStrength: 3, maximumRadius: 1, minimumThreshold: 0 });

/** A folder of the controls sidebar; its order sorts the folders. */
export interface ControlGroup {
  readonly title: string;
  readonly order: number;
  readonly expanded: boolean;
  /** The scope of its controls, where they declare none themselves. */
  readonly presetScope?: ControlPresetScope;
}

export const CONTROL_GROUPS = table({
  input: table<ControlGroup>({ title: 'Input settings', order: 10, expanded: false, presetScope: 'device' }),
  performance: table<ControlGroup>({
    title: 'Performance',
    order: 15,
    expanded: false,
    presetScope: 'device',
  }),
  volume: table<ControlGroup>({ title: 'Volume', order: 30, expanded: false }),
  appearance: table<ControlGroup>({ title: 'Appearance', order: 40, expanded: false }),
  motion: table<ControlGroup>({ title: 'Motion', order: 50, expanded: false }),
  logo: table<ControlGroup>({ title: 'Logo', order: 70, expanded: false }),
  presetsArea: table<ControlGroup>({ title: 'PresetsArea', order: 75, expanded: false }),
  diagnostics: table<ControlGroup>({
    title: 'Diagnostics',
    order: 80,
    expanded: false,
    presetScope: 'device',
  }),
});
export type ControlGroupId = keyof typeof CONTROL_GROUPS;

export type ControlValue = boolean | number | string;

/** How a value is bounded and presented: a range, a choice (label to stored value), or a colour. */
export interface ControlBinding {
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
  readonly options?: Readonly<Record<string, string>>;
  readonly view?: 'color' | 'segmented';
}

/** One control as its author declares it: what it holds, how it is shown and where it exists. */
export interface ControlDeclaration<Key extends string = string> {
  /** The name under which the value is held, stored, sent and automated. */
  readonly key: Key;
  readonly surfaces: readonly ControlSurface[];
  readonly presetScope?: ControlPresetScope;
  readonly label: string;
  /** The help text. */
  readonly title: string;
  /** Its type is the type of every value that the control holds. */
  readonly defaultValue: ControlValue;
  readonly methods: readonly VisualizationMethod[];
  /** Absent for a toggle. */
  readonly binding?: ControlBinding;
  readonly status: ControlStatus;
  /** Shown only while the named control holds this value, or one of these. */
  readonly visibleWhen?: { readonly key: string; readonly value: ControlValue | readonly ControlValue[] };
  readonly sidebarHidden?: boolean;
  /** Not offered to outside controllers. */
  readonly publicReferenceHidden?: boolean;
  readonly pinnedPlacement?: 'section-header';
  /** The place within the group; controls without one come last. */
  readonly controlOrder?: number;
  /** A reason keeps an otherwise automatable control away from outside controllers. */
  readonly remoteControl?: { readonly excludedReason: string };
}

/** One user-facing control, joined to its group: everything that any page or process knows about it. */
export interface ControlDefinition<Key extends string = string> extends ControlDeclaration<Key> {
  readonly folder: string;
  readonly group: string;
  readonly groupOrder: number;
  readonly groupExpanded: boolean;
  readonly presetScope: ControlPresetScope;
}

export function withControlGroup<Key extends string>(
  definition: ControlDeclaration<Key>,
  group: ControlGroup,
): ControlDefinition<Key> {
  if (!isCanonicalControlSurfaceSet(definition?.surfaces)) {
    throw new TypeError(
      `[Tessel controls] ${definition?.key ?? 'Unknown control'} must declare one canonical product-surface set`,
    );
  }
  return {
    ...definition,
    folder: group.title,
    group: group.title,
    groupOrder: group.order,
    groupExpanded: group.expanded,
    presetScope: definition.presetScope ?? group.presetScope ?? CONTROL_PRESET_SCOPES.look,
  };
}
