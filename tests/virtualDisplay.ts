import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { encodePng, toRedFirst } from '../tools/pngFile.mjs';
import { own } from './ownProcesses';
import { removeFolder, until } from './tesselApp';

/** A screen of its own with a window manager, where real windows open and real keys are pressed. */
export interface VirtualDisplay {
  /** For the programs that are to open their windows here. */
  readonly env: { readonly DISPLAY: string };
  /** One real input or window command, such as `xdotool('key', 'F11')`; gives what it prints. */
  xdotool(...args: readonly string[]): string;
  /** Puts another keyboard in place, such as "ru". */
  setKeyboard(layout: string): void;
  /** What the screen shows now, frames and browser furniture included. */
  readPixels(): Pixels;
  /** The same, as a PNG file to be looked at. */
  screenshot(path: string): void;
  close(): void;
}

/** A picture, 4 bytes a pixel: blue, green, red, unused. */
export interface Pixels {
  readonly width: number;
  readonly height: number;
  readonly bytes: Buffer;
}

export async function openVirtualDisplay({ width = 1440, height = 900 } = {}): Promise<VirtualDisplay> {
  const folder = mkdtempSync(join(tmpdir(), 'tessel-display-'));
  // The server itself finds a free number, and keeps its picture in a file. It would begin anew, and end its window
  // manager, whenever the last program leaves.
  const options = `-displayfd 3 -screen 0 ${width}x${height}x24 -nolisten tcp -noreset`.split(' ');
  const server = own(
    spawn('Xvfb', ['-fbdir', folder, ...options], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] }),
  );
  const number = await new Promise<string>((resolve, reject) => {
    (server.stdio[3] as Readable).once('data', (text: Buffer) => resolve(text.toString().trim()));
    server.once('exit', () => reject(new Error('The virtual display could not be started.')));
  });
  const env = { DISPLAY: `:${number}` };
  const manager = own(spawn('openbox', [], { env: { ...process.env, ...env }, stdio: 'ignore' }));

  const readPixels = (): Pixels => {
    const file = readFileSync(join(folder, 'Xvfb_screen0'));
    // The file begins with its header's size; a table of colours follows, 12 bytes each.
    const start = file.readUInt32BE(0) + file.readUInt32BE(76) * 12;
    return { width, height, bytes: file.subarray(start, start + width * height * 4) };
  };
  const run = (command: string, args: readonly string[]) =>
    execFileSync(command, args, {
      env: { ...process.env, ...env },
      encoding: 'utf8',
      stdio: 'pipe',
    }).trim();
  const xdotool = (...args: readonly string[]) => run('xdotool', args);
  // Only it answers this; keys that close and move windows are its own.
  await until('the window manager is there', () => xdotool('get_num_desktops'));

  return {
    env,
    xdotool,
    setKeyboard: (layout) => void run('setxkbmap', [layout]),
    readPixels,
    screenshot: (path) => writeFileSync(path, encodePng(width, height, toRedFirst(readPixels().bytes))),
    close() {
      manager.kill('SIGKILL');
      server.kill('SIGTERM');
      removeFolder(folder);
    },
  };
}
