import type { PageContract } from '#shared';
import type { PageShell } from '#shell/page';

type Entry = {
  readonly asks?: string;
  readonly takes?: number;
  readonly tells?: string;
  readonly hears?: string;
};

/** The page's operations of one contract, each tied to its channel. */
export function connectContract<Operations>(
  { invoke, send, subscribe }: Pick<PageShell, 'invoke' | 'send' | 'subscribe'>,
  contract: PageContract<Operations>,
): Operations {
  const connect = ({ asks, takes, tells, hears }: Entry) => {
    if (asks !== undefined) return (...args: unknown[]) => invoke(asks, ...args.slice(0, takes));
    if (tells !== undefined) return (...args: unknown[]) => send(tells, ...args);
    return (listener: (payload: unknown) => void) =>
      typeof listener === 'function' ? subscribe(hears!, (payload) => listener(payload)) : () => {};
  };
  return Object.fromEntries(
    Object.entries<Entry>(contract).map(([name, entry]) => [name, connect(entry)]),
  ) as Operations;
}
