import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { inTime } from '../inTime';
import { connectToBus } from './desktopBus';
import { openOutside, runOpener } from './openOutside';

/** It may have to start first. */
const FILE_MANAGER_PATIENCE_MS = 10_000;

/** The file managers of Linux desktops hear this on the session's bus. */
async function askFileManager(path: string): Promise<void> {
  const { DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder } = process.env;
  const bus = await connectToBus(address || `unix:path=${folder}/bus`);
  try {
    await bus.call({
      destination: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      args: [[pathToFileURL(path).href], ''],
    });
  } finally {
    bus.close();
  }
}

/** Shows a file among its neighbours, marked; only its folder where no file manager can do that. */
export async function showItemInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return runOpener(['open', '-R', path], path);
  if (process.platform === 'win32') {
    // It reads its own line, in which only the path may be quoted, and calls every end a failure.
    const options = { windowsVerbatimArguments: true };
    return runOpener(['explorer.exe', `/select,"${path}"`], path, options).catch(() => {});
  }
  const asked = inTime(askFileManager(path), FILE_MANAGER_PATIENCE_MS, 'No file manager answers.');
  return asked.catch(() => openOutside(dirname(path)));
}
