import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { constants, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { ProcessGoneDetails } from '../../contract';
import { startUtility } from './utilityProcess';

const folder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
afterAll(() => rmSync(folder, { recursive: true }));

test.skipIf(process.platform === 'win32').each([
  ['process.abort()', 'crashed', constants.signals.SIGABRT],
  ["process.kill(process.pid, 'SIGSEGV')", 'crashed', constants.signals.SIGSEGV],
  ["process.kill(process.pid, 'SIGTERM')", 'killed', constants.signals.SIGTERM],
  ['process.exit(3)', 'abnormal-exit', 3],
])('after %s, a utility was %s', async (script, reason, exitCode) => {
  const entry = join(folder, 'utility.cjs');
  writeFileSync(entry, script);
  const details = await new Promise<ProcessGoneDetails>((gone) =>
    startUtility(
      entry,
      { serviceName: 'Test' },
      { whenReachable: Promise.resolve(), sendPort: () => null as never, gone },
    ),
  );
  expect(details).toMatchObject({ type: 'Utility', reason, exitCode, serviceName: 'Test' });
});
