/**
 * What a page may ask of the main process about one subject: an interface of operations, and this table, which says
 * for each of them on which channel it travels and how. `asks` is a request with a reply, `tells` a one-way message,
 * and `hears` a subscription to what the main process sends by itself. The page's bridge and the main process's
 * handlers are both made from the table, so that neither can name a channel that the other doesn't know.
 */
export type PageContract<Operations> = {
  readonly [Name in keyof Operations]: ContractEntry<Operations[Name]>;
};

type ContractEntry<Operation> =
  IsSubscription<Operation> extends true
    ? { readonly hears: string }
    : Operation extends (...args: never[]) => Promise<unknown>
      ? {
          readonly asks: string;
          /** How many arguments travel, where more are refused: a page may hand over the click that called it. */
          readonly takes?: number;
        }
      : { readonly tells: string };

type IsSubscription<Operation> = Operation extends (listener: (payload: infer _Payload) => void) => () => void
  ? true
  : false;

/** The operations that the main process answers, each with arguments that nobody has checked yet. */
export type ContractHandlers<Operations, Event> = {
  readonly [Name in keyof Operations as IsSubscription<Operations[Name]> extends true ? never : Name]: (
    event: Event,
    ...args: Unchecked<Operations[Name]>
  ) => MaybeLater<Operations[Name]>;
};

type MaybeLater<Operation> = Operation extends (...args: never[]) => infer Reply
  ? Awaited<Reply> | Promise<Awaited<Reply>>
  : never;

type Unchecked<Operation> = Operation extends (...args: infer Args) => unknown
  ? { [Index in keyof Args]: unknown }
  : never;

/** What the main process sends to whoever subscribed with this operation. */
export type ContractPayload<Operation> = Operation extends (
  listener: (payload: infer Payload) => void,
) => () => void
  ? Payload
  : never;
