import { execFile } from 'node:child_process';
import { isIPv4 } from 'node:net';
import { promisify } from 'node:util';

const PATIENCE_MS = 5000;
const RENEWAL_MS = 5000;
const LOOK_UP = `require('node:dns').lookup(process.argv[1], 4, (_, address) => process.stdout.write(address ?? ''))`;

/** "localhost" is this machine's IPv4 address, whatever else the name may resolve to. */
export const readLocalAddress = (host: string): string => (host === 'localhost' ? '127.0.0.1' : host);

/** Finds the IPv4 address of a name; fails where there is none. */
export type FindAddress = (host: string, signal: AbortSignal) => Promise<string>;

/**
 * A name server that doesn't answer counts as one that doesn't know the name. Another process asks, since none can end
 * before the system has given up on a name.
 */
const findHostAddress: FindAddress = async (host, signal) => {
  const limits = { timeout: PATIENCE_MS, killSignal: 'SIGKILL', signal } as const;
  const asked = promisify(execFile)(process.execPath, ['-e', LOOK_UP, '--', host], limits);
  const { stdout: address } = await asked.catch(() => ({ stdout: '' }));
  if (!isIPv4(address)) throw new Error(`No address was found for ${host}`);
  return address;
};

/**
 * Tells the IPv4 address of a host, and each new one: machines come late, and move. A name is looked up again every few
 * seconds, and its last address counts until there is another. Returns the way to stop.
 */
export function followHostAddress({
  host,
  findAddress = findHostAddress,
  onAddress,
  onUnknown,
}: {
  host: string;
  findAddress?: FindAddress;
  /** Called at once for a host that is an address already. */
  onAddress(address: string): void;
  /** Nobody knows the name yet. */
  onUnknown(error: unknown): void;
}): () => void {
  const local = readLocalAddress(host);
  if (isIPv4(local)) {
    onAddress(local);
    return () => {};
  }
  const life = new AbortController();
  let known: string | null = null;
  let timer: NodeJS.Timeout;

  async function lookUp() {
    const found = await findAddress(local, life.signal).then(
      (address) => ({ address }),
      (error: unknown) => ({ error }),
    );
    if (life.signal.aborted) return;
    timer = setTimeout(lookUp, RENEWAL_MS);
    if ('error' in found) {
      if (known === null) onUnknown(found.error);
    } else if (found.address !== known) {
      known = found.address;
      onAddress(known);
    }
  }
  void lookUp();

  return () => {
    clearTimeout(timer);
    life.abort();
  };
}
