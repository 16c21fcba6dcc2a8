/*
 * Fixes how the output settings treat input that is malformed, out of range or missing. Most cases
 * pass one raw value, often with the previous setting as the fallback, and compare the normalised
 * result. The address tests also write a role into a page address and read or remove it again. The
 * last tests guard the shared defaults against changes made through a copy.
 */
import { expect, test } from 'vitest';
import {
  areDirectDisplayConfigsEqual,
  buildOutputStageUrl,
  createDefaultOutputConfig,
  DEFAULT_DIRECT_DISPLAY_CONFIG,
  DEFAULT_OUTPUT_CONFIG,
  getOutputResolutionPreset,
  getOutputStageRendererFromUrl,
  getOutputStageSinkFromUrl,
  getOutputStageSurfaceFromUrl,
  isDirectDisplayConfigured,
  isOutputSinkEnabled,
  normalizeDirectDisplayConfig,
  normalizeOutputMode,
  normalizeOutputResolutionPreset,
  normalizeOutputSinkList,
  normalizePreviewEnabled,
  normalizeStructureExportTargetHost,
  normalizeStructureExportTargetPort,
  normalizeStructureExportUpdateRate,
} from '#shared';

test('resolutions fall back to full HD', () => {
  // Keys match exactly: 'DCI4K' differs only in case and still falls back, and 'toString' shows
  // that inherited property names are no presets.
  expect(['dci4k', '4k', 'DCI4K', null, 'toString'].map(normalizeOutputResolutionPreset)).toEqual([
    'dci4k',
    '1080p',
    '1080p',
    '1080p',
    '1080p',
  ]);
  expect(getOutputResolutionPreset('2160p')).toEqual({ width: 3840, height: 2160, label: 'UHD 4K · 16:9' });
});

test('the structure export reads a target that can be sent to', () => {
  // Surrounding spaces go and overlong names are cut, while a blank or non-text host keeps the
  // previous one.
  const hosts = ['  synth.local ', 'a'.repeat(300), '   ', 5, undefined];
  expect(hosts.map((host) => normalizeStructureExportTargetHost(host, 'before'))).toEqual([
    'synth.local',
    'a'.repeat(253),
    'before',
    'before',
    'before',
  ]);
  // Numbers lose their fraction and are clamped to 1 through 65535. The empty text and null count
  // as 0 and so end at 1, whereas undefined, infinity and an object are no finite numbers and take
  // the fallback 9000.
  const ports = [9001.7, 0, -5, 70000, ' 9001 ', '', null, undefined, Number.POSITIVE_INFINITY, {}];
  expect(ports.map((port) => normalizeStructureExportTargetPort(port, 9000))).toEqual([
    9001, 1, 1, 65535, 9001, 1, 1, 9000, 9000, 9000,
  ]);
  expect(normalizeStructureExportUpdateRate('60', 15)).toBe(60);
  // 45 is not an accepted rate, so the fallback decides: 15 is taken, but 45 and the text '15' are
  // refused in their turn and give 30. A text is converted only as the value, as '60' above shows.
  expect([15, 45, '15'].map((fallback) => normalizeStructureExportUpdateRate(45, fallback))).toEqual([
    15, 30, 30,
  ]);
});

const off = DEFAULT_DIRECT_DISPLAY_CONFIG;
const onFive = { enabled: true, displayId: 5 };
// Each row gives the new value, the previous setting and the expected result. Enabling needs a
// display, so `enabled: true` over no display stays off, and clearing the display switches it off.
// An unusable id such as 2.5 or '5' keeps the previous display 5, while a negative id is valid.
test.each<[unknown, unknown, boolean, number | null]>([
  [{ displayId: 2 }, off, false, 2],
  [{ enabled: true, displayId: 2 }, off, true, 2],
  [{ enabled: true, displayId: -3 }, 'nothing', true, -3],
  [{ enabled: true }, off, false, null],
  [{ displayId: null }, onFive, false, null],
  [{ displayId: 2.5 }, onFive, true, 5],
  [{ displayId: '5' }, onFive, true, 5],
  [null, onFive, true, 5],
])('%o over %o enables %s on display %s', (value, previous, enabled, displayId) => {
  expect(normalizeDirectDisplayConfig(value, previous)).toEqual({ enabled, displayId });
});

