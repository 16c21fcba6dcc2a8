import { EventEmitter } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { decodeMessage, encodeMessage } from '../wire';
import { createFrameFolder, removeWhereClosed } from './frameFolder';
import { createFrameLine, type FrameLine } from './frameLine';
import type { FromFrameWorker, ToFrameWorker } from './frameMessages';
import type { PageFrame } from './givenFrames';

let folder: string;
let told: ToFrameWorker[];
let socket: EventEmitter;
let line: FrameLine;

beforeEach(() => {
  folder = createFrameFolder();
  mkdirSync(join(folder, 'pages/deep'), { recursive: true });
  told = [];
  const send = (bytes: Uint8Array) => told.push(decodeMessage(bytes) as ToFrameWorker);
  socket = Object.assign(new EventEmitter(), { send, resume() {}, readyState: 1, OPEN: 1 });
  line = createFrameLine(socket as unknown as WebSocket, join(folder, 'pages'));
});
afterEach(() => removeWhereClosed(folder));

const say = (message: FromFrameWorker) => socket.emit('message', encodeMessage(message));
const leave = () => Object.assign(socket, { readyState: 3 }).emit('close');
/** Does what the page's worker would: its files lie wherever the browser wants. */
async function placeNext(count = 1) {
  await vi.waitFor(() => expect(told.filter(([kind]) => kind === 'place')).toHaveLength(count));
  const name = told.findLast(([kind]) => kind === 'place')![1] as string;
  const file = join(folder, 'pages/deep', `0000${count}`);
  writeFileSync(file, name);
  say(['placed', name]);
  return { name, file };
}
function addPicture(name: string) {
  const path = join(folder, name);
  writeFileSync(path, `pixels of ${name}`);
  return { path, width: 2, height: 2 };
}

test('a picture takes the place of a file of the page, and its memory comes back once', async () => {
  // As a file that goes while it is looked at.
  symlinkSync('nowhere', join(folder, 'pages/000'));
  const returned = vi.fn();
  const shown = line.show(addPicture('one'), { frame: 1 }, returned);
  const { name, file } = await placeNext();
  await vi.waitFor(() => expect(told.at(-1)).toEqual(['show', 1, name, 2, 2, { frame: 1 }]));
  expect(readFileSync(file, 'utf8')).toBe('pixels of one');
  say(['shown', 1]);
  await shown;
  expect(returned).not.toHaveBeenCalled();
  say(['returned', 1]);
  leave();
  await vi.waitFor(() => expect(existsSync(file)).toBe(false));
  expect(returned).toHaveBeenCalledOnce();
});

test('places of pictures that are no more are given up when others come', async () => {
  const first = addPicture('one');
  line.show(first, null, () => {}).catch(() => {});
  const { name, file } = await placeNext();
  await vi.waitFor(() => expect(told.at(-1)![0]).toBe('show'));
  truncateSync(first.path);
  line.show(addPicture('two'), null, () => {}).catch(() => {});
  await vi.waitFor(() => expect(told).toContainEqual(['forget', name, true]));
  expect(existsSync(file)).toBe(true);
  leave();
  expect(existsSync(file)).toBe(false);
});

test('a page that goes while it gets a picture leaves no file behind', async () => {
  line.show(addPicture('one'), null, () => {}).catch(() => {});
  const { file } = await placeNext();
  await Promise.resolve();
  leave();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(existsSync(file)).toBe(false);
});

test('a page that goes in the middle leaves nobody waiting', async () => {
  const returned = vi.fn();
  const shown = line.show(addPicture('one'), null, returned);
  await vi.waitFor(() => expect(told).toHaveLength(1));
  leave();
  await expect(shown).rejects.toThrow('The page is gone.');
  expect(returned).toHaveBeenCalledOnce();
});

test('a page that gives no answer gets another line, and so another worker', async () => {
  const terminate = vi.fn(leave);
  Object.assign(socket, { terminate });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const shown = line.show(addPicture('one'), null, () => {});
    vi.runAllTimers();
    await expect(shown).rejects.toThrow('The page is gone.');
  } finally {
    vi.useRealTimers();
  }
  expect(terminate).toHaveBeenCalledOnce();
});

test.each<[string, (name: string) => void]>([
  ['whose files never reach the disk', (name) => say(['placed', name])],
  ['that may keep no files', (name) => say(['refused', name, 'Access denied'])],
])('a page %s says that it takes no pictures', async (_, answer) => {
  const shown = line.show(addPicture('one'), null, () => {});
  await vi.waitFor(() => expect(told).toHaveLength(1));
  answer(told[0]![1] as string);
  await expect(shown).rejects.toThrow('The page has no place for pictures');
});

test('a page that can give out no frame at all is known by that', async () => {
  const refused = vi.fn();
  line.receive(() => {}, refused);
  await vi.waitFor(() => expect(told).toHaveLength(4));
  const names = told.map(([, name]) => name as string);
  for (const name of names) say(['refused', name, 'Access denied']);
  await vi.waitFor(() => expect(refused).toHaveBeenCalledOnce());
});

test('a frame of the page is lent until it is released, and has another file once its own is gone', async () => {
  const frames: PageFrame[] = [];
  line.receive(
    (frame) => frames.push(frame),
    () => {},
  );
  const draw = async (placed: number) => {
    const { name, file } = await placeNext(placed);
    await vi.waitFor(() => expect(told).toContainEqual(['offer', name]));
    writeFileSync(file, new Uint8Array(16));
    return name;
  };
  const lost = await draw(4);
  say(['frame', lost, 2, 2, null]);
  rmSync(dirname(frames.pop()!.path), { recursive: true });
  say(['frame', lost, 2, 2, null]);
  expect(told).toContainEqual(['forget', lost, true]);
  const name = await draw(5);
  say(['frame', name, 2, 2, { render: 7 }]);
  expect(frames).toMatchObject([{ width: 2, height: 2, note: { render: 7 } }]);
  const offers = () => told.filter(([kind]) => kind === 'offer').length;
  const before = offers();
  frames[0]!.release();
  frames[0]!.release();
  expect(offers()).toBe(before + 1);
  const { path } = frames[0]!;
  const countFiles = () => readdirSync(dirname(path)).length;
  const held = countFiles();
  say(['unwritten', name]);
  const refused = await vi.waitFor(() => {
    expect(told.filter(([kind]) => kind === 'place')).toHaveLength(6);
    return told.at(-1)![1] as string;
  });
  say(['refused', refused, 'There is no room']);
  await draw(7);
  expect(countFiles()).toBe(held);
  leave();
  expect(existsSync(path)).toBe(false);
});
