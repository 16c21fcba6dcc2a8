/*
 * These tests hold the control table to the rules that its readers rely on, going through the
 * engine's public entry rather than the table's own module. One lookup by key is built when the
 * module loads and is shared by several tests, which only read from it. The first tests walk the
 * whole table for invariants, the next ones pin sidebar order, group order and scopes, and the
 * last ones call the functions that build definitions, defaults and live values. No test depends
 * on another having run.
 */
import { expect, test } from 'vitest';
import {
  CONTROL_DEFINITIONS,
  type ControlDeclaration,
  compareControlOrder,
  getControlDefinitionsForMethod,
  getDefaultControlValues,
  getGroupControlDefinitions,
  listControlGroups,
  readLiveControlValues,
  SHARED_CONTROL_SURFACES,
  withControlGroup,
} from '#engine';

/**
 * A Map keeps one entry per key, so two rows with the same key would leave it smaller than the
 * table. The keys are widened to string because visibleWhen names its control by a plain string.
 */
const byKey = new Map(CONTROL_DEFINITIONS.map((definition) => [definition.key as string, definition]));

test('every control is sound by itself and beside the others', () => {
  expect(byKey.size).toBe(CONTROL_DEFINITIONS.length);
  // The key is passed as the message of the assertions below, so that a failure inside the loop
  // names the control it concerns.
  for (const { key, label, title, defaultValue, binding, visibleWhen } of CONTROL_DEFINITIONS) {
    expect(title, key).not.toBe(label);
    // The default has to be a stored value, not a label: for colorMode the candidates are 'static'
    // and 'spectral', while 'Static' would fail.
    if (binding?.options) expect(Object.values(binding.options), key).toContain(defaultValue);
    // Six lowercase hex digits are the one accepted form, so '#fff' and '#FFFFFF' both fail.
    if (binding?.view === 'color') expect(defaultValue, key).toMatch(/^#[0-9a-f]{6}$/);
    // A step marks a numeric range, which makes the cast below sound. Both ends are inclusive, so
    // a default may sit exactly on min or max, and a step without both bounds fails too.
    if (binding?.step) {
      expect(binding.min, key).toBeLessThanOrEqual(defaultValue as number);
      expect(binding.max, key).toBeGreaterThanOrEqual(defaultValue as number);
    }
    // The condition must be one that can come true. customTargetFps waits for renderQualityPreset
    // to be 'custom', which is among 'auto', 'custom' and 'max-quality'. A misspelt key, or a
    // control without options, falls back to an empty list and fails.
    if (visibleWhen) {
      expect(Object.values(byKey.get(visibleWhen.key)?.binding?.options ?? {}), key).toContain(
        visibleWhen.value,
      );
    }
  }
});

test('controls that outside controllers may set have a place of their own', () => {
  // Being live isn't enough: smaaEnabled is live but publicReferenceHidden, so it drops out here
  // and may go without a controlOrder.
  const automatable = CONTROL_DEFINITIONS.filter(
    ({ status, sidebarHidden, publicReferenceHidden }) =>
      status === 'live' && !sidebarHidden && !publicReferenceHidden,
  );
  // The order within a group is unique only together with the group's own: boundaryMode gives
  // '30/10' and colorMode '40/10', which are different places.
  const places = automatable.map(({ groupOrder, controlOrder }) => `${groupOrder}/${controlOrder}`);
  // The Set drops repeats but keeps the sequence, so the two lists are equal only if no place
  // occurs twice.
  expect(places).toEqual([...new Set(places)]);
  // A single control without an order would still pass as unique, with a place ending in
  // 'undefined', so the number itself is checked as well.
  expect(automatable.every(({ controlOrder }) => Number.isFinite(controlOrder))).toBe(true);
});

// Each row pairs a group title with its visible keys in sidebar order. That order follows
// controlOrder, not the table: colorMode (10) precedes volumeColor (20) although its row comes
// later. Diagnostics rows have no controlOrder and keep their table order. Controls with
// sidebarHidden, such as cavityGeometry and backgroundColor, are left out, so adding, hiding or
// reordering a visible control means changing this list.
test.each([
  ['Input settings', ''],
  ['Performance', 'renderQualityPreset customTargetFps performanceHudEnabled'],
  ['Volume', 'volumeShape boundaryMode densityGain laserDeflectionGain raymarchSteps'],
  [
    'Appearance',
    'colorMode volumeColor surfaceColor spectralChroma holographicIntensity holographicFresnelPower bloomEnabled bloomStrength bloomRadius bloomThreshold outputBackgroundColor',
  ],
  ['Motion', 'rotationMode rotationSpeed motionAmount patternPersistenceSeconds'],
  ['Logo', 'idleLogoIntensity idleLogoSize idleLogoColor idleLogoRotationMode idleLogoRotationSpeed'],
  ['PresetsArea', ''],
  [
    'Diagnostics',
    'traaEnabled smaaEnabled auditEnabled freezeModeSlots forceWebGLFallbackTest suppressPlaybackTelemetry injectTestTone testToneHz testToneSignal testToneAmplitude logEveryFrames',
  ],
  ['appearance', ''],
])('the sidebar lists under %s: %s', (title, keys) => {
  expect(
    getGroupControlDefinitions(title)
      .map(({ key }) => key)
      .join(' '),
  ).toBe(keys);
});

test('groups come in their order, and only scoped ones carry a scope', () => {
  // A group with a scope appears as that scope and one without as its id, so a single list checks
  // both. The orders run 10, 15, 30, 40, 50, 70, 75, 80, which puts input and performance first
  // and diagnostics last.
  expect(listControlGroups().map(({ id, presetScope }) => presetScope ?? id)).toEqual([
    'device',
    'device',
    'volume',
    'appearance',
    'motion',
    'logo',
    'presetsArea',
    'device',
  ]);
});

test('a control takes the scope that is nearest to it', () => {
  // The four keys cover the three ways to a scope. raymarchSteps and cameraLocked declare 'device'
  // themselves in groups that have none, echoCancellation inherits it from its group, and
  // bloomRadius finds neither and falls back to 'look'.
  const scopes = ['raymarchSteps', 'bloomRadius', 'echoCancellation', 'cameraLocked'].map(
    (key) => byKey.get(key)?.presetScope,
  );
  expect(scopes).toEqual(['device', 'look', 'device', 'device']);
});

test('surfaces that were put together elsewhere are refused by name', () => {
  const group = { title: 'Volume', order: 30, expanded: false };
  const definition = byKey.get('densityGain') as ControlDeclaration;
  // The spread makes a new array with the same two names. Surfaces are compared by identity, so
  // equal contents don't help and the copy is refused.
  expect(() => withControlGroup({ ...definition, surfaces: [...SHARED_CONTROL_SURFACES] }, group)).toThrow(
    new TypeError('[Tessel controls] densityGain must declare one canonical product-surface set'),
  );
  // Even a missing definition has to end in the readable message, not in a failed property read.
  expect(() => withControlGroup(undefined as unknown as ControlDeclaration, group)).toThrow(
    /Unknown control/,
  );
});

test('defaults are handed out as a record of their own', () => {
  const changed = getDefaultControlValues();
  // Were the record shared, this write would show up in the next call as 16 instead of 70.
  changed.raymarchSteps = 16;
  expect(getDefaultControlValues()).toMatchObject({ raymarchSteps: 70, patternPersistenceSeconds: 0.4 });
});

test('a show takes live values only, its profile in a form that exists', () => {
  // The input carries two values that must not pass as they are: a profile that is not among the
  // options, and a diagnostic that is debug-only.
  const values = readLiveControlValues(
    { ...getDefaultControlValues(), renderQualityPreset: 'none', auditEnabled: true },
    CONTROL_DEFINITIONS,
  );
  // Selection goes by status, not by visibility: smaaEnabled is in the Diagnostics group and
  // cameraLocked is hidden from the sidebar, yet both are live and are kept.
  expect(values).toMatchObject({
    renderQualityPreset: 'max-quality',
    smaaEnabled: true,
    cameraLocked: false,
  });
  // toMatchObject ignores additional keys, so the absence of the diagnostic needs an assertion of
  // its own.
  expect(values).not.toHaveProperty('auditEnabled');
});

test('queries that match nothing are empty, and controls without an order come last', () => {
  // 'volume' is a name in METHOD_SCOPES, not a method that any control lists, so nothing matches.
  // Without an argument nothing is filtered, and hidden and debug-only controls count too.
  expect(getControlDefinitionsForMethod('volume')).toEqual([]);
  expect(getControlDefinitionsForMethod()).toHaveLength(CONTROL_DEFINITIONS.length);
  // 150 is the highest controlOrder in the table, and a control without one still sorts after it.
  expect(compareControlOrder({ controlOrder: 150 }, {})).toBeLessThan(0);
});
