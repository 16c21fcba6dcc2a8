export type ClientPlatform = 'android' | 'ios' | 'linux' | 'macos' | 'windows' | 'unknown';
export type BrowserFamily = 'chromium' | 'firefox' | 'safari' | 'unknown';

/** What a page can tell about the client it runs on. */
export type ClientNavigator = {
  readonly userAgent?: string;
  readonly userAgentData?: {
    readonly brands?: readonly { readonly brand: string }[];
    readonly mobile?: boolean;
  };
  readonly maxTouchPoints?: number;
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
  if (isChromium || /(chrome|chromium|edg|opr)\//i.test(userAgent)) return 'chromium';
  return /safari\//i.test(userAgent) ? 'safari' : 'unknown';
}

export function isMobileClient({
  userAgent = '',
  userAgentData,
  maxTouchPoints = 0,
}: ClientNavigator): boolean {
  if (userAgentData?.mobile || /android|iphone|ipad|ipod|mobile/i.test(userAgent)) return true;
  // A tablet may present itself as a desktop computer.
  return /macintosh/i.test(userAgent) && maxTouchPoints > 1;
}
