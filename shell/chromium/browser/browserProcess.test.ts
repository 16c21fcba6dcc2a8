import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { startBrowser } from './browserProcess';
import { isSessionBusSilent } from './sessionBus';

const folder = mkdtempSync(join(tmpdir(), 'tessel-browser-'));
afterAll(() => rmSync(folder, { recursive: true }));

test.skipIf(process.platform === 'win32')(
  'a browser that no program may steer ends, and the reason is told',
  async () => {
    const path = join(folder, 'managed');
    const complaint = 'DevTools remote debugging is disallowed by the system admin.';
    writeFileSync(path, `#!/bin/sh\necho '${complaint}' >&2\nexec sleep 1000\n`, { mode: 0o700 });
    await expect(startBrowser(path, [])).rejects.toThrow('The administrator of this computer');
  },
);

test.skipIf(process.platform === 'win32')(
  'a browser can keep files below folders with umlauts, whatever language it is started in',
  async () => {
    const path = join(folder, 'reader');
    writeFileSync(path, '#!/bin/sh\necho "$(locale charmap) $LANGUAGE" >&2\nexit 1\n', { mode: 0o700 });
    // The second is one that no system has installed.
    for (const language of ['C', 'xx_XX.UTF-8']) {
      vi.stubEnv('LC_ALL', language);
      vi.stubEnv('LANGUAGE', '');
      await expect(startBrowser(path, []).finally(vi.unstubAllEnvs)).rejects.toThrow(`(UTF-8 ${language})`);
    }
  },
);

test.skipIf(process.platform === 'win32')(
  'a session bus that says nothing is told from one that works',
  async () => {
    const path = join(folder, 'session bus');
    const env = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${encodeURI(path)},guid=0` };
    const isSilent = () => isSessionBusSilent(env, 100);
    expect(await isSilent()).toBe(false);
    let greet = (_: Socket) => {};
    const bus = createServer((socket) => greet(socket));
    await new Promise<void>((resolve) => bus.listen(path, resolve));
    expect(await isSilent()).toBe(true);
    greet = (socket) => socket.on('data', () => socket.write('REJECTED EXTERNAL\r\n'));
    expect(await isSilent()).toBe(false);
    bus.close();
  },
);
