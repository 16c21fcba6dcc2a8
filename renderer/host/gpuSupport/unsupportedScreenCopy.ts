/*
 * Chooses the words for the screen that takes the picture's place, given a coarse reason and the
 * probe that explains it. The probe outranks the reason where it knows more, so an iOS client
 * under lockdown gets steps even when the caller says 'mobile'. Apart from that screen, which
 * borrows its steps from the probe's guidance, the answers are shared constants. The checks in the
 * resolver run from the narrowest case to the widest, and their order is part of the result.
 */
import { IOS_LOCKDOWN_STEPS } from './webGpuGuidance';
import type { WebGpuSupportProbe } from './webGpuSupportProbe';

export type UnsupportedReason = 'browser' | 'mobile';

/** The words of the screen that stands in for the picture: either steps to take, or one recommendation. */
type UnsupportedScreenCopy = {
  readonly eyebrow: string;
  readonly title: string;
  readonly message: string;
} & (
  | { readonly recoverySteps: readonly string[]; readonly recommendation?: never }
  | { readonly recommendation: string; readonly recoverySteps?: never }
);

export const MISSING_GRAPHICS_MESSAGE =
  'This device or browser does not provide the graphics support the render needs.';

const DEFAULT_UNSUPPORTED_COPY: UnsupportedScreenCopy = {
  eyebrow: 'Compatibility',
  title: 'Open Tessel on desktop',
  message: MISSING_GRAPHICS_MESSAGE,
  recommendation: 'Use a Chromium-based desktop browser, such as Brave, Chrome, or Edge.',
};

const LINUX_CHROMIUM_COPY: UnsupportedScreenCopy = {
  eyebrow: 'Compatibility',
  title: 'Linux WebGPU setup required',
  message:
    'On Linux, Chromium-based browsers may need graphics acceleration plus WebGPU and Vulkan flags before Tessel can start.',
  recoverySteps: [
    "Open your browser's Settings, then go to System or System and performance.",
    'Turn on "graphics acceleration" or "hardware acceleration".',
    'Open your browser\'s flags or experiments page and enable "Unsafe WebGPU Support" and "Vulkan".',
    'Relaunch the browser, then return to Tessel.',
  ],
};

const CHROMIUM_COPY: UnsupportedScreenCopy = {
  eyebrow: 'Compatibility',
  title: 'Graphics acceleration required',
  message:
    "Tessel needs browser graphics acceleration so this Chromium-based browser can expose the visualizer's WebGPU renderer.",
  recoverySteps: [
    "Open your browser's Settings, then go to System or System and performance.",
    'Search for "graphics acceleration" or "hardware acceleration".',
    'Turn it on, relaunch the browser, then return to Tessel.',
  ],
};

const SAFARI_LOCKDOWN_COPY: UnsupportedScreenCopy = {
  eyebrow: 'Compatibility',
  title: 'Open Tessel on desktop',
  message: 'Safari is hiding required browser features for this site, so Tessel cannot start here.',
  recommendation:
    'Turn off Lockdown Mode for this site, then reload, or use a Chromium-based desktop browser such as Brave, Chrome, or Edge.',
};

export function resolveUnsupportedScreenCopy(
  reason: UnsupportedReason,
  probe: WebGpuSupportProbe | null,
): UnsupportedScreenCopy {
  // Lockdown has no field of its own in the probe, so it is recognised by its wording. The Safari
  // and iOS lockdown summaries in the guidance table must keep the phrase "Lockdown Mode", or both
  // lockdown screens stop appearing.
  const isLockdown = /lockdown mode/i.test(probe?.guidance?.summary ?? '');
  // Has to come before the mobile check: an iOS probe can also carry 'mobile-unsupported', which
  // would send people to a desktop although a setting on the phone may be what blocks them.
  if (probe?.platform === 'ios' && isLockdown) {
    return {
      eyebrow: 'Lockdown Mode',
      title: 'Allow this site to run the demo',
      message:
        'Lockdown Mode is on for this site. It blocks WebGL and Web Audio, which the demo needs to render sound.',
      recoverySteps: probe.guidance?.steps ?? IOS_LOCKDOWN_STEPS,
    };
  }
  // Either sign of a phone is enough. Standing ahead of the Chromium check, it keeps Android
  // Chrome, whose family is 'chromium', from being told to look for desktop graphics settings.
  if (reason === 'mobile' || probe?.failureCode === 'mobile-unsupported') return DEFAULT_UNSUPPORTED_COPY;
  if (probe?.platform === 'macos' && probe.browserFamily === 'safari' && isLockdown)
    return SAFARI_LOCKDOWN_COPY;
  if (probe?.browserFamily === 'chromium') {
    return probe.platform === 'linux' ? LINUX_CHROMIUM_COPY : CHROMIUM_COPY;
  }
  // Left for clients with no copy of their own, such as Firefox, Safari without lockdown, or a
  // null probe.
  return DEFAULT_UNSUPPORTED_COPY;
}
