import { execFile } from 'node:child_process';
import { isIPv4 } from 'node:net';
import { promisify } from 'node:util';

const PATIENCE_MS = 5000;
const LOOK_UP = `require('node:dns').lookup(process.argv[1], 4, (_, address) => process.stdout.write(address ?? ''))`;

/** "localhost" is this machine's IPv4 address, whatever else the name may resolve to. */
export const readLocalAddress = (host: string): string => (host === 'localhost' ? '127.0.0.1' : host);

/**
 * The IPv4 address of a host; a name server that doesn't answer counts as one that doesn't know it. Another process
 * asks, since none can end before the system has given up on a name.
 */
export async function findHostAddress(host: string, signal?: AbortSignal): Promise<string> {
  const local = readLocalAddress(host);
  if (isIPv4(local)) return local;
  const limits = { timeout: PATIENCE_MS, killSignal: 'SIGKILL', signal } as const;
  const asked = promisify(execFile)(process.execPath, ['-e', LOOK_UP, '--', local], limits);
  const { stdout: address } = await asked.catch(() => ({ stdout: '' }));
  if (!isIPv4(address)) throw new Error(`No address was found for ${host}`);
  return address;
}