test('a display is configured, and two settings are the same, by both fields', () => {
  expect(
    [onFive, { enabled: true, displayId: null }, null].map((config) => isDirectDisplayConfigured(config)),
  ).toEqual([true, false, false]);
  // Two missing settings are equal, but a missing one differs from the default that is switched
  // off.
  expect([areDirectDisplayConfigsEqual(null, undefined), areDirectDisplayConfigsEqual(null, off)]).toEqual([
    true,
    false,
  ]);
});

test('sinks are known ones, each once', () => {
  expect(normalizeOutputSinkList(['spout', 'ndi', 'spout', 'smoke', 3])).toEqual(['spout', 'ndi']);
  expect(normalizeOutputSinkList('syphon')).toEqual([]);
  expect([isOutputSinkEnabled(['ndi'], 'ndi'), isOutputSinkEnabled(['smoke'], 'smoke')]).toEqual([
    true,
    false,
  ]);
});

test('a stage finds its role in its address', () => {
  // The sink stands twice, and the first one counts; 'wall' is no supported surface and reads as
  // null.
  const address =
    'http://page.test/stage.html?outputSink=spout&outputSink=syphon&outputRenderer=webgl&outputSurface=wall';
  for (const input of [address, new URL(address)]) {
    expect(getOutputStageSinkFromUrl(input)).toBe('spout');
    expect(getOutputStageRendererFromUrl(input)).toBe('webgl');
    expect(getOutputStageSurfaceFromUrl(input)).toBeNull();
  }
  expect(getOutputStageSurfaceFromUrl('http://page.test/?outputSurface=transport')).toBe('transport');
  // A relative address cannot be parsed alone, so its valid sink is not found either.
  expect([getOutputStageSinkFromUrl('stage.html?outputSink=ndi'), getOutputStageSinkFromUrl(null)]).toEqual([
    null,
    null,
  ]);
});

test('a role is written into an address and taken out again', () => {
  const role = {
    sink: 'syphon',
    host: 'authoritative-render-host',
    renderer: 'webgpu',
    surface: 'transport',
  };
  const staged = buildOutputStageUrl('http://page.test/stage.html?lang=en#top', role);
  expect(staged).toBe(
    'http://page.test/stage.html?lang=en&outputSink=syphon&outputHost=authoritative-render-host&outputRenderer=webgpu&outputSurface=transport#top',
  );
  // Roles left out are removed just like the unsupported 'wall', while the page's own query and
  // fragment survive.
  expect(buildOutputStageUrl(staged!, { surface: 'wall' })).toBe('http://page.test/stage.html?lang=en#top');
  expect(buildOutputStageUrl('stage.html', role)).toBeNull();
});

test('a default configuration may be changed without changing the defaults', () => {
  const config = createDefaultOutputConfig();
  expect(config).toEqual(DEFAULT_OUTPUT_CONFIG);
  // Both the list and a nested record are changed, since a shallow copy would share them with the
  // defaults.
  config.enabledSinks.push('ndi');
  config.structureExport.targetPort = 1;
  expect(createDefaultOutputConfig()).toEqual(DEFAULT_OUTPUT_CONFIG);
});

test('the preview is off, and the output transparent, only when that is said exactly', () => {
  expect([false, 'false', 0, null].map(normalizePreviewEnabled)).toEqual([false, true, true, true]);
  expect(['transparent', 'Transparent'].map(normalizeOutputMode)).toEqual(['transparent', 'opaque']);
});
