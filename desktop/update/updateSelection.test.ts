import { describe, expect, test } from 'vitest';
import type { CatalogRelease } from './release/releaseCatalog';
import { createRelease } from './release/signedCatalog.fixture';
import { resolveDesktopUpdateInstallerKind, selectDesktopUpdate } from './updateSelection';
import { compareDesktopUpdateVersions, parseVersion } from './updateVersions';

test.each([
  [{ platform: 'linux', env: { APPIMAGE: process.execPath } }, 'unknown'],
  [{ platform: 'darwin', isPackaged: true }, 'macos-zip'],
  [{ platform: 'win32', isPackaged: true }, 'nsis'],
  [{ platform: 'linux', isPackaged: true, env: { APPIMAGE: process.execPath } }, 'appimage'],
  [
    { platform: 'linux', isPackaged: true, env: { APPIMAGE: process.execPath, SNAP: '/snap' } },
    'unsupported',
  ],
  [{ platform: 'linux', isPackaged: true, env: { APPIMAGE: '/', SNAP: '' } }, 'deb'],
  [{ platform: 'linux', isPackaged: true, env: { APPIMAGE: '/nowhere/at/all' } }, 'deb'],
  [{ platform: 'freebsd', isPackaged: true, env: {} }, 'unsupported'],
])('an installation like %j is of the kind %s', (options, kind) => {
  expect(resolveDesktopUpdateInstallerKind(options)).toBe(kind);
});

test('versions have one order, whatever they were built from', () => {
  const rising = [
    '1.0.0-0',
    '1.0.0-10000000000000000001',
    '1.0.0-10000000000000000002',
    '1.0.0-Z',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0+5',
    '1.0.1',
    '1.1.0',
    '1.10.0',
  ];
  for (const [index, left] of rising.entries())
    for (const [other, right] of rising.entries())
      expect(compareDesktopUpdateVersions(left, right), `${left} ${right}`).toBe(Math.sign(index - other));
  expect(compareDesktopUpdateVersions('1.0.0+a-b', '1.0.0')).toBe(0);
  for (const value of [
    '01.0.0',
    '1.0',
    'v1.0.0',
    '1.0.0-',
    '1.0.0-a..b',
    '1.0.0-01',
    '9007199254740992.0.0',
    1,
  ]) {
    expect(parseVersion(value)).toBeNull();
    expect(() => compareDesktopUpdateVersions('1.0.0', value)).toThrow('invalid-update-version');
  }
});

describe('the release on offer', () => {
  const make = (version: string) =>
    createRelease({ version, buildId: '52.1' }).release as unknown as CatalogRelease;
  const [old, next] = [make('1.6.0'), make('1.7.0')];
  const select = (change = {}) =>
    selectDesktopUpdate({
      releases: [old, next],
      currentVersion: '1.6.1',
      installerKind: 'appimage',
      ...change,
    });
  const { nativeUpdate, ...manual } = next;

  test.each([
    [
      {},
      { latest: next, selected: next, nativeTarget: nativeUpdate, phase: 'available', blockedReason: null },
    ],
    [{ releases: [] }, { latest: null, selected: null, phase: 'current' }],
    [{ currentVersion: '1.7.0+later' }, { latest: next, selected: null, phase: 'current' }],
    [{ installerKind: 'deb' }, { selected: next, phase: 'manual-only', blockedReason: 'manual-delivery' }],
    [{ installerKind: 'nsis' }, { nativeTarget: null, phase: 'manual-only' }],
    [{ releases: [old, manual] }, { phase: 'manual-only', blockedReason: 'manual-delivery' }],
    [
      { disabledNativeTargetIds: [nativeUpdate!.targetId] },
      { selected: next, nativeTarget: null, phase: 'manual-only', blockedReason: 'target-withdrawn' },
    ],
  ])('%#', (change, expected) => {
    expect(select(change)).toMatchObject(expected);
  });
});
