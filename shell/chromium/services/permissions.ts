import type Protocol from 'devtools-protocol';
import type { PageSession, PageSessions, PermissionRule } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';
import { PAGE_ORIGIN } from '../pages/pageAddresses';

/** The browser's names for what pages may ask to use. */
const BROWSER_PERMISSIONS: Record<string, readonly Protocol.Browser.PermissionType[]> = {
  media: ['audioCapture'],
  midi: ['midi'],
  midiSysex: ['midiSysex'],
  notifications: ['notifications'],
  geolocation: ['geolocation'],
  'clipboard-read': ['clipboardReadWrite'],
  'display-capture': ['displayCapture'],
  'idle-detection': ['idleDetection'],
  'window-management': ['windowManagement'],
  'screen-wake-lock': ['wakeLockScreen'],
};

/** The sessions the product sets its rules on, and the side that makes the browser keep them. */
interface Permissions {
  readonly sessions: PageSessions;
  /** The browser then answers pages of this session by itself, without asking people. */
  apply(browser: DevToolsSession, session: PageSession): Promise<void>;
}

export function createPermissions(): Permissions {
  const rules = new Map<PageSession, { request: PermissionRule; check: PermissionRule }>();
  const createSession = (): PageSession => {
    const held = { request: () => false, check: () => false } as {
      request: PermissionRule;
      check: PermissionRule;
    };
    const session: PageSession = {
      setPermissionRequestRule(rule) {
        held.request = rule;
      },
      setPermissionCheckRule(rule) {
        held.check = rule;
      },
    };
    rules.set(session, held);
    return session;
  };
  const partitions = new Map<string, PageSession>();
  const own = createSession();

  return {
    sessions: {
      default: own,
      fromPartition(name) {
        const session = partitions.get(name) ?? createSession();
        partitions.set(name, session);
        return session;
      },
    },
    async apply(browser, session) {
      const { request, check } = rules.get(session)!;
      const granted = Object.entries(BROWSER_PERMISSIONS)
        .filter(([name]) => request(name) && check(name))
        .flatMap(([, names]) => names);
      // Everything that isn't named here is refused from then on. Writing to the clipboard after a click is what any
      // page may do, and the shell itself writes that way.
      const permissions: Protocol.Browser.PermissionType[] = [...granted, 'clipboardSanitizedWrite'];
      await browser.send('Browser.grantPermissions', { origin: PAGE_ORIGIN, permissions });
    },
  };
}
