import { test } from 'vitest';
import { openOscPeer, oscDatagram } from '../desktop/automation/oscDatagram.fixture';
import { openTessel, until } from './tesselApp';

/** In the page only: when each value was there, and for how long a message had to wait for the page meanwhile. */
declare const heard: { readonly values: Map<number, number>; readonly waitsMs: number[] };

const COUNT = 100;

const describe = (times: readonly number[]) => {
  const sorted = times.toSorted((a, b) => a - b);
  const at = (share: number) => sorted[Math.floor(share * (sorted.length - 1))]!.toFixed(1);
  return `median ${at(0.5)}, 95 of 100 within ${at(0.95)}, slowest ${at(1)}`;
};

test('a datagram is a control value in the page', async () => {
  const controller = await openOscPeer();
  const listenPort = 20_000 + (controller.port % 5000) * 2;
  const tessel = await openTessel({ browserFlags: ['--autoplay-policy=no-user-gesture-required'] });
  const { page } = tessel;
  await until('the port is open', async () => {
    const osc = { enabled: true, listenPort };
    const status = await page.evaluate((c) => desktopApi!.parameterAutomation.configure(c), { osc });
    return status.osc.state === 'ready';
  });
  await page.evaluate(() => {
    const values = new Map<number, number>();
    const waitsMs: number[] = [];
    Object.assign(globalThis, { heard: { values, waitsMs } });
    const nowMs = () => performance.timeOrigin + performance.now();
    // Heard after the controls have taken it, since they listened first.
    window.addEventListener('__tessel-controls-command', (event) => {
      const { value } = (event as CustomEvent<{ value: number }>).detail;
      values.set(Math.round(value * 1000), nowMs());
    });
    const code = 'setInterval(() => postMessage(performance.timeOrigin + performance.now()), 10)';
    new Worker(URL.createObjectURL(new Blob([code]))).onmessage = ({ data }) =>
      void waitsMs.push(nowMs() - data);
  });

  async function play(state: string) {
    await new Promise((resolve) => setTimeout(resolve, 2000));
    await page.evaluate(() => {
      heard.values.clear();
      heard.waitsMs.length = 0;
    });
    const sent: number[] = [];
    for (let index = 0; index < COUNT; index += 1) {
      sent.push(performance.timeOrigin + performance.now());
      await controller.send(listenPort, oscDatagram('/tessel/control/densityGain', 'f', 1 + index / 1000));
      // Never in step with the picture's frames.
      await new Promise((resolve) => setTimeout(resolve, 50 + Math.random() * 30));
    }
    const { values, waits } = await page.evaluate(() => ({
      values: [...heard.values],
      waits: [...heard.waitsMs],
    }));
    const times = values.map(([key, atMs]) => atMs - sent[key - 1000]!);
    console.log(
      `${state}, ms from datagram to control value (limit 20): ${describe(times)} (${times.length})`,
    );
    console.log(`${state}, ms that any message waits for the page: ${describe(waits)}`);
  }
  await play('resting');
  await page.getByRole('button', { name: 'try the demo', exact: true }).click();
  await play('with the demo');
  await until('the demo is paused', async () => {
    // Without anybody there, the bar goes.
    await page.mouse.move(300 + Math.random() * 50, 300);
    await page.getByRole('button', { name: 'Pause', exact: true }).click({ timeout: 1000 });
    return true;
  });
  await play('with the demo paused');
  await tessel.quit();
  controller.close();
}, 120_000);
