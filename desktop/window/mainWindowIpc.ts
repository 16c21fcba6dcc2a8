import { readFile } from 'node:fs/promises';
import { FILES, WINDOW } from '#shared';
import type { AppWindow, ChannelRegistry, Dialogs, FileFilter } from '#shell';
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
  /** Whether the disk has all that the page has stored. */
  readonly isStored: () => Promise<boolean>;
}

/** What the main window's page may ask about its window and the files it plays. */
export function installMainWindowIpc(
  host: ChannelRegistry,
  { getMainWindow, showEndGuard, dialogs, demoAudioPath, isStored }: MainWindowIpcOptions,
): void {
  serveContract(host, FILES, {
    openFile: () => dialogs.showOpenDialog(getMainWindow(), { filters: AUDIO_FILE_FILTERS }),
    readDemoAudio: async () => ({
      name: 'tessel-demo.mp3',
      type: 'audio/mpeg',
      dataBase64: await readFile(demoAudioPath, 'base64'),
      lastModified: 0,
    }),
    isStored,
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
