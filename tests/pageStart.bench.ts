import { test } from 'vitest';
import { openTessel } from './tesselApp';

/** What the main window's page needs until people can use it; the clock also counts what else the machine does. */
test('start of the page', async () => {
  const tessel = await openTessel();
  const { page } = tessel;
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const readWorkMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0);
  };
  const marks = {
    'the interface': () => document.querySelector('.scene-root') !== null,
    'the renderer': () => '__tesselRendererInfo' in globalThis,
  };
  for (let round = 1; round <= 4; round += 1) {
    const loadsAnew = page.waitForEvent('framenavigated');
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await loadsAnew;
    const startWorkMs = await readWorkMs();
    for (const [name, isThere] of Object.entries(marks)) {
      await page.waitForFunction(isThere, null, { polling: 10 });
      const clockMs = await page.evaluate(() => performance.now());
      const workMs = (await readWorkMs()) - startWorkMs;
      console.log(
        `${name}: ${workMs.toFixed(0)} ms of the page's own work, ${clockMs.toFixed(0)} ms by the clock`,
      );
    }
  }
  await tessel.quit();
});
