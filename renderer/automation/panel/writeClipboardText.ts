/** Through the desktop where there is one: a page's own clipboard asks for a permission. */
export async function writeClipboardText(text: string): Promise<void> {
  const clipboard = globalThis.desktopApi?.clipboard;
  if (clipboard) {
    const reply = await clipboard.writeText(text);
    if (!reply.ok) throw new Error(reply.reason || 'Desktop clipboard write failed');
  } else if (navigator.clipboard) await navigator.clipboard.writeText(text);
  else throw new Error('Clipboard write is unavailable');
}
