import type { PageContract } from '../pageContract';
import type { ClipboardWriteResult, DemoAudioFile, DesktopFullscreenState } from './desktopRecords';

// What the main window's page may ask about the desktop itself. Contracts of other subjects stand beside their records.

interface FileOperations {
  openFile(): Promise<string | null>;
  readDemoAudio(): Promise<DemoAudioFile>;
  /** Settles once the disk has all that the page has stored until now; false when it can't take it, as a full one. */
  isStored(): Promise<boolean>;
}
export const FILES: PageContract<FileOperations> = {
  openFile: { asks: 'open-file' },
  readDemoAudio: { asks: 'desktop-demo-audio:read' },
  isStored: { asks: 'desktop-storage:is-stored' },
};

interface ClipboardOperations {
  writeText(text: string): Promise<ClipboardWriteResult>;
}
export const CLIPBOARD: PageContract<ClipboardOperations> = {
  writeText: { asks: 'clipboard:write-text' },
};

export interface WindowOperations {
  toggleFullscreen(): Promise<DesktopFullscreenState>;
  getFullscreenState(): Promise<DesktopFullscreenState>;
  subscribeFullscreenState(listener: (state: DesktopFullscreenState) => void): () => void;
  setShowOnAir(onAir: boolean): void;
}
export const WINDOW: PageContract<WindowOperations> = {
  toggleFullscreen: { asks: 'desktop-window-toggle-fullscreen' },
  getFullscreenState: { asks: 'desktop-window-get-fullscreen-state' },
  subscribeFullscreenState: { hears: 'desktop-window-fullscreen-state' },
  setShowOnAir: { tells: 'desktop-window-show-on-air' },
};
