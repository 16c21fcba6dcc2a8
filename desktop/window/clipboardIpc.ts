import { type ClipboardWriteResult, DESKTOP_CHANNELS } from '#shared';
import type { ChannelRegistry, Clipboard } from '#shell';

export function installDesktopClipboardIpc(host: ChannelRegistry, clipboard: Clipboard): void {
  host.handle(
    DESKTOP_CHANNELS.writeClipboardText,
    async (_event, text: unknown): Promise<ClipboardWriteResult> => {
      if (typeof text !== 'string') return { ok: false, reason: 'invalid-text' };
      await clipboard.writeText(text);
      return { ok: true };
    },
  );
}
