// Writes a whole build into an empty folder: `node tools/bundle.mjs FOLDER`, and with `--with-tests` also what only tests
// and developers' tools start. A process of its own, since on Windows nobody can replace the bundler's native code for as
// long as somebody lives who has loaded it.
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { build } from 'vite';
import { PAGE_HOST } from '../shared/identity.mjs';
import { NATIVE_PACKAGES, readBuildConfig } from './build.mjs';
import { fail, ROOT } from './prepare.mjs';

/** As the bundler names modules: with slashes, on Windows too. */
const ENGINE = join(ROOT, 'engine/').replaceAll('\\', '/');

/**
 * Pages with everything they load by themselves: workers, worklets, models, pictures.
 * @param {string} root
 * @param {string} outDir
 * @param {string[]} entries
 * @returns {import('vite').InlineConfig}
 */
const pages = (root, outDir, entries) => ({
  root: join(ROOT, root),
  publicDir: join(ROOT, 'public'),
  base: './',
  worker: {
    format: 'es',
    // The engine only declares. A worker leaves out all that it doesn't use of it, tables included, and begins sooner.
    rolldownOptions: { treeshake: { moduleSideEffects: (id) => !id.startsWith(ENGINE) } },
  },
  build: {
    outDir,
    emptyOutDir: false,
    copyPublicDir: root === 'renderer',
    // What the pages contain of others has to come with its license.
    license: root === 'renderer' && { fileName: 'licenses.md' },
    // Worklets and models are loaded by address; the pages' policies allow no data addresses.
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 4096,
    rolldownOptions: {
      input: entries.map((entry) => join(ROOT, root, entry)).filter(existsSync),
      // Reports name the classes of the rendering library.
      output: { keepNames: true },
    },
  },
});

/**
 * Programs that Node runs, side by side in one folder.
 * @param {string} outDir
 * @param {Record<string, string>} entries
 * @returns {import('vite').InlineConfig}
 */
