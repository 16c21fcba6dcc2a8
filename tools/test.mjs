// `npm test`: prepares the machine, checks and builds everything, then runs every test with one summary.
// Arguments are handed to the test runner: `npm test -- --project node engine/`.
import { relative } from 'node:path';
import { ensureBrowser, ensureFolder, ensurePackages, ensureWindowTools, ROOT } from './prepare.mjs';

await ensurePackages();
ensureFolder();
process.env.TESSEL_BROWSER = ensureBrowser();
ensureWindowTools();

const { check } = await import('./check.mjs');
const checked = await check();

process.chdir(ROOT);
const { parseCLI, startVitest } = await import('vitest/node');
const { filter, options } = parseCLI(['vitest', 'run', ...process.argv.slice(2)]);
if (process.platform !== 'linux' && !options.project) {
  console.log('The tests of real windows are left out: they need a virtual display, which only Linux has.');
  options.project = '!window';
}

/** @param {string[]} files */
async function run(files, change = {}) {
  process.exitCode = 0;
  const { state } = await startVitest('test', files, { ...options, ...change });
  const modules = state.getTestModules();
  const atFault = state.getUnhandledErrors().map((error) => Object(error).VITEST_TEST_PATH);
  const isDone = (path) =>
    modules.some((module) => module.moduleId === path && ['passed', 'skipped'].includes(module.state()));
  return {
    hasPassed: !process.exitCode,
    tests: modules.flatMap((module) => [...module.children.allTests()]),
    /** What failed, and what the failure of something else has kept from running. */
    filesToRepeat: state.getPaths().filter((path) => atFault.includes(path) || !isDone(path)),
  };
}

let { hasPassed, tests, filesToRepeat } = await run(filter);
// Real browsers on a crowded machine miss a moment now and then. What fails twice is a fault, so the second try is a
// quiet one: nothing is left of the first, and nothing else runs beside it.
if (!hasPassed && filesToRepeat.length > 0) {
  console.log(`Once more: ${filesToRepeat.map((path) => relative(ROOT, path)).join(', ')}`);
  const again = await run(filesToRepeat, { fileParallelism: false });
  const isRepeated = (test) => filesToRepeat.includes(test.module.moduleId);
  const passedNow = new Set(again.tests.filter((test) => test.ok()).map(({ fullName }) => fullName));
  for (const test of tests.filter((test) => !test.ok() && passedNow.has(test.fullName)))
    console.log(`Only at the second try: ${test.fullName}`);
  tests = [...tests.filter((test) => !isRepeated(test)), ...again.tests];
  hasPassed = again.hasPassed;
}

const count = (state) => tests.filter((test) => test.result().state === state).length;
console.log(`${count('passed')} passed, ${count('failed')} failed, ${count('skipped')} skipped`);
if (!checked) console.error('The tests ran, but the checks above found errors.');
process.exit(checked && hasPassed ? 0 : 1);
