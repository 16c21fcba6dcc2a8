import { isIPv4 } from 'node:net';
import { readLocalAddress } from './hostAddress';

type LookUp = (
  host: string,
  family: number,
  answer: (error: Error | null, address: string, family: number) => void,
) => void;

const REMEMBERED_MS = 5000;

/**
 * Finds addresses for a socket, which asks anew with every datagram. One unknown name, asked for at full rate, would
 * keep the system busy with nothing else.
 */
export function createHostLookup(findAddress: (host: string) => Promise<string>): LookUp {
  let last: { host: string; atMs: number; address: Promise<string> } | null = null;

  return (host, family, answer) => {
    const local = readLocalAddress(host);
    if (isIPv4(local)) {
      // Never at once: whoever opens a socket wants to have it before anything happens to it.
      process.nextTick(answer, null, local, family);
      return;
    }
    if (last?.host !== host || performance.now() - last.atMs > REMEMBERED_MS) {
      last = { host, atMs: performance.now(), address: findAddress(host) };
    }
    last.address.then(
      (address) => answer(null, address, family),
      (error: Error) => answer(error, '', family),
    );
  };
}
