// The main window's page bridge: what the page may use of the main process, as the global `desktopApi`. Its members
// keep the order in which people read them; whatever listens is built before the record is exposed.
import { type ClipboardWriteResult, DESKTOP_CHANNELS, type DemoAudioFile, type DesktopApi } from '#shared';
import { page } from '#shell/page';
import { createDesktopWindowController } from './desktopWindowController';

const request = <Reply>(channel: string, ...args: unknown[]) =>
  page.invoke(channel, ...args) as Promise<Reply>;

const windowControls = createDesktopWindowController(page);

const desktopApi = {
  openFile: () => request<string | null>(DESKTOP_CHANNELS.openFile),
  demoAudio: { readFile: () => request<DemoAudioFile>(DESKTOP_CHANNELS.readDemoAudio) },
  devPerfProbeEnabled: page.values.devPerfProbeEnabled === true,
  platform: page.platform,
  windowControls,
  clipboard: {
    writeText: (text) => request<ClipboardWriteResult>(DESKTOP_CHANNELS.writeClipboardText, text),
  },
} satisfies DesktopApi;

page.expose('desktopApi', desktopApi);
