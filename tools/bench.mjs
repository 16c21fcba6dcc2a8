// `npm run bench`: prints what the hot paths cost, each beside a limit measured in the same run.
// Arguments are handed to the runner: `npm run bench -- engine/analysis`.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { ensureBrowser, ensurePackages, ROOT } from './prepare.mjs';

await ensurePackages();
const env = { ...process.env, TESSEL_BROWSER: ensureBrowser(), TESSEL_BENCH: '1' };
const args = ['run', ...process.argv.slice(2), '--no-file-parallelism', '--disable-console-intercept'];
const { status } = spawnSync(process.execPath, [join(ROOT, 'node_modules/vitest/vitest.mjs'), ...args], {
  cwd: ROOT,
  stdio: 'inherit',
  env,
});
process.exit(status ?? 1);
