import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createNextProgram } from './nextProgram';

let folder: string;
let programPath: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessel-next-'));
  programPath = join(folder, 'Tessel.AppImage');
  writeFileSync(programPath, 'old', { mode: 0o755 });
});
afterEach(() => rmSync(folder, { recursive: true }));

/** A new version that does this when it starts. */
function stage(script: string) {
  const path = join(folder, 'staged');
  const text = `#!/bin/sh\n${script}\n`;
  writeFileSync(path, text, { mode: 0o600 });
  return { path, sha512: createHash('sha512').update(text).digest('base64'), size: text.length };
}
const findObstacle = (script: string, signal = new AbortController().signal) =>
  createNextProgram(programPath, folder).findObstacle(stage(script), signal);

describe.skipIf(process.platform === 'win32')('a new program', () => {
  test('takes the old one’s place when it has started, also if its copy was lost meanwhile', async () => {
    const next = createNextProgram(programPath, folder);
    const staged = stage('[ "$1" = --tessel-trial ]');
    expect(await next.findObstacle(staged, new AbortController().signal)).toBeNull();
    expect(readFileSync(programPath, 'utf8')).toBe('old');
    writeFileSync(`${programPath}.new`, 'cut sh');
    await next.takePlace(staged);
    expect(readFileSync(programPath)).toEqual(readFileSync(staged.path));
    expect(readdirSync(folder)).toEqual(['Tessel.AppImage', 'staged']);
  });

  test.each([
    ['its own sentence', 'It needs more.', 'echo "a warning\nIt needs more." >&2; exit 1'],
    [
      'its error',
      'Error: lost',
      'echo "x.js:1\n\nError: lost\n    at x.js:1\n}\n\nNode.js v24.0.0" >&2; exit 1',
    ],
    ['no word', 'It ends without a word.', 'kill -9 $$'],
  ])('that doesn’t start leaves %s, and nothing else', async (_, obstacle, script) => {
    expect(await findObstacle(script)).toBe(obstacle);
    expect(readdirSync(folder)).toEqual(['Tessel.AppImage', 'staged']);
  });

  test('is ended when its start is no longer wanted, which is no fault of its own', async () => {
    const end = new AbortController();
    const begun = join(folder, 'begun');
    const trial = findObstacle(`echo $$ > ${begun}; exec sleep 600`, end.signal);
    const refused = expect(trial).rejects.toThrow('aborted');
    // The file is there before the number is.
    await expect.poll(() => readFileSync(begun, 'utf8')).toMatch(/\d\n/);
    end.abort();
    await refused;
    const isRunning = () => {
      try {
        return process.kill(Number(readFileSync(begun, 'utf8')), 0);
      } catch {
        return false;
      }
    };
    await expect.poll(isRunning).toBe(false);
  });
});
