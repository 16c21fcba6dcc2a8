import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { FILES, WINDOW } from '#shared';
import { type AppWindow, type ChannelRegistry, type Dialogs, type FileFilter, onceReleased } from '#shell';
import { serveContract } from '../rules/serveContract';
import { getWindowFullscreenState } from './mainWindow';
import type { ShowEndGuard } from './showEndGuard';

const AUDIO_FILE_FILTERS: readonly FileFilter[] = [
  { name: 'Audio', extensions: ['mp3', 'wav', 'ogg', 'flac', 'aac', 'm4a', 'opus'] },
  { name: 'All Files', extensions: ['*'] },
];

interface MainWindowIpcOptions {
  readonly getMainWindow: () => AppWindow | null;
  readonly showEndGuard: Pick<ShowEndGuard, 'setOnAir'>;
  readonly dialogs: Pick<Dialogs, 'showOpenDialog'>;
  readonly demoAudioPath: string;
  readonly dataFolder: string;
}

/** Far more than all that pages store. */
const ROOM_BYTES = 1024 * 1024;

async function canStore(folder: string): Promise<boolean> {
  const path = join(folder, 'room-to-store');
  try {
    await writeFile(path, new Uint8Array(ROOM_BYTES), { flush: true });
    return true;
  } catch {
    return false;
  } finally {
    await onceReleased(() => rm(path, { force: true })).catch(() => {});
  }
}

/** What the main window's page may ask about its window and the files it plays. */
export function installMainWindowIpc(
  host: ChannelRegistry,
  { getMainWindow, showEndGuard, dialogs, demoAudioPath, dataFolder }: MainWindowIpcOptions,
): void {
  serveContract(host, FILES, {
    openFile: () => dialogs.showOpenDialog(getMainWindow(), { filters: AUDIO_FILE_FILTERS }),
    readDemoAudio: async () => ({
      name: 'tessel-demo.mp3',
      type: 'audio/mpeg',
      dataBase64: await readFile(demoAudioPath, 'base64'),
      lastModified: 0,
    }),
    canStore: () => canStore(dataFolder),
  });

  serveContract(host, WINDOW, {
    getFullscreenState: () => getWindowFullscreenState(getMainWindow()),
    toggleFullscreen() {
      const window = getMainWindow();
      const fullscreen = window !== null && !window.isFullScreen();
      window?.setFullScreen(fullscreen);
      return { fullscreen };
    },
    setShowOnAir: (_event, onAir) => showEndGuard.setOnAir(onAir),
  });
}
