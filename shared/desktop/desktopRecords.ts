/** Whether the main window fills its screen. */
export interface DesktopFullscreenState {
  fullscreen: boolean;
}

/** The demo track that ships with the application, whole, in the form that a page can turn into a file. */
export interface DemoAudioFile {
  name: string;
  type: string;
  dataBase64: string;
  lastModified: number;
}

export type ClipboardWriteResult = { ok: true } | { ok: false; reason: 'invalid-text' };

/** What the main window's page may do with its window. */
export interface DesktopWindowControls {
  /** Resolves with the state that was asked for; the window may need a moment longer. */
  toggleFullscreen(): Promise<DesktopFullscreenState>;
  /** The last state heard of: false until the first subscriber or push has corrected it. */
  getFullscreenState(): DesktopFullscreenState;
  /** Calls the listener at once, and again with every state heard of. Returns the unsubscribe operation. */
  subscribeFullscreenState(listener: (state: DesktopFullscreenState) => void): () => void;
  /** While a show is on air, the operator is asked before the window closes or the application quits. */
  setShowOnAir(onAir: boolean): void;
  /** What was said last. */
  isShowOnAir(): boolean;
}
