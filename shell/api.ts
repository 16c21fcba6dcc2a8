// The one way to a desktop shell. Everything that knows how it is done (an installed browser, its flags, sockets) stays
// behind this door, so that another shell could take its place. What a shell can do stands in `contract/`.

export { removeDataFolder } from './chromium/browser/removeDataFolder';
export { endWithThisProcess } from './chromium/endWithThisProcess';
export { explainPath } from './chromium/explainPath';
export { onceReleased, onceReleasedSync } from './chromium/onceReleased';
export { removeSync } from './chromium/removeSync.mjs';
export { replaceFile } from './chromium/replaceFile';
export { createShell } from './chromium/shell';
export { readStoredFile } from './chromium/storedFile';
export { connectToParent } from './chromium/utility/parentConnection';
export type * from './contract';
