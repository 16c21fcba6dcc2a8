import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { createPortPair } from './port';
import { createTravellingPorts } from './travellingPorts';

test('a port that is closed before its page has connected closes there as well', async () => {
  let connect!: (socket: WebSocket) => void;
  const ports = createTravellingPorts({
    sockets: { path: '', serve() {}, expect: () => new Promise((resolve) => (connect = resolve)) },
    pageAddress: 'ws://page/',
    loopbackAddress: () => 'ws://loopback/',
  });
  const [own, far] = createPortPair();
  ports.sendToPage(far, new AbortController().signal);
  own.close();
  await new Promise(setImmediate);
  const socket = Object.assign(new EventEmitter(), { close: vi.fn(), resume() {}, send() {} });
  connect(socket as unknown as WebSocket);
  await vi.waitFor(() => expect(socket.close).toHaveBeenCalled());
});
