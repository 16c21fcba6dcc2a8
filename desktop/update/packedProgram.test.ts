import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { startReplacement } from './packedProgram';

const folder = mkdtempSync(join(tmpdir(), 'tessel-packed-'));
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  ['a newer version', 'program="$cache/new"\n', true],
  ['itself', 'program="$cache/old"\n', false],
  ['somebody else’s program', '\x7fELF', false],
  ['nothing', null, false],
])('a start that finds %s where its program lay', (_, header, isReplaced) => {
  const programPath = join(folder, 'Tessel.AppImage');
  rmSync(programPath, { force: true });
  if (header !== null) writeFileSync(programPath, `#!/bin/sh\n${header}`);
  const relaunch = vi.fn();
  const exit = vi.fn() as unknown as () => never;
  startReplacement({ isPackaged: true, getAppPath: () => '/cache/old', relaunch, exit }, programPath);
  expect(exit).toHaveBeenCalledTimes(isReplaced ? 1 : 0);
  if (isReplaced) expect(relaunch).toHaveBeenCalledWith(expect.objectContaining({ program: programPath }));
});
