/*
 * Holds the advice for clients that can't draw and picks one entry from it. Nothing is detected
 * here: `buildSupportProbe` supplies the failure code, platform, browser family and lockdown
 * suspicion, and stores the chosen entry in the probe. Selection is a chain of early returns in
 * which the first match wins, so moving a line changes what people read. The entries are handed
 * out by reference, and their being read-only is a matter of types, not of frozen objects.
 */
import type { BrowserFamily, ClientPlatform } from '../../page/clientPlatform';

/** Why a client can't draw; shown to people as the diagnostic code. */
export type WebGpuFailureCode =
  | 'webgl2-missing'
  | 'mobile-unsupported'
  | 'gpu-missing'
  | 'request-adapter-missing'
  | 'adapter-null'
  | 'adapter-blocklisted'
  | 'adapter-error'
  | 'renderer-init-error';

/** What people can try when their client can't draw. */
export interface WebGpuGuidance {
  readonly summary: string;
  readonly steps: readonly string[];
  /**
   * Null where there is nothing to add, as in the mobile entry.
   */
  readonly caveat: string | null;
}

/**
 * Kept apart from the table because the unsupported screen also falls back on these steps when a
 * probe brings no guidance.
 */
export const IOS_LOCKDOWN_STEPS: readonly string[] = [
  'Tap the "AA" button at the left of Safari\'s address bar.',
  'Choose "Website Settings", turn off "Lockdown Mode", then tap Done.',
  'Reload this page — the demo starts on its own.',
];

/**
 * The summaries are more than display text. `resolveUnsupportedScreenCopy` searches them for
 * "lockdown mode", so the two lockdown entries must keep that phrase and the others must not gain
 * it; the probe tests match pieces of several summaries too. `satisfies` checks the shape of the
 * entries while keeping their names, so a misspelt `GUIDANCE` key fails to compile.
 */
const GUIDANCE = {
  generic: {
    summary: 'Tessel needs a working WebGPU stack in this desktop browser before the visualizer can start.',
    steps: [
      'Update to a current desktop browser build.',
      'If WebGPU is behind experimental settings, enable them and restart the browser.',
      'If the issue persists, try a recent Chromium-based browser or Firefox Nightly.',
    ],
    caveat: 'WebGPU support still depends on your browser version, GPU, and graphics drivers.',
  },
  linuxChromium: {
    summary:
      'On Linux, Chromium-based browsers sometimes need WebGPU and Vulkan enabled manually before Tessel can start.',
    steps: [
      "Turn on the browser's graphics acceleration setting, then relaunch.",
      'Open `chrome://flags/#enable-unsafe-webgpu` and enable it.',
      'Open `chrome://flags/#enable-vulkan` and enable it.',
      'Restart the browser after changing the flags.',
    ],
    caveat:
      'Even with those flags enabled, WebGPU support still depends on your GPU, drivers, and browser version.',
  },
  chromium: {
    summary: 'This Chromium-based browser is open, but it is not exposing a usable WebGPU adapter to Tessel.',
    steps: [
      "Turn on the browser's graphics acceleration setting, then relaunch.",
      "Open the browser's GPU diagnostics page and confirm WebGPU is enabled without a driver, blocklist, or software-rendering warning.",
      'Update the operating system and graphics driver, then restart the browser.',
      'If this is a Remote Desktop, virtual machine, or managed browser session, test in a normal local browser window.',
    ],
    caveat:
      'A powerful GPU is not enough by itself; the browser must expose a hardware WebGPU adapter to the page.',
  },
  linuxFirefox: {
    summary:
      'On Linux, Firefox may expose WebGPU APIs but still refuse to create a usable adapter for Tessel.',
    steps: [
      'Try Firefox Nightly instead of release.',
      'In `about:config`, set `dom.webgpu.enabled` to `true`.',
      'Restart Firefox after changing the pref.',
    ],
    caveat:
      'Linux WebGPU may still be blocked by Firefox or your GPU/driver combination even after enabling the pref.',
  },
  safariLockdown: {
    summary:
      "Safari's Lockdown Mode is enabled for this site, which removes WebGPU and other APIs Tessel needs.",
    steps: [
      'With Tessel open, choose Safari ▸ Settings for This Website… and uncheck "Enable Lockdown Mode", then reload the page.',
      'Alternatively, open Safari ▸ Settings ▸ Websites ▸ Lockdown Mode and turn it off for this site.',
      'To turn Lockdown Mode off everywhere, use System Settings ▸ Privacy & Security ▸ Lockdown Mode.',
    ],
    caveat:
      'Lockdown Mode also removes WebAssembly, AudioWorklet, and WebGL2, so Tessel cannot run until this site is excluded from it.',
  },
  iosLockdown: {
    summary:
      'Lockdown Mode is on for this site, and it blocks the WebGL and Web Audio APIs the demo runs on.',
    steps: IOS_LOCKDOWN_STEPS,
    caveat: 'This excludes only this site. Lockdown Mode stays on everywhere else.',
  },
  safari: {
    summary: 'Safari is not exposing WebGPU to Tessel.',
    steps: [
      "Check Safari's WebGPU feature settings and restart Safari after changing them.",
      "Use Chrome or Edge for Tessel's primary tested browser path.",
    ],
    caveat: '`navigator.gpu` can be hidden by Safari settings, site policy, or platform support.',
  },
  mobile: {
    summary: 'Tessel runs best on desktop. Mobile browser support is currently degraded.',
    steps: ['Open the app on a desktop browser instead of a phone or tablet.'],
    caveat: null,
  },
} as const satisfies Record<string, WebGpuGuidance>;

