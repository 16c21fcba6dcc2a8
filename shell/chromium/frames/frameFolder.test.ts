import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';

/** As in a new process: only its first folder clears up. */
async function startAnew() {
  vi.resetModules();
  return import('./frameFolder');
}

test.skipIf(process.platform === 'win32')(
  'folders of dead processes are cleared, but none that others can change, and none behind a link',
  async () => {
    const { createFrameFolder, removeWhereClosed } = await startAnew();
    const documents = createFrameFolder();
    writeFileSync(join(documents, 'song'), '');
    const leave = (name: string) =>
      join(dirname(documents), `tessel-frames-${2 ** 22 + 1}-${name}${process.pid}`);
    const [own, open, link] = [leave('own'), leave('open'), leave('link')];
    for (const folder of [own, open]) {
      mkdirSync(folder, { mode: 0o700 });
      writeFileSync(join(folder, 'picture'), '');
      symlinkSync(documents, join(folder, 'link'));
    }
    chmodSync(open, 0o777);
    symlinkSync(documents, link);

    removeWhereClosed((await startAnew()).createFrameFolder());
    expect(existsSync(own)).toBe(false);
    expect(readdirSync(open)).toEqual(expect.arrayContaining(['link', 'picture']));
    expect(readdirSync(link)).toEqual(['song']);
    unlinkSync(link);
    rmSync(open, { recursive: true });
    removeWhereClosed(documents);
  },
);
