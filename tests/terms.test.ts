import { existsSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openTessel, removeFolder, until } from './tesselApp';

const dataFolder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
const record = join(dataFolder, 'tessel-legal/terms-acceptance-v1.json');
afterAll(() => removeFolder(dataFolder));

test('a first start asks for the terms before anything exists, and ends where they are declined', async () => {
  const app = await openTessel({ dataFolder, withoutTerms: true });
  const terms = app.page.getByRole('dialog', { name: 'Tessel End User License Agreement' });
  await terms.getByText('Your work').waitFor();
  expect(await app.page.locator('canvas').count()).toBe(0);
  expect(app.page.workers()).toHaveLength(0);

  await app.page.keyboard.press('Escape');
  await app.page.mouse.click(5, 5);
  expect(await terms.isVisible()).toBe(true);
  await terms.getByRole('button', { name: 'Decline & Quit' }).click();
  expect(await app.exited, app.output()).toBe(0);
  expect(existsSync(record)).toBe(false);
});

test('accepting by keyboard opens the application, for all later starts too', async () => {
  const app = await openTessel({ dataFolder, withoutTerms: true });
  await app.page.getByText('Your work').waitFor();
  const focused = () => app.page.evaluate(() => document.activeElement?.textContent);
  await until('the keyboard comes to the button', async () => {
    await app.page.keyboard.press('Tab');
    return (await focused()) === 'Accept & Continue';
  });
  await app.page.keyboard.press('Enter');
  await app.page.locator('.scene-root').waitFor();
  expect(await app.page.getByRole('dialog').count()).toBe(0);
  await app.quit();

  const next = await openTessel({ dataFolder });
  await next.page.locator('.scene-root').waitFor();
  expect(await next.page.getByRole('dialog').count()).toBe(0);
  await next.quit();
});
