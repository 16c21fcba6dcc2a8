import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { PageServer } from '../pages/pageServer';
import { createBrowserHost } from './browserHost';

const folder = mkdtempSync(join(tmpdir(), 'tessel-browser-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Has a page that nobody may look into: it attaches nobody, whatever else it answers. */
const MANAGED_BROWSER = `#!${process.execPath}
const { createReadStream, writeSync } = require('node:fs');
const say = (message) => writeSync(4, JSON.stringify(message) + '\\0');
const targetInfo = { targetId: 'first', type: 'page', attached: false };
createReadStream(null, { fd: 3 }).on('data', (chunk) => {
  for (const text of String(chunk).split('\\0').filter(Boolean)) {
    const { id, method } = JSON.parse(text);
    if (method === 'Browser.grantPermissions') continue;
    if (method === 'Target.setDiscoverTargets') say({ method: 'Target.targetCreated', params: { targetInfo } });
    say({ id, result: { targetInfo, gpu: { devices: [] } } });
  }
});`;

test.skipIf(process.platform === 'win32')(
  'a window of a browser whose pages nobody may look into fails with the reason',
  async () => {
    const executable = join(folder, 'managed');
    writeFileSync(executable, MANAGED_BROWSER, { mode: 0o700 });
    const host = createBrowserHost({
      executable: () => executable,
      profileFolder: () => join(folder, 'profile'),
      mainProfile: () => join(folder, 'profile'),
      server: { listen: async () => ({ port: 1, close() {} }) } as unknown as PageServer,
      switches: () => [],
      started: async (browser) => void (await browser.send('Browser.grantPermissions', { permissions: [] })),
      ended() {},
      lost() {},
      isHeadless: true,
      asRoot: false,
    });
    const window = { address: null, width: 640, height: 360, backgroundColor: '#000000' };
    const opening = host.open({ ...window, prepare: async () => {}, crashed() {}, closed() {} });
    await expect(opening).rejects.toThrow('The administrator of this computer');
    await host.idle();
  },
);
