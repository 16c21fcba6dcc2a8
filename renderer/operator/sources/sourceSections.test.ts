import { expect, test } from 'vitest';
import type { CaptureApplication } from '#shared';
import { classifyDeviceByLabel } from '../../audio/deviceKinds';
import { buildSourceSections, type SourceOption } from './sourceSections';

const device = (deviceId: string, label: string) => ({ deviceId, label });
const application = (label: string, runningOutput: boolean, category: 'app' | 'background' = 'app') =>
  ({ applicationToken: label.toLowerCase(), label, runningOutput, category }) as CaptureApplication;
const build = (devices: ReturnType<typeof device>[], applications?: CaptureApplication[], selectedId = '') =>
  buildSourceSections({
    devices,
    classify: classifyDeviceByLabel,
    selectedId,
    nativeSources: applications ? { available: true, applications, reason: null } : null,
  });
const titles = (options: readonly SourceOption[]) => options.map(({ title }) => title);

test('without native capture the first loopback device stands for the system, or asks to be set up', () => {
  expect(build([device('', 'hidden')])).toMatchObject({
    system: null,
    devices: [{ title: 'System audio', deviceId: null, needsSetup: true }],
  });
  const { devices } = build([
    device('m', 'Desk microphone'),
    device('a', 'BlackHole 2ch'),
    device('b', 'Virtual cable'),
    device('n', ''),
  ]);
  expect(devices.map(({ title, subtitle, deviceId }) => [title, subtitle, deviceId])).toEqual([
    ['System audio', 'BlackHole 2ch', 'a'],
    ['Virtual cable', 'Loopback', 'b'],
    ['Desk microphone', 'Microphone', 'm'],
    ['Audio input', 'Microphone', 'n'],
  ]);
});

test('devices of one name are numbered, and keep their numbers however they are plugged in', () => {
  const twins = [device('a', 'Interface'), device('b', ' Interface ')];
  for (const devices of [twins, twins.toReversed()])
    expect(
      Object.fromEntries(
        build([...devices, device('m', 'Desk')]).devices.map((row) => [row.deviceId, row.title]),
      ),
    ).toMatchObject({ a: 'Interface (1)', b: 'Interface (2)', m: 'Desk' });
  expect(titles(build(twins.slice(1)).devices)).toContain('Interface');
});

test('with it, applications come first that play, and a background process only when it is chosen', () => {
  const applications = [
    application('Calm', false),
    application('Browser', false),
    application('Player', true),
    application('Helper', false, 'background'),
    application('Daemon', true, 'background'),
  ];
  const sections = build([device('a', 'BlackHole 2ch')], applications, 'helper');
  expect(titles(sections.apps)).toEqual(['Player', 'Browser', 'Calm', 'Helper']);
  expect(titles(sections.processes)).toEqual(['Daemon']);
  expect(sections.system?.selection).toEqual({ type: 'system', label: 'System audio' });
  expect(sections.devices).toMatchObject([{ title: 'BlackHole 2ch', subtitle: 'Loopback', deviceId: 'a' }]);
  expect(build([], applications).devices).toEqual([]);
});
