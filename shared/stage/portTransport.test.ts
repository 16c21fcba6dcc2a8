import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  createPortTransportManager,
  DEFAULT_OPEN_RETRY_DELAY_MS,
  type OutputPortTransfer,
  type OutputPortTransport,
} from '#shared';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/** A page with one transport, and the main process's hand. */
function createPage() {
  const asked: unknown[] = [];
  let transfer!: (record: OutputPortTransfer, ports: readonly MessagePort[]) => void;
  const manager = createPortTransportManager({
    subscribeToTransfers: (_channel, listener) => (transfer = listener as typeof transfer),
    send: (channel, request) => asked.push([channel, request.role, request.sink]),
  });
  const transport = manager.createSinkTransport('spout');
  return {
    asked,
    transport,
    /** Hands over a port, and tells what arrives at its far end. */
    give(generation: number, key = 'sink:spout') {
      const { port1, port2 } = new MessageChannel();
      const far = { port: port2, heard: [] as unknown[], isClosed: false };
      port2.addEventListener('message', ({ data }: MessageEvent) => far.heard.push(data));
      port2.addEventListener('close', () => (far.isClosed = true));
      port2.start();
      transfer({ key, role: 'sink', sink: 'spout', generation }, [port1]);
      return far;
    },
  };
}

const open = ['output-port-open', 'sink', 'spout'];
const message = (type: string) => ({ type, payload: null });

function watch(transport: OutputPortTransport) {
  const news: unknown[] = [];
  transport.onConnected((connection) => news.push(['connected', connection]));
  transport.onReconnect((connection) => news.push(['reconnected', connection]));
  transport.onMessage((data) => news.push(data));
  return news;
}

test('messages wait for a port, behind what is said when it comes', async () => {
  const { asked, transport, give } = createPage();
  vi.advanceTimersByTime(2 * DEFAULT_OPEN_RETRY_DELAY_MS);
  expect(asked).toEqual([open, open, open]);
  const buffer = new ArrayBuffer(8);
  transport.postMessage({ type: 'sample', payload: buffer }, [buffer]);
  transport.postMessage(message('late'));
  transport.onConnected(() => transport.postMessage(message('stage-ready')));
  const far = give(1);
  await expect.poll(() => far.heard).toHaveLength(3);
  expect(far.heard).toEqual([
    message('stage-ready'),
    { type: 'sample', payload: new ArrayBuffer(8) },
    message('late'),
  ]);
  expect(buffer.byteLength).toBe(0);
  vi.advanceTimersByTime(10 * DEFAULT_OPEN_RETRY_DELAY_MS);
  expect(asked).toHaveLength(3);
  transport.close();
});

test('the newest port counts, and a lost one is asked for again', async () => {
  const { asked, transport, give } = createPage();
  const news = watch(transport);
  const former = give(5);
  const next = give(5);
  const stale = give(3);
  const foreign = give(9, 'source');
  await expect.poll(() => [former, stale, foreign].every(({ isClosed }) => isClosed)).toBe(true);
  expect(news).toEqual([
    ['connected', { generation: 5, reconnected: false }],
    ['connected', { generation: 5, reconnected: true }],
    ['reconnected', { generation: 5, reconnected: true }],
  ]);
  expect(watch(transport)).toEqual([['connected', { generation: 5, reconnected: true }]]);
  next.port.postMessage(message('stage-bootstrap'));
  await expect.poll(() => news.at(-1)).toEqual(message('stage-bootstrap'));

  expect(asked).toEqual([open]);
  next.port.close();
  await expect.poll(() => transport.isConnected()).toBe(false);
  expect(asked).toEqual([open, open]);
  transport.postMessage(message('kept'));
  const last = give(6);
  await expect.poll(() => last.heard).toEqual([message('kept')]);
  transport.close();
});

test('a port that comes late is not given up for another one', async () => {
  const { asked, transport, give } = createPage();
  vi.advanceTimersByTime(DEFAULT_OPEN_RETRY_DELAY_MS);
  // The second answer has ended the first port before it arrives itself.
  give(1).port.close();
  await expect.poll(() => transport.isConnected()).toBe(false);
  vi.advanceTimersByTime(2 * DEFAULT_OPEN_RETRY_DELAY_MS);
  const second = give(2);
  vi.advanceTimersByTime(10 * DEFAULT_OPEN_RETRY_DELAY_MS);
  expect(asked).toEqual([open, open]);

  second.port.close();
  await expect.poll(() => transport.isConnected()).toBe(false);
  vi.advanceTimersByTime(4 * DEFAULT_OPEN_RETRY_DELAY_MS);
  expect(asked).toEqual([open, open, open]);
  transport.close();
});

test('a closed transport says so once, and wants nothing more', async () => {
  const { asked, transport, give } = createPage();
  const news = watch(transport);
  const far = give(1);
  transport.close();
  transport.close();
  const late = give(2);
  await expect.poll(() => far.isClosed && late.isClosed).toBe(true);
  vi.advanceTimersByTime(10 * DEFAULT_OPEN_RETRY_DELAY_MS);
  expect(asked).toEqual([open, ['output-port-close', 'sink', 'spout']]);
  expect(news).toHaveLength(1);
});
