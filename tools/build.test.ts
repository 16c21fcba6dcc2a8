import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';

const root = fileURLToPath(new URL('..', import.meta.url));
const needed = [
  'package.json',
  'package-lock.json',
  ...['build', 'ensureNode', 'prepare'].map((name) => `tools/${name}.mjs`),
  ...['application/heldFolder', 'findBrowser', 'removeSync'].map((name) => `shell/chromium/${name}.mjs`),
];
/** Stands in for the real one, which takes seconds. */
const BUNDLE = `import { mkdirSync, writeFileSync } from 'node:fs';
const [folder] = process.argv.slice(2);
mkdirSync(folder + '/desktop');
if (process.env.IS_CUT_SHORT) process.kill(process.ppid, 'SIGKILL') && process.exit();
writeFileSync(folder + '/package.json', '{}');
if (process.env.CHANGE) writeFileSync('engine/index.ts', process.env.CHANGE);
`;
let folder: string;
const running = new Set<ChildProcess>();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessel-build-'));
  for (const file of needed) cpSync(join(root, file), join(folder, file));
  for (const room of ['engine', 'shared', 'renderer', 'public', 'desktop', 'native', 'build'])
    mkdirSync(join(folder, room));
  writeFileSync(join(folder, 'tools/bundle.mjs'), BUNDLE);
});
afterEach(() => {
  for (const program of running) program.kill('SIGKILL');
  running.clear();
  rmSync(folder, { recursive: true, force: true });
});

/** With a module of the folder's own as `it`. */
const script = (module: string, code: string) => [
  '--input-type=module',
  '-e',
  `import * as it from '${pathToFileURL(join(folder, module))}'; ${code}`,
];

function build(env = {}) {
  const code = 'process.stdout.write((await it.build()) + "\\n")';
  const options = { cwd: folder, env: { ...process.env, ...env }, encoding: 'utf8' } as const;
  const { stdout } = spawnSync(process.execPath, script('tools/build.mjs', code), options);
  return stdout.trim().split('\n').at(-1)!;
}

function update(change: string) {
  writeFileSync(join(folder, 'engine/index.ts'), change);
  return build();
}

/** As every process of the application does. */
async function run(program: string) {
  const code = `it.holdFolder(${JSON.stringify(program)}); setInterval(() => {}, 1000); setTimeout(console.log, 100, 'runs')`;
  const child = spawn(process.execPath, script('shell/chromium/application/heldFolder.mjs', code));
  running.add(child);
  await once(child.stdout, 'data');
  return child;
}

test('a build stays for as long as somebody runs it, however many come after it', async () => {
  const first = update('1');
  const [one, other] = [await run(first), await run(first)];
  for (const change of ['2', '3', '4']) expect(existsSync(update(change)), change).toBe(true);
  one.kill('SIGKILL');
  await once(one, 'exit');
  update('5');
  expect(existsSync(first)).toBe(true);
  other.kill('SIGKILL');
  await once(other, 'exit');
  const last = update('6');
  expect(existsSync(first)).toBe(false);
  // Whoever goes back to the version before finds it as it was.
  const newest = update('7');
  expect(update('6')).toBe(last);
  expect(update('7')).toBe(newest);
});

test('what has changed is built, whatever dates and listings say, and only that', () => {
  const elsewhere = mkdtempSync(join(folder, 'elsewhere'));
  writeFileSync(join(elsewhere, 'deep.ts'), 'old');
  // As Windows lists a folder that OneDrive keeps.
  symlinkSync(elsewhere, join(folder, 'engine/linked'), 'junction');
  const first = build();
  renameSync(join(first, 'desktop'), join(folder, 'built'));
  symlinkSync(join(folder, 'built'), join(first, 'desktop'), 'junction');
  // As an editor leaves beside what is being changed.
  symlinkSync('nowhere', join(folder, 'engine/.#index.ts'), 'junction');
  expect(build()).toBe(first);

  const { atime, mtime } = statSync(join(elsewhere, 'deep.ts'));
  writeFileSync(join(elsewhere, 'deep.ts'), 'new');
  utimesSync(join(elsewhere, 'deep.ts'), atime, mtime);
  expect(build()).not.toBe(first);
});

test('what somebody changes while it is built is never taken for the source before', () => {
  writeFileSync(join(folder, 'engine/index.ts'), 'before');
  const mixed = build({ CHANGE: 'after' });
  expect(update('before')).not.toBe(mixed);
});

test('a build that was cut short is never taken for one, and goes', () => {
  const builds = join(folder, 'dist/builds/application');
  build({ IS_CUT_SHORT: 1 });
  expect(readdirSync(builds)).toHaveLength(1);
  const whole = build();
  expect(readdirSync(whole)).toContain('package.json');
  expect(readdirSync(builds)).toHaveLength(2);
  // As a power cut leaves it, or a virus scanner.
  writeFileSync(join(whole, 'package.json'), '');
  const next = build();
  expect(next).not.toBe(whole);
  expect(build()).toBe(next);
});

test('what earlier versions have built goes with the second build after them, since one may be open', () => {
  const leaveEarlierBuild = () => {
    for (const part of ['built', 'desktop']) mkdirSync(join(folder, 'dist', part), { recursive: true });
  };
  for (const round of ['first', 'second']) {
    leaveEarlierBuild();
    update(`${round}, after it`);
    expect(readdirSync(join(folder, 'dist'))).toEqual(['builds', 'desktop']);
    update(`${round}, later`);
    expect(readdirSync(join(folder, 'dist'))).toEqual(['builds']);
  }
});
