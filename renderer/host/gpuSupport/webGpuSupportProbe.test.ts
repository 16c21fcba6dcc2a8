/*
 * Checks the path from a user agent to the words people read: client detection, the probe, its
 * guidance, the diagnostics report and the unsupported screen. Navigators are plain objects passed
 * as arguments, so no browser has to be imitated for the WebGPU cases. Lockdown suspicion and
 * WebGL2 are read from the runtime's own globals, however, so those outcomes depend on where the
 * tests run.
 */
import { expect, test } from 'vitest';
import {
  type ClientNavigator,
  detectBrowserFamily,
  detectClientPlatform,
  isMobileClient,
} from '../../page/clientPlatform';
import { formatWebGpuDiagnosticsReport } from './diagnosticsReport';
import { resolveUnsupportedScreenCopy } from './unsupportedScreenCopy';
import { buildSupportProbe, probeWebGpuSupport } from './webGpuSupportProbe';

/**
 * The strings overlap as real ones do: Edge also names Chrome and Safari, and Android also names
 * Linux. Detection has to look for the more specific word first to pass. `other` has a known
 * platform but no known browser.
 */
const AGENTS = {
  edge: 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/140.0 Safari/537.36 Edg/140.0',
  linuxChrome: 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 Chrome/140.0 Safari/537.36',
  linuxFirefox: 'Mozilla/5.0 (X11; Linux x86_64; rv:140.0) Gecko/20100101 Firefox/140.0',
  safari: 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 Version/18.0 Safari/605.1.15',
  android: 'Mozilla/5.0 (Linux; Android 15) AppleWebKit/537.36 Chrome/140.0 Mobile Safari/537.36',
  other: 'Something/1.0 (Windows)',
};

// The two Safari rows differ only in touch points. An iPad can send a Mac's user agent, so 5 touch
// points make the client mobile while its platform still reads 'macos'.
test.each<[ClientNavigator, string, string, boolean]>([
  [{ userAgent: AGENTS.edge }, 'windows', 'chromium', false],
  [{ userAgent: AGENTS.linuxFirefox }, 'linux', 'firefox', false],
  [{ userAgent: AGENTS.safari, maxTouchPoints: 0 }, 'macos', 'safari', false],
  [{ userAgent: AGENTS.safari, maxTouchPoints: 5 }, 'macos', 'safari', true],
  [{ userAgent: AGENTS.android }, 'android', 'chromium', true],
  [{}, 'unknown', 'unknown', false],
])('the client is known by its agent (%j)', (client, platform, family, mobile) => {
  expect([detectClientPlatform(client), detectBrowserFamily(client), isMobileClient(client)]).toEqual([
    platform,
    family,
    mobile,
  ]);
});

const rejectWith = (message: string) => ({ requestAdapter: () => Promise.reject(new Error(message)) });

// A row holds the agent, its `gpu` value, the failure code and a pattern for the summary; two
// nulls at the end mean supported. The capitals in 'GPU is BLOCKLISTED' prove that the match
// ignores case, and the Android row has a working adapter to show that the mobile check comes
// first.
test.each<[keyof typeof AGENTS, unknown, string | null, RegExp | null]>([
  ['edge', { requestAdapter: async () => ({}) }, null, null],
  ['edge', undefined, 'gpu-missing', /not exposing a usable WebGPU adapter/],
  ['linuxChrome', {}, 'request-adapter-missing', /need WebGPU and Vulkan enabled/],
  ['linuxFirefox', { requestAdapter: async () => null }, 'adapter-null', /refuse to create a usable adapter/],
  ['safari', rejectWith('GPU is BLOCKLISTED'), 'adapter-blocklisted', /^Safari is not exposing/],
  ['other', rejectWith('no luck'), 'adapter-error', /needs a working WebGPU stack/],
  ['android', { requestAdapter: async () => ({}) }, 'mobile-unsupported', /runs best on desktop/],
] as const)(
  'a probe says what is missing and what helps (%s, %j)',
  async (agent, gpu, failureCode, summary) => {
    const probe = await probeWebGpuSupport(false, { userAgent: AGENTS[agent], gpu });
    expect(probe).toMatchObject({ status: failureCode ? 'unsupported' : 'supported', failureCode });
    if (summary) expect(probe.guidance?.summary).toMatch(summary);
    else expect(probe.guidance).toBeNull();
  },
);

// Needs a runtime that gives no WebGL2 context. A missing `document` counts as well, because
// `findWebGl2Fault` catches the error that it causes.
test('forced WebGL2 asks for nothing else, and without it the phone advice stands on every platform', async () => {
  const probe = await probeWebGpuSupport(true, { userAgent: AGENTS.linuxChrome });
  expect(probe.failureCode).toBe('webgl2-missing');
  expect(probe.guidance?.summary).toMatch(/runs best on desktop/);
});

test('the report holds what support needs', async () => {
  const failed = await probeWebGpuSupport(false, { userAgent: AGENTS.other, gpu: rejectWith('no luck') });
  // Compared as a whole, so that blank lines, numbering and order are pinned along with the words.
  // 'no luck' appears twice: once as the raw error, once inside the diagnostic sentence.
  expect(formatWebGpuDiagnosticsReport(failed)).toBe(`Tessel WebGPU diagnostics

Summary: Tessel needs a working WebGPU stack in this desktop browser before the visualizer can start.
Status: unsupported
Failure code: adapter-error
Platform: windows
Browser family: unknown
Raw error: no luck
\`navigator.gpu.requestAdapter()\` failed: no luck

Suggested next steps:
1. Update to a current desktop browser build.
2. If WebGPU is behind experimental settings, enable them and restart the browser.
3. If the issue persists, try a recent Chromium-based browser or Firefox Nightly.

Note: WebGPU support still depends on your browser version, GPU, and graphics drivers.
`);
  // Built directly, without probing. With no guidance, raw error or diagnostics, the report
  // shrinks to its status lines and prints 'none' for the null failure code.
  const supported = buildSupportProbe({ status: 'supported', navigatorObject: { userAgent: AGENTS.edge } });
  expect(formatWebGpuDiagnosticsReport(supported)).toBe(
    'Tessel WebGPU diagnostics\n\nStatus: supported\nFailure code: none\nPlatform: windows\nBrowser family: chromium\n',
  );
});

test('the screen speaks to the browser it stands in', async () => {
  // No `gpu` is given, so the three probes end in 'gpu-missing' and the titles differ only by
  // platform and browser. Safari gets the default copy as long as the runtime has WebAssembly.
  const titleFor = async (agent: keyof typeof AGENTS) =>
    resolveUnsupportedScreenCopy('browser', await probeWebGpuSupport(false, { userAgent: AGENTS[agent] }))
      .title;
  expect(await Promise.all((['linuxChrome', 'edge', 'safari'] as const).map(titleFor))).toEqual([
    'Linux WebGPU setup required',
    'Graphics acceleration required',
    'Open Tessel on desktop',
  ]);
});
