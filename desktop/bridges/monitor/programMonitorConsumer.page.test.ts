import { afterEach, beforeEach, expect, type Mock, test, vi } from 'vitest';
import type { MonitorDelivery, MonitorState } from '#shared';
import type { ReceivedTexture, TexturePicture } from '#shell/page';
import { createProgramMonitorConsumer } from './programMonitorConsumer';

/** A renderer that the test plays itself. */
interface Renderer {
  loseDevice(): void;
  readonly drawings: { finish(error?: Error): void; readonly lease: MonitorDelivery }[];
  readonly dispose: Mock<() => void>;
}

let renderers: Renderer[];
let registrations: { request: unknown; answer(reply: unknown): void }[];
let sent: [channel: string, value: unknown][];
let held: number;
let showTexture: (lease: MonitorDelivery) => void;
let push: (state: Partial<MonitorState>) => void;
let monitor: ReturnType<typeof createProgramMonitorConsumer>;
let hasLostGpu: boolean;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
  document.body.innerHTML = '<canvas id="canvas"></canvas>';
  renderers = [];
  registrations = [];
  sent = [];
  held = 0;
  hasLostGpu = false;
  monitor = createProgramMonitorConsumer({
    page: {
      hasGpu: true,
      invoke: (channel, value) =>
        channel === 'program-monitor:register'
          ? new Promise((answer) => registrations.push({ request: value, answer }))
          : Promise.resolve(true),
      send: (channel, value) => void sent.push([channel.split(':')[1]!, value]),
      subscribe(_channel, listener) {
        push = (state) => listener(state, []);
        return () => {};
      },
      receiveTextures(receiver) {
        showTexture = (lease) => {
          const take = () => {
            held += 1;
            return () => void (held -= 1);
          };
          const getPicture = () => ({ close: take() }) as unknown as TexturePicture;
          receiver({ getPicture, release: take() } satisfies ReceivedTexture, lease);
        };
      },
    },
    createRenderer(_canvas, loseDevice) {
      if (hasLostGpu) throw new Error('WebGPU preview is unavailable.');
      const renderer: Renderer = { loseDevice, drawings: [], dispose: vi.fn<() => void>() };
      renderers.push(renderer);
      return {
        dispose: renderer.dispose,
        draw: (_picture, lease) =>
          new Promise((resolve, reject) =>
            renderer.drawings.push({ lease, finish: (error) => (error ? reject(error) : resolve()) }),
          ),
      };
    },
  });
});
afterEach(() => {
  monitor.detach('canvas');
  vi.useRealTimers();
});

const settled = () => new Promise((resolve) => setTimeout(resolve));
async function attach(consumerEpoch = '1') {
  const attached = monitor.attach('canvas');
  await settled();
  registrations.at(-1)!.answer({ consumerEpoch, protocolVersion: 2 });
  await attached;
}
let sequence = 0;
function leaseOf(deliveryEpoch = '3', resourceEpoch = '1', consumerEpoch = '1'): MonitorDelivery {
  sequence += 1;
  const program = {
    version: 1,
    sessionId: 'show',
    producerEpoch: '1',
    resourceEpoch,
    frameSequence: String(sequence),
    width: 64,
    height: 36,
    format: 'bgra8unorm',
    primaries: 'srgb',
    transfer: 'srgb',
    alpha: 'opaque',
    origin: 'top-left',
    captureTimeNs: '0',
    provenance: null,
  } as const;
  const lease = { program, imageEpoch: '1', consumerEpoch, leaseId: String(sequence), width: 64, height: 36 };
  return { ...lease, deliveryEpoch };
}
async function present(lease: MonitorDelivery, error?: Error) {
  showTexture(lease);
  renderers.at(-1)!.drawings.at(-1)!.finish(error);
  await settled();
}

test('what was shown is told, what is old is not shown, and its age is seen', async () => {
  monitor.setViewport({ width: 64, height: 36, visible: true });
  await attach();
  const shown = leaseOf();
  await present(shown);
  expect(sent).toEqual([['presented', shown]]);
  expect(monitor.getState()).toMatchObject({ phase: 'presenting', width: 64, presentedFrameCount: 1 });

  showTexture(leaseOf('2'));
  showTexture(leaseOf('3', '1', '9'));
  expect(renderers[0]!.drawings).toHaveLength(1);
  push({ ...leaseOf('3'), phase: 'waiting', error: null });
  expect(monitor.getState().phase).toBe('presenting');
  vi.advanceTimersByTime(300);
  expect(monitor.getState().phase).toBe('stale');
  vi.advanceTimersByTime(800);
  expect(monitor.getState().phase).toBe('unavailable');

  await present(leaseOf('4', '2'));
  expect(monitor.getState()).toMatchObject({ phase: 'presenting', presentedFrameCount: 1 });
  expect(held).toBe(0);
});

