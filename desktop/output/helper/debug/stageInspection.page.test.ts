/*
 * Calls the page functions directly in a browser, with a real canvas, WebGPU and media devices.
 * The recording test goes through a whole sequence on one page: a clip that fails, a clip that
 * replaces it, and a disposal that brings the first getUserMedia back.
 */
import { afterEach, expect, test } from 'vitest';
import { installRecordedAudio } from './recordedAudio';
import { probeStageAlpha, readStageClock, readStageState } from './stageInspection';

// readStageState takes the first canvas it finds, so one left behind would be measured by a later
// test.
afterEach(() => {
  document.body.innerHTML = '';
});

/** A second of silence in the shortest form that a browser decodes. */
function createClip(): string {
  // A header of 44 bytes and 8000 samples of one byte; silence in unsigned eight-bit sound is the
  // middle value, 128. At 8000 samples a second this lasts the one second expected below.
  const bytes = new Uint8Array(44 + 8000).fill(128);
  const view = new DataView(bytes.buffer);
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  write(0, 'RIFF');
  // The size leaves out the eight bytes up to and including itself: 44 + 8000 - 8. The numbers of
  // this format are little-endian, hence true.
  view.setUint32(4, 36 + 8000, true);
  write(8, 'WAVEfmt ');
  for (const [at, value] of [
    [16, 16],
    [24, 8000],
    [28, 8000],
    [40, 8000],
  ] as const)
    view.setUint32(at, value, true);
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ] as const)
    view.setUint16(at, value, true);
  write(36, 'data');
  return btoa(String.fromCharCode(...bytes));
}

test('a stage that shows something says how much', async () => {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width: 8, height: 4 });
  document.body.append(canvas, 'Ready');
  const drawing = canvas.getContext('2d')!;
  drawing.fillStyle = '#ff8000';
  // Fills the left half, 16 of 32 pixels; the other half stays transparent, which makes a mean
  // alpha of 255 / 2 = 127.5.
  drawing.fillRect(0, 0, 4, 4);
  expect(await readStageState()).toMatchObject({
    canvas: { width: 8, height: 4 },
    canvasVisualMetrics: {
      pixelCount: 32,
      nonBlackPixelCount: 16,
      nonOpaquePixelCount: 16,
      maxAlpha: 255,
      meanAlpha: 127.5,
    },
    compositorCanvas: null,
    bodyText: 'Ready',
  });
});

test('a half-transparent picture comes back as the canvas was asked to keep it', async () => {
  const { premultiplied, opaque } = (await probeStageAlpha()) as Record<string, { rgba: number[] }>;
  // An alpha of 0.5 is 127.5 of 255 and reads back as 128; the opaque mode ignores it.
  expect([premultiplied?.rgba[3], opaque?.rgba[3]]).toEqual([128, 255]);
});

test('a recording takes the place of the microphone until another one does', async () => {
  const own = navigator.mediaDevices.getUserMedia;
  await expect(installRecordedAudio('noise')).resolves.toMatchObject({ ok: false, phase: 'error' });
  // The failed clip still stands in for the microphone, so the request is refused rather than
  // passed on.
  await expect(navigator.mediaDevices.getUserMedia({ audio: true })).rejects.toThrow();

  await expect(installRecordedAudio(createClip())).resolves.toMatchObject({
    ok: true,
    duration: 1,
    channels: 1,
  });
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  expect(stream.getAudioTracks()).toHaveLength(1);
  const { source } = readStageClock();
  expect(source).toMatchObject({ phase: 'ready' });

  const page = globalThis as unknown as { __tesselTestAudioSource?: { dispose(): void } };
  page.__tesselTestAudioSource!.dispose();
  // The second clip disposed of the first, so one disposal is enough to reach the page's own
  // function.
  expect([readStageClock().source, navigator.mediaDevices.getUserMedia]).toEqual([null, own]);
});
