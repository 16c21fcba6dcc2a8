import { lstatSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Removes what a path names, if there is anything, with all that is in it. Node's own `rmSync` keeps some of it in many
 * versions (24.12 is one), and says nothing: links that lead nowhere, and on Windows whatever lies below an umlaut.
 * @param {string} path
 */
export function removeSync(path) {
  try {
    if (lstatSync(path).isDirectory()) {
      for (const name of readdirSync(path)) removeSync(join(path, name));
      rmdirSync(path);
    } else unlinkSync(path);
  } catch (error) {
    if (error.code !== 'ENOENT') throw error;
  }
}
