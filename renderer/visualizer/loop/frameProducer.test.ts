import { describe, expect, test, vi } from 'vitest';
import { createFrameProducer } from './frameProducer';
import type { OutputCompositorFrame } from './frameReceipt';

const settled = () => new Promise((resolve) => setTimeout(resolve));

/** A GPU whose work is done when the test says so. */
function createGpu() {
  const waiting: { resolve: () => void; reject: (error: Error) => void }[] = [];
  return {
    completeSubmittedWork: () =>
      new Promise<void>((resolve, reject) => void waiting.push({ resolve, reject })),
    finish: () => waiting.shift()!.resolve(),
    fail: (error: Error) => waiting.shift()!.reject(error),
  };
}

const bitmapFrame = () => {
  const bitmap = { close: vi.fn() };
  return { bitmap, frame: { bitmap, width: 4, height: 4 } as unknown as OutputCompositorFrame };
};

describe('one submission in flight', () => {
  test('the next frame waits for the GPU, and a frame is reported only when it is finished', async () => {
    const gpu = createGpu();
    const producer = createFrameProducer();
    const render = vi.fn();
    const onStageRender = vi.fn();
    expect(await producer.produce({ render })).toBe(false);

    expect(producer.bindRenderer({}, gpu)).toBe(true);
    const first = producer.produce({ render, onStageRender });
    expect(render).toHaveBeenCalledTimes(1);
    expect(producer.canProduce()).toBe(false);
    expect(await producer.produce({ render })).toBe(false);
    expect(render).toHaveBeenCalledTimes(1);
    expect(onStageRender).not.toHaveBeenCalled();

    gpu.finish();
    expect(await first).toBe(true);
    expect(onStageRender).toHaveBeenCalledTimes(1);
    expect(producer.canProduce()).toBe(true);
  });

  test('a renderer whose GPU failed stays refused until another is bound', async () => {
    const gpu = createGpu();
    const producer = createFrameProducer();
    producer.bindRenderer({}, gpu);
    const onError = vi.fn();
    const frame = producer.produce({ render: () => {}, onError });
    const lost = new Error('device lost');
    gpu.fail(lost);
    expect(await frame).toBe(false);
    expect(onError).toHaveBeenCalledExactlyOnceWith(lost);
    expect(() => producer.canProduce()).toThrow(lost);
    producer.bindRenderer({}, createGpu());
    expect(producer.canProduce()).toBe(true);
  });

  test('without a bound on submissions frames overlap, and without a completion nothing is measured', async () => {
    const gpu = createGpu();
    const producer = createFrameProducer();
    producer.bindRenderer({}, { ...gpu, boundsSubmissions: false });
    const frames = [producer.produce({ render: () => {} }), producer.produce({ render: () => {} })];
    expect(producer.measuresGpuCompletion()).toBe(true);
    gpu.finish();
    gpu.finish();
    expect(await Promise.all(frames)).toEqual([true, true]);

    producer.bindRenderer({});
    expect(producer.measuresGpuCompletion()).toBe(false);
    expect(await producer.produce({ render: () => {} })).toBe(true);
  });
});

describe('frames for an output compositor', () => {
  test('a frame under way when its renderer is replaced reaches nobody, and its bitmap is released', async () => {
    const gpu = createGpu();
    const { bitmap, frame } = bitmapFrame();
    let deliverLate = () => {};
    const producer = createFrameProducer({
      transferFrame: (_canvas, deliver) =>
        new Promise((resolve) => {
          deliverLate = () => {
            deliver!(frame);
            resolve(true);
          };
        }),
    });
    producer.bindRenderer({}, gpu);
    const onFrame = vi.fn();
    const onStageRender = vi.fn();
    const produced = producer.produce({ render: () => {}, transferRequired: true, onFrame, onStageRender });
    producer.detach();
    gpu.finish();
    deliverLate();
    expect(await produced).toBe(false);
    expect(onFrame).not.toHaveBeenCalled();
    expect(onStageRender).not.toHaveBeenCalled();
    expect(bitmap.close).toHaveBeenCalledTimes(1);
  });

  test('a failed transfer is told, the frame is not, and the next one may follow', async () => {
    const producer = createFrameProducer({
      transferFrame: () => Promise.reject(new Error('no snapshot')),
    });
    producer.bindRenderer({});
    const onError = vi.fn();
    const onStageRender = vi.fn();
    const production = { render: vi.fn(), transferRequired: true, onError, onStageRender };
    expect(await producer.produce(production)).toBe(false);
    expect(production.render).not.toHaveBeenCalled();
    const produced = producer.produce({ ...production, onFrame: () => {} });
    expect(producer.canProduce()).toBe(false);
    expect(await produced).toBe(false);
    expect(onError).toHaveBeenCalledTimes(1);
    expect(onStageRender).not.toHaveBeenCalled();
    await settled();
    expect(producer.canProduce()).toBe(true);
  });
});