const programs = (outDir, entries) => ({
  // What packages would be looked up later may be another version's by then, or gone.
  ssr: { noExternal: true, external: NATIVE_PACKAGES },
  build: {
    outDir,
    emptyOutDir: false,
    copyPublicDir: false,
    license: { fileName: 'licenses.md' },
    ssr: true,
    target: 'node20',
    rolldownOptions: {
      input: Object.fromEntries(Object.entries(entries).map(([name, entry]) => [name, join(ROOT, entry)])),
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
});

/**
 * One classic script with everything it needs inside, since it runs where nothing can be imported.
 * @param {string} outDir
 * @param {string} entry
 * @returns {import('vite').InlineConfig}
 */
const classicScript = (outDir, entry) => ({
  build: {
    outDir,
    emptyOutDir: false,
    copyPublicDir: false,
    lib: {
      entry: join(ROOT, entry),
      formats: ['iife'],
      name: `${basename(entry, '.ts')}Script`,
      fileName: () => `${basename(entry, '.ts')}.js`,
    },
  },
});

/** What the shell itself puts into pages; it looks for them beside the main program. */
const shellScripts = (outDir) =>
  ['page/isolatedWorld', 'page/pageWorld', 'page/portRelayWorker', 'frames/page/frameWorker'].map((name) =>
    classicScript(`${outDir}/shell`, `shell/chromium/${name}.ts`),
  );

const APPLICATION = [
  pages('renderer', 'renderer', ['index.html', 'output-stage.html', 'display-output.html']),
  programs('desktop', {
    main: 'desktop/main.ts',
    audioCaptureUtility: 'desktop/capture/utility/utilityMain.ts',
    desktopUpdateTrustUtility: 'desktop/update/release/trustUtilityMain.ts',
  }),
  classicScript('desktop/bridges', 'desktop/bridges/main.ts'),
  classicScript('desktop/bridges', 'desktop/bridges/display.ts'),
  classicScript('desktop/bridges', 'desktop/bridges/stage.ts'),
  ...shellScripts('desktop'),
];

/** A page's own policy has to name the host that it comes from: it writes %PAGE_HOST%. */
export const PAGE_CONSTANTS = { 'import.meta.env.PAGE_HOST': JSON.stringify(PAGE_HOST) };

/** What the source finds defined where developers look into it. */
export const DEVELOPMENT_CONSTANTS = { DEV_BUILD: 'true', RAYMARCH_AUDIT_FIXTURE: '"1"' };

const FOR_TESTS = [
  // The application as developers' tools see it, with what only they need.
  ...APPLICATION.map((config) => ({
    ...config,
    define: DEVELOPMENT_CONSTANTS,
    build: { ...config.build, outDir: `development/${config.build?.outDir}` },
  })),

  pages('tests/shellProgram/page', 'shellProgram/page', ['index.html']),
  programs('shellProgram/program', {
    main: 'tests/shellProgram/main.ts',
    utility: 'tests/shellProgram/utility.ts',
  }),
  classicScript('shellProgram/program', 'tests/shellProgram/bridge.ts'),
  ...shellScripts('shellProgram/program'),

  pages('tests/barsProgram/page', 'barsProgram/page', ['index.html', 'stage.html']),
  programs('barsProgram/program', {
    main: 'tests/barsProgram/main.ts',
    helper: 'tests/barsProgram/helper.ts',
  }),
  classicScript('barsProgram/program', 'tests/barsProgram/bridge.ts'),
  ...shellScripts('barsProgram/program'),

  pages('tests/offscreenProgram/page', 'offscreenProgram/page', ['index.html']),
  programs('offscreenProgram/program', { main: 'tests/offscreenProgram/main.ts' }),
  classicScript('offscreenProgram/program', 'tests/offscreenProgram/bridge.ts'),
  ...shellScripts('offscreenProgram/program'),
];

const RELEASE_NOTES = 'desktop/changelog/releases';

/** What the application reads while it runs, and where. */
const DOCUMENTS = {
  'build/icon.png': 'build/icon.png',
  'desktop/legal/documents/EULA.txt': 'EULA.txt',
  'desktop/legal/documents/TERMS_AT_A_GLANCE.txt': 'TERMS_AT_A_GLANCE.txt',
  ...Object.fromEntries(
    readdirSync(join(ROOT, RELEASE_NOTES)).map((name) => [
      `${RELEASE_NOTES}/${name}`,
      `changelog-releases/${name}`,
    ]),
  ),
};

/** @param {string} folder */
async function bundle(folder, withTests) {
  // What tests build is what people start: the libraries' development halves would be built in otherwise.
  process.env.NODE_ENV = 'production';
  const constants = {
    ...PAGE_CONSTANTS,
    DEV_BUILD: 'false',
    DESKTOP_BUILD_CONFIG: JSON.stringify(readBuildConfig()),
  };
  await Promise.all(
    [...APPLICATION, ...(withTests ? FOR_TESTS : [])].map(({ define, build: own, ...config }) =>
      build({
        configFile: false,
        logLevel: 'warn',
        root: ROOT,
        define: { ...constants, ...define },
        build: { ...own, outDir: join(folder, own?.outDir ?? '') },
        ...config,
      }),
    ),
  );
  for (const [from, to] of Object.entries(DOCUMENTS)) {
    mkdirSync(dirname(join(folder, to)), { recursive: true });
    copyFileSync(join(ROOT, from), join(folder, to));
  }
  // It says who the program is.
  const { productName, version } = JSON.parse(readFileSync(join(ROOT, 'package.json'), 'utf8'));
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ productName, version, type: 'module' }));
}

if (process.argv[1] === join(ROOT, 'tools/bundle.mjs')) {
  const [folder, withTests] = process.argv.slice(2);
  if (!folder) fail('Name the folder to fill: node tools/bundle.mjs FOLDER');
  await bundle(resolve(folder), withTests === '--with-tests').catch((error) =>
    // The bundler adds where in itself it noticed, which says nothing to anybody here.
    fail(error.message.split('\n\nStack backtrace')[0]),
  );
}
