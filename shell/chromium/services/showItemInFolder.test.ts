import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { decodeBusMessage } from './busMessage';
import { showItemInFolder } from './showItemInFolder';

/** To the first call; a bus has sent it. */
const REPLY =
  'bAIBAQkAAAABAAAAPQAAAAYBcwAEAAAAOjEuNQAAAAAFAXUAAQAAAAgBZwABcwAABwFzABQAAABvcmcuZnJlZWRlc2t0b3AuREJ1cwAAAAAEAAAAOjEuNQA=';
const ANSWERED_SERIAL_OFFSET = 36;

test.skipIf(process.platform !== 'linux')(
  'a file is shown among its neighbours, or its folder where nothing can do that',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tessel-shown-'));
    const note = join(folder, 'opened');
    writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" > '${note}'\n`, { mode: 0o755 });
    vi.stubEnv('PATH', folder);
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${folder}/bus`);
    const asked: string[] = [];
    const bus = createServer((socket) =>
      socket.on('data', (bytes) => {
        if (bytes[0] === 0) return void socket.write('OK 0\r\n');
        const start = bytes.indexOf('l\x01');
        if (start < 0) return;
        const call = bytes.subarray(start);
        if (decodeBusMessage(call)?.member === 'ShowItems') asked.push(call.toString('latin1'));
        const reply = Buffer.from(REPLY, 'base64');
        reply.writeUInt32LE(call.readUInt32LE(8), ANSWERED_SERIAL_OFFSET);
        socket.write(reply);
      }),
    );
    onTestFinished(() => {
      bus.close();
      vi.unstubAllEnvs();
      rmSync(folder, { recursive: true });
    });

    const file = join(folder, 'a b.pftrace');
    await showItemInFolder(file);
    expect(readFileSync(note, 'utf8').trim()).toBe(folder);
    await new Promise<void>((resolve) => bus.listen(join(folder, 'bus'), resolve));
    rmSync(note);
    await showItemInFolder(file);
    expect(asked).toEqual([expect.stringContaining(`file://${folder}/a%20b.pftrace\0`)]);
    expect(() => readFileSync(note)).toThrow();
  },
);
