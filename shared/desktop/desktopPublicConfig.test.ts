import { afterEach, describe, expect, test, vi } from 'vitest';
import { type DesktopPublicConfig, resolveDesktopPublicConfig } from '#shared';

const BUILD: DesktopPublicConfig = {
  crashReportEndpoint: 'https://key@crashes.example/1',
  crashReportEnvironment: '',
  bugReportUrl: 'https://api.example/desktop/bug-report',
  appVersion: '1.6.1',
  buildId: '7.1',
  gitSha: 'a'.repeat(40),
  platform: 'win32',
  arch: 'x64',
};
const RUN = { appVersion: '1.6.2', platform: 'linux', arch: 'arm64' };

const everyOverride = {
  TESSEL_DESKTOP_CRASH_REPORT_OFF: '1',
  TESSEL_DESKTOP_CRASH_REPORT_ENDPOINT: 'https://key@other.example/2',
  TESSEL_DESKTOP_CRASH_REPORT_ENVIRONMENT: 'rehearsal',
  TESSEL_DESKTOP_BUG_REPORT_URL: '  https://other.example/report ',
  TESSEL_DESKTOP_BUILD_ID: '9',
  TESSEL_DESKTOP_GIT_SHA: 'b'.repeat(40),
};

describe('the public configuration', () => {
  afterEach(() => vi.unstubAllGlobals());

  test('of an installed application is the build’s, whatever the environment says', () => {
    vi.stubGlobal('DESKTOP_BUILD_CONFIG', BUILD);
    expect(resolveDesktopPublicConfig({ ...RUN, env: everyOverride, isPackaged: true })).toEqual({
      ...BUILD,
      ...RUN,
    });
  });

  test('of an unpackaged run can be set by the environment, the off switch winning over an endpoint', () => {
    vi.stubGlobal('DESKTOP_BUILD_CONFIG', BUILD);
    expect(resolveDesktopPublicConfig({ ...RUN, env: everyOverride })).toEqual({
      ...RUN,
      crashReportEndpoint: '',
      crashReportEnvironment: 'rehearsal',
      bugReportUrl: 'https://other.example/report',
      buildId: '9',
      gitSha: 'b'.repeat(40),
    });
  });

  test.each([
    [{}, { crashReportEnvironment: 'development', buildId: '7.1', gitSha: 'a'.repeat(40) }],
    [{ GITHUB_RUN_ID: '12' }, { buildId: '12' }],
    [
      { GITHUB_RUN_ID: '12', GITHUB_RUN_ATTEMPT: '3', GITHUB_SHA: 'c'.repeat(40) },
      { buildId: '12.3', gitSha: 'c'.repeat(40) },
    ],
    [{ GITHUB_RUN_ATTEMPT: '3' }, { buildId: '7.1' }],
    [{ TESSEL_DESKTOP_CRASH_REPORT_OFF: ' YES ' }, { crashReportEndpoint: '' }],
    [{ TESSEL_DESKTOP_CRASH_REPORT_OFF: 'no' }, { crashReportEndpoint: BUILD.crashReportEndpoint }],
    [{ TESSEL_DESKTOP_BUG_REPORT_URL: '   ' }, { bugReportUrl: BUILD.bugReportUrl }],
  ])('reads %j', (env, expected) => {
    vi.stubGlobal('DESKTOP_BUILD_CONFIG', BUILD);
    expect(resolveDesktopPublicConfig({ ...RUN, env })).toMatchObject(expected);
  });

  test('is complete, and empty, where neither a build nor a process says anything', () => {
    expect(
      Object.values(resolveDesktopPublicConfig({ env: {}, isPackaged: true, platform: '', arch: '' })),
    ).toEqual(Array(8).fill(''));
  });
});
