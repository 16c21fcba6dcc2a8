import { afterAll, beforeAll, test } from 'vitest';
import type { TestBridge } from './shellProgram/bridge';
import { openTessel, type TesselApp } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

declare const testBridge: TestBridge;

let display: VirtualDisplay;
let program: TesselApp;

const print = (what: string, times: readonly number[]) => {
  const sorted = times.toSorted((a, b) => a - b);
  const at = (share: number) => sorted[Math.floor(share * (sorted.length - 1))]!.toFixed(1);
  console.log(`${what}: median ${at(0.5)} ms, 99 % under ${at(0.99)} ms`);
};

beforeAll(async () => {
  display = await openVirtualDisplay();
  const start = performance.now();
  program = await openTessel({ env: display.env, program: 'shellProgram/program/main.js' });
  console.log(
    `an empty program's window, from its launch to its loaded page: ${Math.round(performance.now() - start)} ms`,
  );
});
afterAll(async () => {
  await program?.quit();
  display?.close();
});

test('a request and its reply', async () => {
  const times = await program.page.evaluate(async () => {
    const measured: number[] = [];
    for (let index = 0; index < 1000; index += 1) {
      const start = performance.now();
      await testBridge.invoke('describe', index);
      measured.push(performance.now() - start);
    }
    return measured;
  });
  print('a request and its reply', times);
});

test.each(['port-for-main', 'port-for-utility'])(
  '%s: a worker sends as much as a sound has, and gets it back',
  async (channel) => {
    const times = await program.page.evaluate(async (name) => {
      // 188 messages a second with two buffers each, as at 96 kHz; the first one only waits for the connection.
      const code = `onmessage = ({ ports: [port] }) => {
      const times = [];
      port.onmessage = () => {
        const start = performance.now();
        let sent = 0;
        const timer = setInterval(() => {
          for (; sent < 940 && sent < (performance.now() - start) * 0.188; sent += 1)
            port.postMessage({ at: performance.now(), left: new ArrayBuffer(2048), right: new ArrayBuffer(2048), hostTimeNs: 5n });
          if (sent === 940) clearInterval(timer);
        }, 4);
        port.onmessage = ({ data }) => times.push(performance.now() - data.at) === 940 && postMessage(times);
      };
      port.postMessage('first');
    };`;
      const worker = new Worker(URL.createObjectURL(new Blob([code])));
      const { port1, port2 } = new MessageChannel();
      worker.postMessage(null, [port1]);
      window.postMessage({ channel: name }, location.origin, [port2]);
      return new Promise<number[]>((resolve) => (worker.onmessage = ({ data }) => resolve(data)));
    }, channel);
    print(channel, times);
  },
);
