import type { DevToolsSession } from './devToolsConnection';

/** For pages that nobody sees. Browsers from before July 2025 can't give a window's content a size. */
export const setPageSize = (session: DevToolsSession, width: number, height: number) =>
  session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false });
