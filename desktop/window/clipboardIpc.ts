import { CLIPBOARD, type ClipboardWriteResult } from '#shared';
import type { ChannelRegistry, Clipboard } from '#shell';
import { serveContract } from '../rules/serveContract';

export function installDesktopClipboardIpc(host: ChannelRegistry, clipboard: Clipboard): void {
  serveContract(host, CLIPBOARD, {
    async writeText(_event, text): Promise<ClipboardWriteResult> {
      if (typeof text !== 'string') return { ok: false, reason: 'invalid-text' };
      await clipboard.writeText(text);
      return { ok: true };
    },
  });
}
