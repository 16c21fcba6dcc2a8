// Holds every import against the plan of the house: which rooms a file may enter, and by which door; which folders
// stand below its own; and that no two files lean on each other. And every export: somebody has to take it.
// `npm run check` runs it; it takes no package.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path/posix';
import { ROOT } from './prepare.mjs';

/** The doors to other rooms that each room may use; own files it reaches by their place. */
const DOORS = {
  engine: [],
  shared: ['#engine'],
  renderer: ['#engine', '#shared', '#identity', '#shell/keyboard'],
  'desktop/bridges': ['#engine', '#shared', '#shell/page'],
  desktop: ['#engine', '#shared', '#identity', '#shell', '@tessel/vexan', '@tessel/audio-capture'],
  shell: ['#identity', '@tessel/pictures'],
  'native/pictures': [],
  'native/vexan': ['@tessel/pictures'],
  'native/audio-capture': [],
};

/**
 * The folders of a room from the ground up: each uses only those named before it. Folders on one floor, side by side
 * in a list of their own, never use each other. What lies beside the folders belongs to no floor.
 */
const FLOORS = {
  engine: ['numbers', 'contracts', 'render', 'acoustics', 'camera', 'sources', 'controls', 'analysis'],
  shared: [
    'desktop',
    'capture',
    'output',
    'monitor',
    'stage',
    'structureExport',
    'automation',
    'update',
    'legal',
    'changelog',
    'support',
    'probe',
  ],
  renderer: [
    'page',
    'theme',
    'state',
    'audio',
    'visualizer',
    'operator',
    'automation',
    'update',
    'legal',
    'changelog',
    'support',
    'performer',
    ['host', 'stage'],
  ],
  'renderer/visualizer': [
    'gpu',
    'field',
    'volume',
    'post',
    'runtime',
    'diagnostics',
    'loop',
    'recovery',
    'scene',
    ['pictures', 'development'],
  ],
  desktop: [
    'life',
    'rules',
    'crashReports',
    'window',
    'capture',
    'automation',
    'output',
    'update',
    'legal',
    'changelog',
    'support',
    'probe',
    'bridges',
  ],
  'desktop/output': ['wire', 'status', 'coordinator', 'monitor', ['parent', 'helper']],
};

/** What the checks leave to the tests themselves. */
const IS_TEST = /\.(?:test|bench|fixture)\.tsx?$|\/testing\//;
const EXPORT =
  /^export (?:declare )?(?:async )?(?:abstract )?(const|let|function\*?|class|interface|type|enum) ([\w$]+)/gm;
