import { expect, test } from 'vitest';
import { checkExports, checkImports } from './checkImports.mjs';

const judge = (...files: [path: string, imported: string][]) =>
  checkImports(new Map(files.map(([path, imported]) => [path, `import { one } from '${imported}';`])), []);

test.each([
  ['engine/render/a.ts', '#shared', 'engine/ has no door to #shared; it may use none'],
  ['engine/numbers/a.ts', '../../shared/index', 'it leaves engine/ by the wall'],
  ['engine/numbers/a.ts', '../render/b', 'engine/render/ stands above engine/numbers/'],
  ['shared/output/a.ts', '#shell', 'shared/ has no door to #shell'],
  ['renderer/state/a.tsx', '../visualizer/loop/b', 'renderer/visualizer/ stands above renderer/state/'],
  [
    'renderer/visualizer/field/a.ts',
    '../post/b',
    'renderer/visualizer/post/ stands above renderer/visualizer/field/',
  ],
  ['renderer/stage/a.tsx', '../host/b', 'renderer/stage/ and renderer/host/ stand side by side'],
  ['renderer/somewhere/a.ts', '../page/b', 'renderer/somewhere/ has no floor yet'],
  [
    'desktop/output/parent/a.ts',
    '../helper/b',
    'desktop/output/parent/ and desktop/output/helper/ stand side by side',
  ],
  ['desktop/life/a.ts', '../../shell/chromium/b', 'it leaves desktop/ by the wall'],
  ['desktop/bridges/a.ts', '#shell', 'desktop/bridges/ has no door to #shell'],
  ['shell/a.ts', '#engine', 'shell/ has no door to #engine'],
  ['native/vexan/a.ts', '#shared', 'native/vexan/ has no door to #shared'],
  ['renderer/page/a.ts', '@tessel/vexan', 'renderer/ has no door to @tessel/vexan'],
])('%s may not import %s', (file, specifier, reason) => {
  expect(judge([file, specifier])).toEqual([
    expect.stringContaining(`${file} imports ${specifier}: ${reason}`),
  ]);
});

test('what the plan allows passes, but no files that lean on each other', () => {
  expect(judge(['desktop/output/parent/a.ts', '../status/b'], ['renderer/host/a.tsx', '#shared'])).toEqual(
    [],
  );
  expect(judge(['engine/a.ts', './b'], ['engine/b.ts', './c'], ['engine/c.ts', './a'])).toEqual([
    'These files lean on each other: engine/a.ts, engine/b.ts, engine/c.ts.',
  ]);
});

test('two names that differ only in case are refused', () => {
  expect(judge(['engine/Ring.tsx', 'react'], ['engine/ring.ts', 'react'])).toEqual([
    'engine/Ring.tsx and engine/ring.ts have one name on macOS and Windows.',
  ]);
});

test('a name that an earlier version’s file would answer to is refused', () => {
  const sources = new Map([
    ['engine/a.ts', "import { one } from './Ring';\nimport { two } from './moved';"],
    ['engine/Ring.tsx', ''],
    ['engine/moved.ts', ''],
  ]);
  expect(checkImports(sources, ['engine/ring.ts', 'engine/moved.tsx'])).toEqual([
    'engine/Ring.tsx needs another name: unpacked over an earlier version, engine/Ring.ts is found first.',
  ]);
});

test('what a file exports, another one names', () => {
  const sources = new Map([
    ['renderer/a.ts', 'export type Used = 1;\nexport async function left() {}\nconst own = left();'],
    ['renderer/a.test.ts', "import type { Used } from './a';"],
    ['engine/b.ts', 'export const offered = 1;\nexport interface Forgotten {}'],
  ]);
  expect(checkExports(sources)).toEqual([
    'renderer/a.ts exports left, which no other file names.',
    'engine/b.ts exports Forgotten, which no other file names.',
  ]);
});
