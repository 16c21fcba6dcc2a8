import { lookup } from 'node:dns/promises';
import { isIPv4 } from 'node:net';

type LookUp = (
  host: string,
  family: number,
  answer: (error: Error | null, address: string, family: number) => void,
) => void;

const REMEMBERED_MS = 5000;

/** "localhost" is this machine's IPv4 address, whatever else the name may resolve to. */
export const readLocalAddress = (host: string): string => (host === 'localhost' ? '127.0.0.1' : host);

/**
 * Finds addresses for a socket, which asks anew with every datagram. One unknown name, asked for at full rate, would
 * hold up the threads by which files are read.
 */
export function createHostLookup({
  resolve = async (host: string) => (await lookup(host, 4)).address,
  now = () => performance.now(),
} = {}): LookUp {
  let last: { host: string; atMs: number; address: Promise<string> } | null = null;

  return (host, family, answer) => {
    const local = readLocalAddress(host);
    if (isIPv4(local)) {
      // Never at once: whoever opens a socket wants to have it before anything happens to it.
      process.nextTick(answer, null, local, family);
      return;
    }
    if (last?.host !== host || now() - last.atMs > REMEMBERED_MS) {
      last = { host, atMs: now(), address: resolve(host) };
    }
    last.address.then(
      (address) => answer(null, address, family),
      (error: Error) => answer(error, '', family),
    );
  };
}