const IMPORT = /(?:^|[\s;])(?:import|export)\s[^'";]*?from\s*'([^']+)'|(?:^|[^.\w])import\s*\(?\s*'([^']+)'/g;

function listSources() {
  const sources = new Map();
  const walk = (folder) => {
    for (const entry of readdirSync(join(ROOT, folder), { withFileTypes: true })) {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory()) {
        if (entry.name !== 'node_modules') walk(path);
      } else if (/^[^.].*\.(?:tsx?|mjs)$/.test(entry.name))
        sources.set(path, readFileSync(join(ROOT, path), 'utf8'));
    }
  };
  for (const room of ['engine', 'shared', 'renderer', 'desktop', 'shell', 'native', 'tools', 'tests'])
    walk(room);
  return sources;
}

const inside = (path, folder) => path.startsWith(`${folder}/`);

/** The sentence that says what is wrong with one import, or null. */
function judgeDoor(file, specifier, target) {
  const room = Object.keys(DOORS).find((name) => inside(file, name));
  if (!room) return null;
  const offered = DOORS[room];
  const own = room === 'desktop/bridges' ? 'desktop' : room;
  if (/^(?:#|@tessel\/)/.test(specifier))
    return offered.some((door) => specifier === door || (door.startsWith('@') && inside(specifier, door)))
      ? null
      : `${room}/ has no door to ${specifier}; it may use ${offered.join(', ') || 'none'}`;
  if (target && !inside(target, own))
    return `it leaves ${own}/ by the wall; other rooms have doors: ${offered.join(', ') || 'none from here'}`;
  return null;
}

function judgeFloor(file, target) {
  for (const [room, floors] of Object.entries(FLOORS)) {
    if (!inside(file, room) || !inside(target, room)) continue;
    const [from, to] = [file, target].map((path) => {
      const parts = path.slice(room.length + 1).split('/');
      return parts.length > 1 ? parts[0] : null;
    });
    if (from === null || to === null || from === to) continue;
    const [own, other] = [from, to].map((folder) =>
      floors.findIndex((floor) => [floor].flat().includes(folder)),
    );
    for (const [at, folder] of [
      [own, from],
      [other, to],
    ])
      if (at === -1)
        return `${room}/${folder}/ has no floor yet: give it its place in tools/checkImports.mjs`;
    if (other === own)
      return `${room}/${from}/ and ${room}/${to}/ stand side by side and never use each other`;
    if (other > own) return `${room}/${to}/ stands above ${room}/${from}/`;
  }
  return null;
}

/** Every group of files that lean on each other, whatever the way round. */
function findCircles(graph) {
  const [order, low, stack, onStack, circles] = [new Map(), new Map(), [], new Set(), []];
  const visit = (file) => {
    order.set(file, order.size);
    low.set(file, order.get(file));
    stack.push(file);
    onStack.add(file);
    for (const next of graph.get(file) ?? []) {
      if (!order.has(next)) visit(next);
      if (onStack.has(next)) low.set(file, Math.min(low.get(file), low.get(next)));
    }
    if (low.get(file) !== order.get(file)) return;
    const circle = stack.splice(stack.indexOf(file));
    for (const member of circle) onStack.delete(member);
    if (circle.length > 1) circles.push(circle.sort());
  };
  for (const file of graph.keys()) if (!order.has(file)) visit(file);
  return circles;
}

/** Modules that an import can't tell apart on macOS and Windows, where the case of a name says nothing. */
function findNamesakes(paths) {
  const seen = new Map();
  const faults = [];
  for (const path of paths) {
    const name = path.replace(/\.\w+$/, '').toLowerCase();
    const other = seen.get(name);
    if (other) faults.push(`${other} and ${path} have one name on macOS and Windows.`);
    seen.set(name, path);
  }
  return faults;
}

/** Files that earlier versions had: whoever unpacks this one over them still has them. */
function listRemoved() {
  const order = ['log', '--no-renames', '--diff-filter=D', '--name-only', '--format='];
  return (
    spawnSync('git', order, { cwd: ROOT, encoding: 'utf8', maxBuffer: 2 ** 28 }).stdout?.split('\n') ?? []
  );
}

/** What an import tries in turn. */
const ENDS = ['', '.ts', '.tsx', '/index.ts'];

/** @returns {string[]} one line for each name that a file exports and no other mentions, tests among them */
export function checkExports(sources = listSources()) {
  const mentions = new Map();
  for (const text of sources.values())
    for (const word of new Set(text.match(/[\w$]+/g))) mentions.set(word, (mentions.get(word) ?? 0) + 1);
  const faults = [];
  for (const [file, text] of sources)
    for (const [, kind, name] of text.matchAll(EXPORT)) {
      // The doors #engine and #shared offer their operations and constants whole.
      const isOffered = /^(?:engine|shared)\//.test(file) && !['interface', 'type'].includes(kind);
      if (mentions.get(name) === 1 && !isOffered)
        faults.push(`${file} exports ${name}, which no other file names.`);
    }
  return faults;
}

/** @returns {string[]} one line for each import that the plan forbids, and for names that mislead one */
export function checkImports(allSources = listSources(), removedFiles = listRemoved()) {
  const sources = new Map([...allSources].filter(([path]) => !IS_TEST.test(path)));
  const faults = findNamesakes(sources.keys());
  const removed = new Set(removedFiles.map((path) => path.toLowerCase()));
  for (const path of allSources.keys()) removed.delete(path.toLowerCase());
  const graph = new Map();
  const find = (file, specifier) => {
    const path = normalize(join(dirname(file), specifier.split('?')[0]));
    const tried = ENDS.map((end) => path + end);
    const target = tried.find((name) => sources.has(name)) ?? path;
    const stale = tried.slice(0, tried.indexOf(target)).find((name) => removed.has(name.toLowerCase()));
    if (stale)
      faults.push(`${target} needs another name: unpacked over an earlier version, ${stale} is found first.`);
    return target;
  };
  for (const [file, text] of sources) {
    const targets = [];
    for (const [, named, plain] of text.matchAll(IMPORT)) {
      const specifier = named ?? plain;
      const target = specifier.startsWith('.') ? find(file, specifier) : null;
      const fault = judgeDoor(file, specifier, target) ?? (target && judgeFloor(file, target));
      if (fault) faults.push(`${file} imports ${specifier}: ${fault}.`);
      if (target && sources.has(target)) targets.push(target);
    }
    graph.set(file, targets);
  }
  for (const circle of findCircles(graph))
    faults.push(`These files lean on each other: ${circle.join(', ')}.`);
  return faults;
}
