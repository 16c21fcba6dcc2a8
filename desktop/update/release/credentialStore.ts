import { join } from 'node:path';
import { isRecord } from '#engine';
import type { Shell, UtilityProcess } from '#shell';
import { createFailure } from '../codedFailure';
import type { ReleaseCredentialRequest } from './credentialOperation';

/** One secret in the system's credential store, reached through a process that may hang or crash alone. */
export interface CredentialStore {
  getPassword(): Promise<string | undefined>;
  /** Settles when the secret has been read back. */
  setPassword(value: string): Promise<void>;
}

interface CredentialStoreOptions {
  readonly service: string;
  readonly account: string;
  spawnUtility(): Pick<UtilityProcess, 'once' | 'postMessage' | 'kill'>;
  readonly timeoutMs?: number;
  /** The application ends: a store that is silent must not hold it up. */
  readonly signal?: AbortSignal;
}

export function spawnCredentialUtility(shell: Pick<Shell, 'forkUtility'>, programFolder: string) {
  const utility = shell.forkUtility(join(programFolder, 'desktopUpdateTrustUtility.js'), {
    serviceName: 'Tessel release trust',
  });
  utility.stdout.resume();
  utility.stderr.resume();
  return utility;
}

export function createDesktopUpdateCredentialStore({
  service,
  account,
  spawnUtility,
  timeoutMs = 10_000,
  signal,
}: CredentialStoreOptions): CredentialStore {
  // Nobody knows what an abandoned request still does, so none may follow it.
  let uncertain = false;

  function request(operation: ReleaseCredentialRequest['operation'], value?: string) {
    return new Promise<string | undefined>((resolve, reject) => {
      const refuse = () => reject(createFailure('release-trust-store-unavailable'));
      if (uncertain || signal?.aborted) return refuse();
      let utility: ReturnType<typeof spawnUtility> | null = null;
      const stopWaiting = () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', abandon);
      };
      const abandon = () => {
        stopWaiting();
        uncertain = true;
        refuse();
        utility?.kill();
      };
      const timer = setTimeout(abandon, timeoutMs);
      signal?.addEventListener('abort', abandon);
      let reply: unknown;
      try {
        utility = spawnUtility();
        utility.once('message', (message) => {
          reply = message;
          utility!.postMessage({ operation: 'close' });
        });
        utility.once('exit', (code) => {
          stopWaiting();
          if (code === 0 && isRecord(reply) && reply.ok === true) resolve(reply.value as string | undefined);
          else refuse();
        });
        utility.postMessage({ service, account, operation, value } satisfies ReleaseCredentialRequest);
      } catch {
        abandon();
      }
    });
  }

  return {
    getPassword: () => request('read'),
    async setPassword(value) {
      await request('write', value);
    },
  };
}
