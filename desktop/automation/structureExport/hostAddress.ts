import { lookup } from 'node:dns/promises';
import { isIPv4 } from 'node:net';
import { readLocalAddress } from '../hostLookup';

const PATIENCE_MS = 5000;

/** The IPv4 address of a host; a name server that doesn't answer counts as one that doesn't know it. */
export async function findHostAddress(host: string): Promise<string> {
  const local = readLocalAddress(host);
  if (isIPv4(local)) return local;
  let timer: NodeJS.Timeout | undefined;
  const patience = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`No address was found for ${host}`)), PATIENCE_MS);
  });
  try {
    return (await Promise.race([lookup(local, 4), patience])).address;
  } finally {
    clearTimeout(timer);
  }
}
