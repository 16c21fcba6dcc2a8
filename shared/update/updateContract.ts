import type { PageContract } from '../pageContract';
import type { DesktopUpdateRestartResult, DesktopUpdateStatus, ManualDownloadResult } from './updateStatus';

/** What the main window's page may ask about updates. */
export interface UpdateOperations {
  getStatus(): Promise<DesktopUpdateStatus>;
  checkNow(): Promise<DesktopUpdateStatus>;
  cancelDownload(): Promise<DesktopUpdateStatus>;
  restartToUpdate(): Promise<DesktopUpdateRestartResult>;
  openManualDownload(): Promise<ManualDownloadResult>;
  subscribeStatus(listener: (status: DesktopUpdateStatus) => void): () => void;
}
export const UPDATES: PageContract<UpdateOperations> = {
  getStatus: { asks: 'desktop-update-get-status', takes: 0 },
  checkNow: { asks: 'desktop-update-check-now', takes: 0 },
  cancelDownload: { asks: 'desktop-update-cancel-download', takes: 0 },
  restartToUpdate: { asks: 'desktop-update-restart', takes: 0 },
  openManualDownload: { asks: 'desktop-update-open-download', takes: 0 },
  subscribeStatus: { hears: 'desktop-update-status' },
};
