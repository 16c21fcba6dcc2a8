/*
 * Turns settings of unknown shape into a complete, valid automation configuration by merging them
 * over a previous one. The main normalizer hands the OSC and MIDI sections to their own
 * normalizers, which build on small readers for text, numbers, flags and lists, and then derives
 * the overall switch from both. Nothing is changed in place: each call builds a new object, and
 * the frozen defaults stand in where no previous configuration is given. A missing field keeps its
 * previous value, but an unusable one may fall back to the previous value, the default or null,
 * depending on the field.
 */
import {
  clamp,
  isRecord,
  type MidiColorComponent,
  PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS,
  readNumber,
} from '#engine';
import { type AutomationPersistMode, normalizePersistMode } from './automationCommand';
import {
  canonicalizeParameterAutomationMidiMappings,
  type ParameterAutomationMidiMapping,
} from './midiMappings';
import {
  getPerformerAutomationTargetValueKind,
  PERFORMER_AUTOMATION_DEFINITION_BY_KEY,
} from './performerEndpoints';

/** How a controller takes over a value that it doesn't stand at: at once, or when it gets there. */
export const PARAMETER_AUTOMATION_MIDI_TAKEOVER_MODES = Object.freeze({ jump: 'jump', pickup: 'pickup' });
export type MidiTakeoverMode = keyof typeof PARAMETER_AUTOMATION_MIDI_TAKEOVER_MODES;

/** OSC input, and the controller that gets every value back. */
export interface ParameterAutomationOscConfig {
  readonly enabled: boolean;
  /**
   * After normalizing, one of LOCAL_OSC_HOSTS.
   */
  readonly listenHost: string;
  readonly listenPort: number;
  readonly advertiseOnLocalNetwork: boolean;
  /**
   * Independent of enabled: switching the input off leaves this flag as it was.
   */
  readonly outputEnabled: boolean;
  /**
   * Unlike listenHost, this may be any text that isn't blank.
   */
  readonly outputHost: string;
  readonly outputPort: number;
}

/** A target that waits for the next controller to move. */
export interface ParameterAutomationLearnTarget {
  /**
   * After normalizing, a key of AUTOMATABLE_KEY_SET.
   */
  readonly key: string;
  /**
   * Set only for colour targets, with 'hue' where none was given.
   */
  readonly colorComponent?: MidiColorComponent;
  /** Only a controller that goes some way counts, as one axis of a pad does. */
  readonly captureMode?: 'movement';
  /** The controllers of these targets don't count. */
  readonly excludeMappedKeys?: readonly string[];
}

export interface ParameterAutomationMidiConfig {
  readonly enabled: boolean;
  readonly selectedInputId: string | null;
  /** Null sends nothing back. */
  readonly selectedOutputId: string | null;
  readonly takeoverMode: MidiTakeoverMode;
  /** A Program Change recalls the preset in its slot. */
  readonly presetProgramChange: boolean;
  /** The first one is learned next. */
  readonly learnTargets: readonly ParameterAutomationLearnTarget[];
  /**
   * A change replaces the list as a whole; entries aren't merged one by one.
   */
  readonly mappings: readonly ParameterAutomationMidiMapping[];
}

/** The user's settings for everything that plays Tessel from outside, as they are stored. */
export interface ParameterAutomationConfig {
  /** Whether any input is on. Setting it to false switches them all off. */
  readonly enabled: boolean;
  readonly persistMode: AutomationPersistMode;
  /** How often at most a control follows OSC. */
  readonly maxDispatchHz: number;
  readonly osc: ParameterAutomationOscConfig;
  readonly midi: ParameterAutomationMidiConfig;
}

/** A change to the settings: what it doesn't name stays. */
export interface ParameterAutomationConfigPatch
  extends Partial<Omit<ParameterAutomationConfig, 'osc' | 'midi'>> {
  /**
   * Partial again, so a single field of a section can be changed without repeating its neighbours.
   */
  readonly osc?: Partial<ParameterAutomationOscConfig>;
  readonly midi?: Partial<ParameterAutomationMidiConfig>;
}

/**
 * The sections and lists are frozen as well, because Object.freeze reaches only one level and this
 * object is shared as the starting point of merges.
 */
export const DEFAULT_PARAMETER_AUTOMATION_CONFIG: ParameterAutomationConfig = Object.freeze({
  enabled: false,
  persistMode: 'none',
  maxDispatchHz: 120,
  osc: Object.freeze({
    enabled: false,
    listenHost: '127.0.0.1',
    listenPort: 9001,
    advertiseOnLocalNetwork: false,
    outputEnabled: false,
    outputHost: '127.0.0.1',
    outputPort: 9003,
  }),
  midi: Object.freeze({
    enabled: false,
    selectedInputId: null,
    selectedOutputId: null,
    takeoverMode: 'jump',
    presetProgramChange: false,
    learnTargets: Object.freeze([]),
    mappings: Object.freeze([]),
  }),
});

export const LOCAL_OSC_HOSTS: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost']);
/**
 * Covers the camera and preset endpoints as well as the controls, but not the combined orbit key,
 * which has no definition of its own.
 */
