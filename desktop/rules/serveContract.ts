import type { ContractHandlers, ContractPayload, PageContract } from '#shared';
import type { ChannelRegistry, Page, PageMessageEvent } from '#shell';

type Entry = { readonly asks?: string; readonly tells?: string };

/** Answers everything that a contract's pages may ask or tell; `host` has decided whom it listens to. */
export function serveContract<Operations>(
  host: ChannelRegistry,
  contract: PageContract<Operations>,
  handlers: ContractHandlers<NoInfer<Operations>, PageMessageEvent>,
): void {
  for (const [name, handler] of Object.entries(
    handlers as Readonly<Record<string, (event: PageMessageEvent, ...args: unknown[]) => unknown>>,
  )) {
    const { asks, tells } = contract[name as keyof Operations] as Entry;
    if (asks !== undefined) host.handle(asks, handler);
    else host.on(tells!, handler);
  }
}

/** Sends a page what it hears by one of its contract's subscriptions. */
export function pushTo<Operations, Name extends keyof Operations>(
  page: Pick<Page, 'send'>,
  contract: PageContract<Operations>,
  name: Name,
  payload: ContractPayload<Operations[Name]>,
): void {
  page.send((contract[name] as { readonly hears: string }).hears, payload);
}
