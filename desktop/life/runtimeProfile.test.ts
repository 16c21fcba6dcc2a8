import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { applyDesktopRuntimeProfile, resolveDesktopRuntimeProfile } from './runtimeProfile';

const testFolder = { TESSEL_TEST_USER_DATA_DIR: '  /tmp/rehearsal ' };

test.each([
  ['an installed application', {}, ['production', 'Tessel', null]],
  ['a blank test folder', { env: { TESSEL_TEST_USER_DATA_DIR: '  ' } }, ['production', 'Tessel', null]],
  ['a test folder, installed or not', { env: testFolder }, ['test', 'Tessel Test', '/tmp/rehearsal']],
  [
    'a development run',
    { dev: true, isPackaged: false, appDataDir: '/data' },
    ['development', 'Tessel Development', join('/data', 'Tessel Development')],
  ],
  [
    'a development build that is installed',
    { dev: true, appDataDir: '/data' },
    ['production', 'Tessel', null],
  ],
])('%s has its own name and data', (_, options, [kind, appName, userDataDir]) => {
  expect(resolveDesktopRuntimeProfile({ env: {}, ...options })).toEqual({ kind, appName, userDataDir });
});

test('a folder that isn’t absolute ends the start', () => {
  expect(() => resolveDesktopRuntimeProfile({ env: { TESSEL_TEST_USER_DATA_DIR: 'data' } })).toThrow(
    'TESSEL_TEST_USER_DATA_DIR must be an absolute path.',
  );
  expect(() => resolveDesktopRuntimeProfile({ env: {}, dev: true, isPackaged: false })).toThrow(
    'Desktop development requires an absolute appData directory.',
  );
});

test('only a profile with a folder of its own renames the application', () => {
  const app = {
    isPackaged: false,
    exit: vi.fn(),
    getPath: vi.fn(() => '/data'),
    setName: vi.fn(),
    setPath: vi.fn(),
  };
  applyDesktopRuntimeProfile(app, { env: {} });
  expect(app.setName).not.toHaveBeenCalled();
  expect(app.setPath).not.toHaveBeenCalled();
  applyDesktopRuntimeProfile(app, { env: testFolder });
  expect(app.setName).toHaveBeenCalledWith('Tessel Test');
  expect(app.setPath).toHaveBeenCalledWith('userData', '/tmp/rehearsal');
});
