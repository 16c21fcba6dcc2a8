// `npm test`: prepares the machine, checks and builds everything, then runs every test with one summary.
// Arguments are handed to the test runner: `npm test -- --project node engine/`.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { ensureBrowser, ensurePackages, ensureWindowTools, ROOT } from './prepare.mjs';

ensurePackages();
process.env.TESSEL_BROWSER = ensureBrowser();
ensureWindowTools();

const { check } = await import('./check.mjs');
const checked = await check();
const args = [join(ROOT, 'node_modules/vitest/vitest.mjs'), 'run', ...process.argv.slice(2)];
const tested = spawnSync(process.execPath, args, { cwd: ROOT, stdio: 'inherit' }).status === 0;
if (!checked) console.error('The tests ran, but the checks above found errors.');
process.exit(checked && tested ? 0 : 1);
