import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DocumentSettings } from '../documentMessages';

/** The built scripts that the shell itself puts into pages. */
export interface PageScripts {
  /** The shell's own half, followed by the window's bridge script. */
  isolatedWorld(settings: DocumentSettings, bridgeScriptPath: string | undefined): string;
  readonly pageWorld: string;
  /** Files that pages load by themselves, by name. */
  readonly served: ReadonlyMap<string, string>;
}

export function readPageScripts(folder: string): PageScripts {
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  const isolatedWorld = read('isolatedWorld.js');
  const blank = '<!doctype html><meta charset="utf-8"><title>Tessel</title><body style="background:#0a0b0f">';
  return {
    isolatedWorld(settings, bridgeScriptPath) {
      const bridge = bridgeScriptPath === undefined ? '' : readFileSync(bridgeScriptPath, 'utf8');
      // Embedded documents have no shell to talk to, so no bridge either.
      return `var shellSettings = ${JSON.stringify(settings)};\n${isolatedWorld}\nif (window === window.top) {\n${bridge}\n}`;
    },
    pageWorld: read('pageWorld.js'),
    served: new Map([
      ['portRelayWorker.js', read('portRelayWorker.js')],
      ['blank.html', blank],
    ]),
  };
}
