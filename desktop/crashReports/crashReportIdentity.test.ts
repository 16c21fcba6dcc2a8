/*
 * Pins down how version, environment and page address turn into the labels of a crash report,
 * fallbacks included.
 */
import { expect, test } from 'vitest';
import { identifyCrashReports, namePage } from './crashReportIdentity';

// A named environment replaces the channel's own but leaves the channel alone. The hyphen in
// '+build-7' is enough to make a version beta.
test.each([
  ['1.6.1', '', 'stable', 'production'],
  ['1.6.1', ' rehearsal ', 'stable', 'rehearsal'],
  ['1.7.0-beta.2', '', 'beta', 'beta'],
  ['1.6.1+build-7', '', 'beta', 'beta'],
  [' ', '', 'unknown', 'development'],
])('version "%s" with the environment "%s" is %s, in %s', (appVersion, environment, channel, expected) => {
  const version = appVersion.trim() || 'unknown';
  const origin = { appVersion, environment, platform: 'linux', arch: '', processRole: 'main' } as const;
  expect(identifyCrashReports(origin)).toEqual({
    release: `tessel-desktop@${version}`,
    dist: 'linux-unknown',
    environment: expected,
    tags: { platform: 'linux', arch: 'unknown', appVersion: version, channel, 'desktop.process': 'main' },
  });
});

// The second address also holds /index.html in its query, which must not turn the stage into the
// operator.
test.each([
  ['tessel://app/renderer/index.html', 'operator'],
  ['tessel://app/renderer/output-stage.html?sink=syphon&from=/index.html#top', 'stage'],
  ['tessel://app/renderer/display-output.html', 'display'],
  ['about:blank', 'renderer'],
  [undefined, 'renderer'],
])('the page at %s is called "%s"', (address, name) => {
  expect(namePage(address)).toBe(name);
});
