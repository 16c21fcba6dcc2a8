import type { AppWindow, ChannelRegistry, PageMessageEvent } from '#shell';

const UNAUTHORIZED_IPC_SENDER_ERROR = 'Unauthorized IPC sender.';

/** What is asked of the main process, beside who asks. */
interface ChannelMessageContext {
  readonly channel: string;
  readonly args: readonly unknown[];
  /** A request waits for a reply; a one-way message doesn't. */
  readonly kind: 'invoke' | 'send';
}

/**
 * The only way to open a channel to pages: every single message is checked before it reaches the handler, so that
 * no handler ever has to ask who is speaking.
 */
type AuthorizedChannelHost = ChannelRegistry;

interface AuthorizedChannelHostOptions {
  readonly registry: ChannelRegistry;
  /** Only the result true admits a message. */
  authorize(event: PageMessageEvent, context: ChannelMessageContext): boolean;
}

export function createAuthorizedChannelHost({
  registry,
  authorize,
}: AuthorizedChannelHostOptions): AuthorizedChannelHost {
  function admits(event: PageMessageEvent, context: ChannelMessageContext) {
    try {
      return authorize(event, context) === true;
    } catch {
      return false;
    }
  }
  return {
    handle(channel, handler) {
      registry.handle(channel, (event, ...args) => {
        if (!admits(event, { channel, args, kind: 'invoke' })) throw new Error(UNAUTHORIZED_IPC_SENDER_ERROR);
        return handler(event, ...args);
      });
    },
    on(channel, listener) {
      registry.on(channel, (event, ...args) => {
        if (admits(event, { channel, args, kind: 'send' })) listener(event, ...args);
      });
    },
  };
}

const isFromMainFrame = ({ sender, senderFrame }: PageMessageEvent) =>
  Boolean(sender && senderFrame && senderFrame === sender.mainFrame);

/** Whether a message comes from the top frame of this very window, which must still be there. */
export function isIpcFromWindowMainFrame(
  event: PageMessageEvent,
  targetWindow: Pick<AppWindow, 'isDestroyed' | 'page'> | null,
): boolean {
  return (
    isFromMainFrame(event) &&
    targetWindow !== null &&
    !targetWindow.isDestroyed() &&
    event.sender === targetWindow.page
  );
}

/** Whether a message comes from the top frame of a page that shows this entry, whatever its query and fragment. */
export function isIpcFromEntryMainFrame(event: PageMessageEvent, entryUrl: string | null): boolean {
  return Boolean(isFromMainFrame(event) && entryUrl && isSameEntry(event.senderFrame?.url ?? '', entryUrl));
}

function isSameEntry(address: string, entryUrl: string) {
  try {
    const [shown, entry] = [new URL(address), new URL(entryUrl)];
    return (['protocol', 'username', 'password', 'host', 'pathname'] as const).every(
      (part) => shown[part] === entry[part],
    );
  } catch {
    return false;
  }
}
