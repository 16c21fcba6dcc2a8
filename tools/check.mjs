// Compiles every room against only what it may use, and checks style and the way of every import and export.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { checkExports, checkImports } from './checkImports.mjs';
import { ensurePackages, ROOT } from './prepare.mjs';

const ROOMS = [
  'engine',
  'shared',
  'renderer',
  'desktop',
  'desktop/bridges',
  'shell',
  'shell/chromium/page',
  'tools',
  'tests',
];

function run(title, command, args, advice = '') {
  return new Promise((resolve) => {
    const child = spawn(process.execPath, [join(ROOT, command), ...args], { cwd: ROOT });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => (output += chunk));
    child.on('close', (code) => {
      if (code !== 0) console.error(`${title}:\n${output}${advice}`);
      resolve(code === 0);
    });
  });
}

/** @returns {Promise<boolean>} whether everything is in order; what isn't has been printed */
export async function check() {
  const faults = [...checkImports(), ...checkExports()];
  for (const fault of faults) console.error(fault);
  const results = await Promise.all([
    run(
      'style',
      'node_modules/@biomejs/biome/bin/biome',
      ['check', '--colors=off'],
      '`npx biome check --write` formats, and mends what it safely can.',
    ),
    ...ROOMS.map((room) => run(room, 'node_modules/typescript/bin/tsc', ['-p', room])),
  ]);
  return faults.length === 0 && results.every(Boolean);
}

if (process.argv[1] === join(ROOT, 'tools/check.mjs')) {
  await ensurePackages();
  const passed = await check();
  if (passed) console.log('Every room compiles, and the style is right.');
  process.exit(passed ? 0 : 1);
}
