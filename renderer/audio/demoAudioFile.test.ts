/*
 * Puts a fake desktop bridge on the global object and reads the demo track through it, once with a
 * usable answer and twice without.
 */
import { afterEach, expect, test } from 'vitest';
import type { DesktopApi } from '#shared';
import { readDesktopDemoAudioFile } from './demoAudioFile';

const answerWith = (track: unknown) => {
  globalThis.desktopApi = { demoAudio: { readFile: async () => track } } as unknown as DesktopApi;
  return readDesktopDemoAudioFile();
};
// The last test begins with no bridge at all, so none may be left over from the one before.
afterEach(() => {
  delete globalThis.desktopApi;
});

test('the demo track arrives whole, and named even when the answer is not', async () => {
  const file = await answerWith({ name: '', dataBase64: 'AP8Q' });
  expect([file.name, file.type, file.lastModified]).toEqual(['tessel-demo.mp3', 'audio/mpeg', 0]);
  expect([...new Uint8Array(await file.arrayBuffer())]).toEqual([0, 255, 16]);
});

test('an answer without a track says what is missing', async () => {
  await expect(readDesktopDemoAudioFile()).rejects.toThrow('did not return a file.');
  await expect(answerWith({ name: 'x' })).rejects.toThrow('payload requires base64 data.');
});
