/**
 * Channels between the main window's page and the main process that belong to the desktop itself. Channels of
 * other areas stand beside their own records.
 */
export const DESKTOP_CHANNELS = {
  openFile: 'open-file',
  readDemoAudio: 'desktop-demo-audio:read',
  writeClipboardText: 'clipboard:write-text',
  toggleFullscreen: 'desktop-window-toggle-fullscreen',
  getFullscreenState: 'desktop-window-get-fullscreen-state',
  fullscreenState: 'desktop-window-fullscreen-state',
  showOnAir: 'desktop-window-show-on-air',
} as const;
