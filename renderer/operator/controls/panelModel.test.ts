import { expect, test } from 'vitest';
import { type ControlValues, getDefaultControlValues } from '#engine';
import { buildControlsPanelModel } from './panelModel';

type Options = Partial<Parameters<typeof buildControlsPanelModel>[0]>;

/** The folders as a person reads them: "Title: Label, Label". */
function readFolders(state: Partial<ControlValues> = {}, options: Options = {}) {
  const model = buildControlsPanelModel({
    controlsState: { ...getDefaultControlValues(), ...state },
    devtoolsEnabled: false,
    surface: 'listener',
    onShowUiInFullscreenChange: () => {},
    ...options,
  });
  return model.folderGroups.map(
    ({ title, controls }) => `${title}: ${controls.map(({ label }) => label).join(', ')}`,
  );
}

test('the listener finds the look and the machine in seven folders', () => {
  expect(readFolders()).toEqual([
    'Performance: Profile, HUD',
    'Volume: Shape, Boundary, Material Density, Laser Bending, Max Samples',
    'Appearance: Color Mode, Spectral Chroma, Caustic Strength, Laser Focus, Bloom, Bloom Strength, Bloom Radius, Bloom Threshold, Background Color',
    'Motion: Rotation Mode, Audio Rotation Amount, Pattern Persistence',
    'Logo: Logo Intensity, Logo Size, Logo Color, Logo Rotation, Logo Rotation Speed',
    'Interface: Show controls in fullscreen',
    'Diagnostics: SMAA',
  ]);
});

test('controls appear with the mode that they belong to', () => {
  const folders = readFolders({ renderQualityPreset: 'custom', colorMode: 'static', rotationMode: 'manual' });
  expect(folders[0]).toBe('Performance: Profile, Target FPS, HUD');
  expect(folders[2]).toContain('Volume Color, Caustic Color');
  expect(folders[2]).not.toContain('Spectral Chroma');
  expect(folders[3]).toContain('Manual Spin Speed');
});

test('surfaces, diagnostics and hidden controls', () => {
  const performer = readFolders({}, { surface: 'performer', operatorControlKeys: ['auditEnabled'] });
  expect(performer[2]).not.toContain('Background Color');
  expect(performer.at(-1)).toBe('Diagnostics: SMAA, Capture Debug Data');
  expect(readFolders({}, { devtoolsEnabled: true }).at(-1)).toBe(
    'Diagnostics: TRAA, SMAA, Capture Debug Data, Freeze Pattern, Force WebGL2, Suppress Playback Telemetry, Inject Tone, Tone Hz, Tone Signal, Tone Amp, Log Frames',
  );
  const few = readFolders({}, { hiddenControlKeys: ['smaaEnabled'], onShowUiInFullscreenChange: null });
  expect(few.at(-1)).toMatch(/^Logo/);
});
