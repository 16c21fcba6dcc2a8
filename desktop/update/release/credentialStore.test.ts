import { EventEmitter, getEventListeners } from 'node:events';
import { describe, expect, test } from 'vitest';
import { SERVICE_NAME } from '../releaseSettings';
import { ACCOUNT_NAME, performDesktopUpdateCredentialOperation } from './credentialOperation';
import { createDesktopUpdateCredentialStore } from './credentialStore';

const request = { service: SERVICE_NAME, account: ACCOUNT_NAME };

describe('the system’s credential store', () => {
  /** A store in memory that forgets what it is told when asked to. */
  function createKeyring({ secrets = [] as string[], forgets = false } = {}) {
    const found = () => secrets.map((password) => ({ account: ACCOUNT_NAME, password }));
    return {
      secrets,
      findCredentials: () => [{ account: 'another', password: 'x' }, ...found()],
      Entry: class {
        getPassword = () => secrets[0] ?? null;
        setPassword(value: string) {
          if (!forgets) secrets[0] = value;
        }
      },
    };
  }
  const run = (operation: string, value: string | undefined, keyring: ReturnType<typeof createKeyring>) =>
    ['linux', 'darwin'].map((platform) => {
      try {
        return performDesktopUpdateCredentialOperation(
          { ...request, operation, value },
          { platform, keyring },
        );
      } catch (error) {
        return (error as Error).message;
      }
    });

  test('holds one short secret, and a write counts when it can be read', () => {
    const keyring = createKeyring();
    expect(run('read', undefined, keyring)).toEqual([undefined, undefined]);
    expect(run('write', 'a'.repeat(1280), keyring)).toEqual([undefined, undefined]);
    expect(run('read', undefined, keyring)[0]).toHaveLength(1280);
    const invalid = 'Invalid release credential operation';
    expect(run('write', 'a'.repeat(1281), keyring)).toEqual([invalid, invalid]);
    expect(run('delete', undefined, keyring)).toEqual([invalid, invalid]);
    expect(run('write', 'b', createKeyring({ forgets: true }))[0]).toContain('not confirmed');
    expect(run('read', undefined, createKeyring({ secrets: ['a', 'b'] }))[0]).toContain('Ambiguous');
    for (const service of [`${SERVICE_NAME}.qualification.`, 'somebody.else', undefined])
      expect(() =>
        performDesktopUpdateCredentialOperation({ ...request, service, operation: 'read' }, { keyring }),
      ).toThrow(invalid);
  });

  test('is asked by a process of its own, and never again after one that hung', async () => {
    let started = 0;
    const open = (answer: ((utility: EventEmitter) => void) | null, signal?: AbortSignal) =>
      createDesktopUpdateCredentialStore({
        ...request,
        timeoutMs: signal ? 60_000 : 100,
        signal,
        spawnUtility() {
          started++;
          const utility = new EventEmitter();
          return Object.assign(utility, {
            postMessage(message: { operation: string }) {
              if (message.operation !== 'close') setImmediate(() => answer?.(utility));
            },
            kill() {},
          });
        },
      });
    const reply = (message: unknown, exitCode: number) => (utility: EventEmitter) => {
      if (message) utility.emit('message', message);
      utility.emit('exit', exitCode);
    };
    expect(await open(reply({ ok: true, value: 'a' }, 0)).getPassword()).toBe('a');
    const unavailable = { code: 'release-trust-store-unavailable' };
    for (const answer of [reply({ ok: true }, 1), reply({ ok: false }, 0), reply(null, 0)])
      await expect(open(answer).setPassword('a')).rejects.toMatchObject(unavailable);

    const hanging = open(null);
    await expect(hanging.getPassword()).rejects.toMatchObject(unavailable);
    started = 0;
    await expect(hanging.getPassword()).rejects.toMatchObject(unavailable);
    expect(started).toBe(0);

    const life = new AbortController();
    await open(reply({ ok: true }, 0), life.signal).getPassword();
    expect(getEventListeners(life.signal, 'abort')).toEqual([]);
    const asked = open(null, life.signal).getPassword();
    life.abort();
    await expect(asked).rejects.toMatchObject(unavailable);
  });
});
