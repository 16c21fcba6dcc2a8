// Builds what changed: the pages, the main process, the scripts that bridges run and the shell's own page scripts.
// `npm run build` calls it alone; `npm start` and the window tests begin with it.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { ensurePackages, ROOT } from './prepare.mjs';

const DIST = join(ROOT, 'dist');

/** What the program says of itself wherever it runs; addresses that reports go to are settings of a release. */
const BUILD_CONFIG = {
  appVersion: JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8')).version,
  buildId: process.env.TESSEL_BUILD_ID ?? '',
  gitSha: spawnSync('git', ['rev-parse', 'HEAD'], { cwd: ROOT, encoding: 'utf8' }).stdout?.trim() ?? '',
  platform: process.platform,
  arch: process.arch,
};
const CONSTANTS = { DEV_BUILD: 'false', DESKTOP_BUILD_CONFIG: JSON.stringify(BUILD_CONFIG) };

/** @typedef {{ name: string, rooms: string[], configs: () => import('vite').InlineConfig[] }} Target */

/**
 * One classic script per entry: everything it needs is inside, since it runs where nothing can be imported.
 * @param {string} entry
 * @param {string} folder
 * @returns {import('vite').InlineConfig}
 */
function classicScript(entry, folder) {
  const name = basename(entry, '.ts');
  return {
    build: {
      outDir: join(DIST, folder),
      emptyOutDir: false,
      copyPublicDir: false,
      lib: {
        entry: join(ROOT, entry),
        formats: ['iife'],
        name: `${name}Script`,
        fileName: () => `${name}.js`,
      },
    },
  };
}

/** @type {Target[]} */
const TARGETS = [
  {
    name: 'pages',
    rooms: ['engine', 'shared', 'renderer', 'public'],
    configs: () => [
      {
        root: join(ROOT, 'renderer'),
        publicDir: join(ROOT, 'public'),
        base: './',
        define: CONSTANTS,
        worker: { format: 'es' },
        build: {
          outDir: join(DIST, 'renderer'),
          emptyOutDir: true,
          // Worklets and models are loaded by address; the pages' policies allow no data addresses.
          assetsInlineLimit: 0,
          chunkSizeWarningLimit: 4096,
          rolldownOptions: {
            input: ['index.html', 'output-stage.html']
              .map((page) => join(ROOT, 'renderer', page))
              .filter(existsSync),
          },
        },
      },
    ],
  },
  {
    name: 'main process',
    rooms: ['engine', 'shared', 'desktop', 'shell', 'native'],
    configs: () => [
      {
        define: CONSTANTS,
        build: {
          outDir: join(DIST, 'desktop'),
          emptyOutDir: false,
          copyPublicDir: false,
          ssr: true,
          target: 'node20',
          rolldownOptions: {
            input: { main: join(ROOT, 'desktop/main.ts') },
            output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
          },
        },
      },
      classicScript('desktop/bridges/main.ts', 'desktop/bridges'),
      ...['isolatedWorld', 'pageWorld', 'portRelayWorker'].map((name) =>
        classicScript(`shell/chromium/page/${name}.ts`, 'desktop/shell'),
      ),
    ],
  },
];

/** Tells two states of the source apart without reading it. */
function fingerprint(rooms) {
  const hash = createHash('sha256');
  const add = (path) => {
    const { size, mtimeMs } = statSync(join(ROOT, path));
    hash.update(`${path}\n${size}\n${mtimeMs}\n`);
  };
  const walk = (folder) => {
    for (const entry of readdirSync(join(ROOT, folder), { withFileTypes: true })) {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory()) walk(path);
      else if (!/\.(test|bench)\.tsx?$/.test(path)) add(path);
    }
  };
  for (const room of rooms) if (existsSync(join(ROOT, room))) walk(room);
  for (const file of ['package.json', 'package-lock.json', 'tools/build.mjs']) add(file);
  return hash.digest('hex');
}

export async function build() {
  const stamps = join(DIST, 'built');
  const due = TARGETS.map((target) => ({
    ...target,
    stamp: join(stamps, target.name.replaceAll(' ', '-')),
    state: fingerprint(target.rooms),
  })).filter(({ stamp, state }) => !existsSync(stamp) || readFileSync(stamp, 'utf8') !== state);
  if (due.length === 0) return;

  console.log(`Building the ${due.map(({ name }) => name).join(' and the ')} …`);
  const vite = await import('vite');
  for (const { configs, stamp, state } of due) {
    rmSync(stamp, { force: true });
    for (const config of configs())
      await vite.build({ configFile: false, logLevel: 'warn', root: ROOT, ...config });
    mkdirSync(stamps, { recursive: true });
    writeFileSync(stamp, state);
  }
}

if (process.argv[1] === join(ROOT, 'tools/build.mjs')) {
  ensurePackages();
  await build();
}
