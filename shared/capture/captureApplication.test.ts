import { expect, test } from 'vitest';
import { normalizeCaptureApplicationIdentity } from '#shared';

test.each([
  ['darwin', '/Applications/Player.app/Contents/MacOS/Player', true],
  ['darwin', '/Applications/../Player', false],
  ['darwin', 'Applications/Player', false],
  ['darwin', '/Applications/', false],
  ['win32', 'c:\\Programs\\Player.exe', true],
  ['win32', '\\\\server\\share\\Player.exe', true],
  ['win32', '\\\\server\\Player.exe', false],
  ['win32', 'C:/Programs/Player.exe', false],
  ['win32', 'C:\\Programs\\.\\Player.exe', false],
  ['linux', '/usr/bin/player', false],
])('on %s the path %s names an application: %s', (platform, executablePath, accepted) => {
  const identity = normalizeCaptureApplicationIdentity({ platform, executablePath, bundleId: '', pid: 3 });
  expect(identity).toEqual(accepted ? { platform, executablePath, bundleId: null } : null);
});

test('an unusable bundle id refuses the identity', () => {
  const identity = { platform: 'darwin', executablePath: '/p', bundleId: 'a\0' };
  expect(normalizeCaptureApplicationIdentity(identity)).toBeNull();
});
