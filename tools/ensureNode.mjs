// Says in one sentence that Node is too old. It comes before everything else and is written so that any Node since 12
// can read it: all others would fail at the first line that is newer than they are.
import { readFileSync } from 'node:fs';

/** @returns {[major: number, minor: number]} */
export function readWantedNode() {
  const file = new URL('../package.json', import.meta.url);
  return JSON.parse(readFileSync(file, 'utf8')).engines.node.match(/\d+/g).map(Number);
}

export function ensureNode() {
  const wanted = readWantedNode();
  const own = process.versions.node.split('.').map(Number);
  if (own[0] > wanted[0] || (own[0] === wanted[0] && own[1] >= wanted[1])) return;
  console.error(
    `Tessel needs Node ${wanted[0]}.${wanted[1]} or newer, and this is ${process.version}: install a newer one.`,
  );
  process.exit(1);
}
