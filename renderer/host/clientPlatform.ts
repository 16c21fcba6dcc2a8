/**
 * Guesses the platform and the browser family from what a navigator object reports. Both functions
 * try patterns in a fixed order and take the first match, since one agent may name several systems
 * or browsers; without a match the answer is 'unknown'.
 */
export type ClientPlatform = 'android' | 'ios' | 'linux' | 'macos' | 'windows' | 'unknown';
export type BrowserFamily = 'chromium' | 'firefox' | 'safari' | 'unknown';

/** What a page can tell about the client it runs on. */
export type ClientNavigator = {
  readonly userAgent?: string;
  readonly userAgentData?: { readonly brands?: readonly { readonly brand: string }[] };
};

/** In the order of the tests: Android's agents also name Linux. */
const PLATFORM_SIGNS: readonly [ClientPlatform, RegExp][] = [
  ['android', /android/i],
  ['ios', /iphone|ipad|ipod/i],
  ['linux', /linux/i],
  ['macos', /mac os x|macintosh/i],
  ['windows', /windows/i],
];

export function detectClientPlatform(client: ClientNavigator): ClientPlatform {
  return PLATFORM_SIGNS.find(([, sign]) => sign.test(client.userAgent ?? ''))?.[0] ?? 'unknown';
}

export function detectBrowserFamily({ userAgent = '', userAgentData }: ClientNavigator): BrowserFamily {
  if (/firefox\//i.test(userAgent)) return 'firefox';
  const isChromium = userAgentData?.brands?.some(({ brand }) => /^chromium$/i.test(brand));
  // Must come before the Safari test: an agent with both `Chrome/` and `Safari/` is Chromium.
  if (isChromium || /(chrome|chromium|edg|opr)\//i.test(userAgent)) return 'chromium';
  return /safari\//i.test(userAgent) ? 'safari' : 'unknown';
}
