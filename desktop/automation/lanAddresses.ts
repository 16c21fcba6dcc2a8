import { networkInterfaces } from 'node:os';

const LOOK_AGAIN_MS = 5000;

/** The addresses at which the machine's neighbours reach it, each with its interface, in the system's order. */
export const readLanAddresses = (): { readonly name: string; readonly address: string }[] =>
  Object.entries(networkInterfaces()).flatMap(([name, list = []]) =>
    list
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address }) => ({ name, address })),
  );

/** Calls back when the machine has come to other addresses: with a cable, or another network. Returns the way to stop. */
export function watchLanAddresses(onChange: () => void): () => void {
  let known = JSON.stringify(readLanAddresses());
  const timer = setInterval(() => {
    const now = JSON.stringify(readLanAddresses());
    if (now === known) return;
    known = now;
    onChange();
  }, LOOK_AGAIN_MS);
  return () => clearInterval(timer);
}
