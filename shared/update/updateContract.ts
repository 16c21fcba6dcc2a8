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
  getStatus: { asks: 'desktop-update-get-status' },
  checkNow: { asks: 'desktop-update-check-now' },
  cancelDownload: { asks: 'desktop-update-cancel-download' },
  restartToUpdate: { asks: 'desktop-update-restart' },
  openManualDownload: { asks: 'desktop-update-open-download' },
  subscribeStatus: { hears: 'desktop-update-status' },
};