export const AUTOMATABLE_KEY_SET: ReadonlySet<string> = new Set(
  PERFORMER_AUTOMATION_DEFINITION_BY_KEY.keys(),
);

type Fields = Readonly<Record<string, unknown>>;

const HIGHEST_PORT = 65535;
const DEFAULT_OSC = DEFAULT_PARAMETER_AUTOMATION_CONFIG.osc;

/**
 * Gives later code an object to read from, so that null or a number in place of a section counts
 * as a change that names nothing.
 */
const readRecord = (value: unknown): Fields => (isRecord(value) ? value : {});
/**
 * Takes real booleans only: 'yes' or 1 gives the fallback.
 */
const readBoolean = (value: unknown, fallback: boolean) => (typeof value === 'boolean' ? value : fallback);
/**
 * Blank text becomes null, which lets callers chain a fallback with ??.
 */
const readText = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null;
const readList = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

/**
 * Rounds first and clamps after, so '9200.5' becomes 9201 and 70000 becomes 65535 as a port. The
 * fallback is for values that aren't finite numbers and is returned unclamped, so it must lie in
 * the range itself.
 */
export function clampInteger(value: unknown, min: number, max: number, fallback: number): number {
  const number = readNumber(value);
  return Number.isFinite(number) ? clamp(Math.round(number), min, max) : fallback;
}

export function normalizeColorComponent(value: unknown, fallback: MidiColorComponent): MidiColorComponent {
  const text = readText(value);
  return PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS.find((component) => component === text) ?? fallback;
}

/**
 * An unusable enabled flag keeps its previous value, but an unusable outputEnabled turns the
 * output off.
 */
export function normalizeOscConfig(
  next: unknown,
  previous: ParameterAutomationOscConfig,
): ParameterAutomationOscConfig {
  const given = readRecord(next);
  /** A field under its own name, under the one it had in older settings, or as it was. */
  const readOutput = (field: 'outputEnabled' | 'outputHost' | 'outputPort') => {
    // The current name comes first and wins if both are there. hasOwn counts a field as named even
    // if it holds null, so an outputHost of null gives the default host rather than the previous
    // one.
    const name = [field, field.replace('output', 'feedback')].find((known) => Object.hasOwn(given, known));
    return name === undefined ? previous[field] : given[name];
  };
  // Blank text keeps the previous host here, whereas a blank outputHost goes to the default.
  const listenHost = readText(given.listenHost) ?? previous.listenHost;
  return {
    enabled: readBoolean(given.enabled, previous.enabled),
    listenHost: LOCAL_OSC_HOSTS.has(listenHost) ? listenHost : DEFAULT_OSC.listenHost,
    listenPort: clampInteger(
      given.listenPort ?? previous.listenPort,
      1,
      HIGHEST_PORT,
      DEFAULT_OSC.listenPort,
    ),
    advertiseOnLocalNetwork: readBoolean(given.advertiseOnLocalNetwork, previous.advertiseOnLocalNetwork),
    outputEnabled: readBoolean(readOutput('outputEnabled'), false),
    outputHost: readText(readOutput('outputHost')) ?? DEFAULT_OSC.outputHost,
    outputPort: clampInteger(readOutput('outputPort'), 1, HIGHEST_PORT, DEFAULT_OSC.outputPort),
  };
}

/**
 * Returns null for a mapping that can't be used, and callers filter those out. A missing inputId
 * becomes null, and a channel that isn't a number becomes 1.
 */
export function normalizeMapping(value: unknown): ParameterAutomationMidiMapping | null {
  const { inputId, channel, controller, key: givenKey, colorComponent, ...given } = readRecord(value);
  const key = readText(givenKey) ?? '';
  // The kind comes from the target's definition, never from the given mode: densityGain stored as
  // 'enum' is read back as 'scalar'.
  const mode = getPerformerAutomationTargetValueKind(key);
  // Checked rather than clamped, since turning 128 into 127 would bind a different controller.
  // Text such as '10' is refused too.
  const isController =
    Number.isInteger(controller) && (controller as number) >= 0 && (controller as number) <= 127;
  if (!mode || !isController) return null;
  // Optional fields are left out rather than set to undefined. Number.isFinite doesn't convert, so
  // a min given as text is dropped, and min and max aren't limited to the control's range here.
  return {
    inputId: readText(inputId),
    channel: clampInteger(channel, 1, 16, 1),
    controller: controller as number,
    key,
    mode,
    ...(mode === 'color' && { colorComponent: normalizeColorComponent(colorComponent, 'hue') }),
    ...(Number.isFinite(given.min) && { min: given.min as number }),
    ...(Number.isFinite(given.max) && { max: given.max as number }),
    ...(Number.isFinite(given.threshold) && { threshold: clampInteger(given.threshold, 0, 127, 64) }),
  };
}

/**
 * Returns null for an unknown key. The list of excluded keys survives only together with
 * captureMode 'movement'.
 */
