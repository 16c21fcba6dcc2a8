import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { resolveGpuCompletionSource } from './gpuCompletion';

/** Draws on a canvas as a renderer does on WebGL2, and leaves it. */
async function leaveCanvas() {
  const gl = document.createElement('canvas').getContext('webgl2')!;
  await resolveGpuCompletionSource({ gl }).completeSubmittedWork!();
  return new WeakRef(gl);
}

test('a canvas that nobody needs any more gives its memory back', async () => {
  const left = [await leaveCanvas(), await leaveCanvas()];
  const devTools = cdp() as unknown as { send(method: string): Promise<unknown> };
  await vi.waitFor(async () => {
    await devTools.send('HeapProfiler.collectGarbage');
    expect(left.filter((context) => context.deref())).toHaveLength(0);
  });
});
