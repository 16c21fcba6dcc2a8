import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { homeForLinks } from '../application/folderWithLinks';
import { browserDataFolders, findBrowser } from '../findBrowser.mjs';
import { MAIN_BROWSER, whenProfileIsFree } from './browserProfile';

/**
 * Removes the data folder of an application that has ended, however it did, with what lies elsewhere for it: only once
 * its browser has gone, too, which would write it anew.
 */
export async function removeDataFolder(dataFolder: string): Promise<void> {
  for (const folder of [dataFolder, homeForLinks(dataFolder)])
    for (const path of Object.values(browserDataFolders(findBrowser() ?? '', folder))) {
      await whenProfileIsFree(join(path, MAIN_BROWSER));
      await rm(path, { recursive: true, force: true, maxRetries: 10 });
    }
}