export function selectWebGpuGuidance({
  failureCode,
  platform,
  browserFamily,
  lockdownSuspected,
}: {
  /**
   * Null stands for a client that can draw.
   */
  failureCode: WebGpuFailureCode | null;
  platform: ClientPlatform;
  browserFamily: BrowserFamily;
  /**
   * A guess made by the caller from the absence of WebAssembly, which is why it is combined with
   * the platform below before any lockdown advice is given.
   */
  lockdownSuspected: boolean;
}): WebGpuGuidance | null {
  if (!failureCode) return null;
  // Looks at lockdown before the failure code. An iOS client would otherwise stop at
  // 'mobile-unsupported' or 'webgl2-missing' on the next line and never see the steps that may
  // bring the page back.
  if (lockdownSuspected && platform === 'ios') return GUIDANCE.iosLockdown;
  // These two codes decide alone, whatever the platform: Linux Chrome with 'webgl2-missing' gets
  // the mobile entry, not the Linux flags, because advice on enabling WebGPU would not bring
  // WebGL2 back.
  if (failureCode === 'mobile-unsupported' || failureCode === 'webgl2-missing') return GUIDANCE.mobile;
  // Only the Linux build of Firefox has its own entry; on Windows or macOS, Firefox runs through
  // to the generic one.
  if (platform === 'linux' && browserFamily === 'firefox') return GUIDANCE.linuxFirefox;
  // The family is tested first, so Chrome, Edge and their relatives share one entry on Windows and
  // macOS, while Linux gets the one that names the flags. 'adapter-null' and 'gpu-missing' lead to
  // the same advice here, as the code no longer matters at this point.
  if (browserFamily === 'chromium') return platform === 'linux' ? GUIDANCE.linuxChromium : GUIDANCE.chromium;
  if (platform === 'macos' && browserFamily === 'safari') {
    // Both answers are for Safari on a Mac. Lockdown calls for excluding the site, whereas the
    // ordinary case points at Safari's WebGPU settings.
    return lockdownSuspected ? GUIDANCE.safariLockdown : GUIDANCE.safari;
  }
  return GUIDANCE.generic;
}
