import { accessSync, constants, lstatSync, readdirSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { browserDataFolders } from '../findBrowser.mjs';
import { homeForLinks } from './folderWithLinks';

/**
 * How all is called that Tessel reads again, and what people would miss of a browser's profile. Nobody may be shut out for
 * the rest: caches, crash reports, copies that somebody has made, what a disk keeps for itself.
 */
const NEEDED = /^([a-z\d-]+(\.json)?|Default|Preferences|MediaDeviceSalts|Local (State|Storage))$/;

/** The first file or folder that is needed, and that somebody else keeps from this user. */
function findForeign(path: string): string | undefined {
  let stats: Stats | undefined;
  let names: readonly string[] = [];
  try {
    stats = lstatSync(path);
    // Where a link leads is nobody's business here: browsers leave some that lead nowhere.
    if (stats.isSymbolicLink()) return;
    accessSync(path, constants.R_OK | constants.W_OK);
    if (stats.isDirectory()) names = readdirSync(path).filter((name) => NEEDED.test(name));
  } catch (error) {
    // Another Tessel may be at work there: what has gone meanwhile was nobody's.
    const isClosed = (error as NodeJS.ErrnoException).code === 'EACCES';
    return isClosed && stats && stats.uid !== process.getuid!() ? path : undefined;
  }
  for (const name of names) {
    const foreign = findForeign(join(path, name));
    if (foreign) return foreign;
  }
}

/**
 * What to do about a data folder, and what lies elsewhere for it, in which a start with "sudo" has left files to the
 * administrator; null where there are none. Browsers would begin anew without theirs, and say nothing.
 */
export function explainForeignFiles(dataFolder: string): string | null {
  // Windows knows no such starts.
  if (!process.getuid) return null;
  const found = [dataFolder, homeForLinks(dataFolder)]
    .flatMap((folder) => Object.values(browserDataFolders('', folder)))
    .map((folder) => ({ folder, foreign: findForeign(folder) }))
    .filter(({ foreign }) => foreign);
  if (found.length === 0) return null;
  const folders = found.map(({ folder }) => `"${folder}"`).join(' ');
  return `${found[0]!.foreign} belongs to somebody else. Make everything yours, then start again: sudo chown -R "$(id -un)" ${folders}`;
}