export function normalizeLearnTarget(value: unknown): ParameterAutomationLearnTarget | null {
  const given = readRecord(value);
  const key = readText(given.key) ?? '';
  if (!AUTOMATABLE_KEY_SET.has(key)) return null;
  // Trimming comes before the Set below, so ' densityGain ' and 'densityGain' end up as one entry.
  const excluded = readList(given.excludeMappedKeys)
    .map(readText)
    .filter((excludedKey) => excludedKey !== null && AUTOMATABLE_KEY_SET.has(excludedKey)) as string[];
  return {
    key,
    ...(getPerformerAutomationTargetValueKind(key) === 'color' && {
      colorComponent: normalizeColorComponent(given.colorComponent, 'hue'),
    }),
    ...(given.captureMode === 'movement' && {
      captureMode: 'movement',
      ...(Array.isArray(given.excludeMappedKeys) && { excludeMappedKeys: [...new Set(excluded)] }),
    }),
  };
}

/**
 * Picks one source for the list: learnTargets, then the older single target, then the previous
 * list. Whichever it is, its entries are normalized again and unknown ones dropped, with their
 * order kept.
 */
export function normalizeLearnTargets(
  next: unknown,
  previous: Pick<ParameterAutomationMidiConfig, 'learnTargets'>,
): ParameterAutomationLearnTarget[] {
  const given = readRecord(next);
  let targets: readonly unknown[] = previous.learnTargets;
  // A learnTargets that is there but no list, such as null, empties the list instead of keeping
  // the previous one.
  if (Object.hasOwn(given, 'learnTargets')) targets = readList(given.learnTargets);
  // Older settings knew one target at a time.
  else if (Object.hasOwn(given, 'learnTargetKey') || Object.hasOwn(given, 'learnTargetComponent')) {
    // A learnTargetKey of null makes an entry that is filtered out below, which ends learning.
    targets = [{ key: given.learnTargetKey, colorComponent: given.learnTargetComponent }];
  }
  return targets.map(normalizeLearnTarget).filter((target) => target !== null);
}

export function normalizeMidiConfig(
  next: unknown,
  previous: ParameterAutomationMidiConfig,
): ParameterAutomationMidiConfig {
  const given = readRecord(next);
  // Naming a port with null or blank text clears the choice; leaving the field out keeps it.
  const readPortId = (field: 'selectedInputId' | 'selectedOutputId') =>
    Object.hasOwn(given, field) ? readText(given[field]) : previous[field];
  // Any feedbackEnabled other than true clears the output port, even if the same change selects
  // one.
  const feedbackOff = Object.hasOwn(given, 'feedbackEnabled') && given.feedbackEnabled !== true;
  // An unreadable mode falls to 'jump' below and not to the previous mode, so 'Pickup' with a
  // capital undoes a stored 'pickup'.
  const takeoverMode = Object.hasOwn(given, 'takeoverMode')
    ? readText(given.takeoverMode)
    : previous.takeoverMode;
  // An empty list clears the mappings, while null or any other value that is no list keeps them.
  const mappings = Array.isArray(given.mappings) ? given.mappings : previous.mappings;
  return {
    enabled: readBoolean(given.enabled, previous.enabled),
    selectedInputId: readPortId('selectedInputId'),
    selectedOutputId: feedbackOff ? null : readPortId('selectedOutputId'),
    takeoverMode: takeoverMode === 'pickup' ? 'pickup' : 'jump',
    presetProgramChange: readBoolean(given.presetProgramChange, previous.presetProgramChange),
    learnTargets: normalizeLearnTargets(given, previous),
    mappings: canonicalizeParameterAutomationMidiMappings(
      mappings.map(normalizeMapping).filter((mapping) => mapping !== null),
    ),
  };
}

/** The settings with a change of any origin merged in: what it doesn't name stays, what makes no sense falls back. */
export function normalizeParameterAutomationConfig(
  next: unknown = {},
  previous: ParameterAutomationConfig = DEFAULT_PARAMETER_AUTOMATION_CONFIG,
): ParameterAutomationConfig {
  const given = readRecord(next);
  // Only a literal false counts. A change of enabled to true starts nothing by itself; a section
  // has to be enabled.
  const mayRun = given.enabled !== false;
  const oscConfig = normalizeOscConfig(given.osc, previous.osc);
  const midiConfig = normalizeMidiConfig(given.midi, previous.midi);
  // The switch-off is written into both sections, so a later change of enabled to true doesn't
  // bring them back.
  const osc = { ...oscConfig, enabled: mayRun && oscConfig.enabled };
  const midi = { ...midiConfig, enabled: mayRun && midiConfig.enabled };
  // enabled is computed from the sections and so can't contradict them. A maxDispatchHz of null
  // keeps the previous rate, 59.5 becomes 60 and 1000 becomes 240.
  return {
    enabled: osc.enabled || midi.enabled,
    persistMode: normalizePersistMode(given.persistMode, previous.persistMode),
    maxDispatchHz: clampInteger(given.maxDispatchHz ?? previous.maxDispatchHz, 1, 240, 120),
    osc,
    midi,
  };
}