test('one picture is drawn, the newest waits, and those between are let go', async () => {
  monitor.setViewport({ width: 64, height: 36, visible: true });
  await attach();
  for (let count = 0; count < 4; count++) showTexture(leaseOf());
  expect([renderers[0]!.drawings.length, held]).toEqual([1, 2]);
  renderers[0]!.drawings[0]!.finish();
  await settled();
  expect(renderers[0]!.drawings.map(({ lease }) => Number(lease.leaseId) - sequence)).toEqual([-3, 0]);
  monitor.detach('canvas');
  expect(renderers[0]!.dispose).not.toHaveBeenCalled();
  renderers[0]!.drawings[1]!.finish();
  await settled();
  expect([renderers[0]!.dispose.mock.calls.length, held]).toEqual([1, 0]);
  expect(sent.at(-1)).toEqual(['unregister', '1']);
});

test('a picture that the GPU may still read is never given back', async () => {
  monitor.setViewport({ width: 64, height: 36, visible: true });
  await attach();
  const lease = leaseOf();
  await present(lease, Object.assign(new Error('lost'), { gpuReadUnconfirmed: true }));
  expect(sent).toEqual([['failure', { lease, unconfirmed: true, error: 'lost' }]]);
  expect(monitor.getState()).toMatchObject({
    phase: 'unavailable',
    error: 'Preview GPU presentation failed.',
  });
  showTexture(leaseOf());
  expect([renderers[0]!.drawings.length, held]).toEqual([1, 1]);
});

test('a lost GPU is replaced once by itself, and again when people ask', async () => {
  await attach();
  renderers[0]!.loseDevice();
  await settled();
  expect(registrations[1]!.request).toEqual({ protocolVersion: 2, recover: true, consumerEpoch: '1' });
  registrations[1]!.answer({ consumerEpoch: '2', protocolVersion: 2 });
  await settled();
  renderers[1]!.loseDevice();
  await settled();
  expect([renderers.length, monitor.getState().error]).toEqual([2, 'Preview GPU connection was lost.']);
  monitor.retry();
  await settled();
  expect(registrations[2]!.request).toEqual({ protocolVersion: 2 });
  expect(sent).toEqual([['unregister', '2']]);
});

test('nobody goes on sending pictures when a lost GPU is not replaced', async () => {
  await attach();
  hasLostGpu = true;
  renderers[0]!.loseDevice();
  await settled();
  expect(monitor.getState().error).toBe('WebGPU preview is unavailable.');
  expect(sent).toEqual([['unregister', '1']]);

  hasLostGpu = false;
  await attach('2');
  renderers[1]!.loseDevice();
  monitor.detach('canvas');
  await settled();
  expect(sent.slice(1)).toEqual([['unregister', '2']]);

  await attach('3');
  renderers.at(-1)!.loseDevice();
  await settled();
  registrations.at(-1)!.answer(null);
  await settled();
  expect(sent.slice(2)).toEqual([['unregister', '3']]);
});

test('of two attempts the last one counts, and a refused one says why', async () => {
  const first = monitor.attach('canvas');
  await settled();
  const second = monitor.attach('canvas');
  await settled();
  registrations[0]!.answer({ consumerEpoch: '1', protocolVersion: 2 });
  expect(await first).toBeNull();
  expect([sent, renderers[0]!.dispose.mock.calls.length]).toEqual([[['unregister', '1']], 1]);
  registrations[1]!.answer(null);
  expect(await second).toBeNull();
  expect(monitor.getState()).toMatchObject({
    phase: 'unavailable',
    error: 'Preview image consumer protocol mismatch.',
  });
  expect(await monitor.attach('nowhere')).toBeNull();
  expect(monitor.getState().error).toBe('Preview canvas is unavailable.');
});

test('pictures that never come are missed after five seconds', async () => {
  monitor.setViewport({ width: 64, height: 36, visible: true });
  await attach();
  push({ ...leaseOf(), phase: 'waiting', error: null, deliveryActive: true });
  vi.advanceTimersByTime(4900);
  expect(monitor.getState().phase).toBe('waiting');
  vi.advanceTimersByTime(200);
  expect(monitor.getState().phase).toBe('unavailable');
});
