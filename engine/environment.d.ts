// What Node, pages and workers have in common. The pure rooms compile against this file and the
// language's own library only, so that nothing in them can lean on a place where they don't always run.

interface EventInit {
  bubbles?: boolean;
  cancelable?: boolean;
}
interface Event {
  readonly type: string;
}
interface MessageEvent<T = unknown> extends Event {
  /**
   * Nothing checks T against what was sent; the default of unknown makes a receiver narrow the
   * data first.
   */
  readonly data: T;
}
interface EventTarget {
  /**
   * The parameter type never lets a listener for any particular event be passed, but the compiler
   * doesn't check that it suits the named type.
   */
  addEventListener(
    type: string,
    listener: (event: never) => void,
    options?: { once?: boolean; signal?: AbortSignal },
  ): void;
  removeEventListener(type: string, listener: (event: never) => void): void;
}
interface AbortSignal extends EventTarget {
  readonly aborted: boolean;
  /**
   * Holds whatever abort was given, so it need not be an Error.
   */
  readonly reason: unknown;
}
declare class AbortController {
  readonly signal: AbortSignal;
  abort(reason?: unknown): void;
}
interface MessagePort extends EventTarget {
  /**
   * Whatever is listed in transfer moves to the receiver and can't be used by the sender
   * afterwards.
   */
  postMessage(message: unknown, transfer?: readonly object[]): void;
  /**
   * Messages wait in the port's queue until this is called when listeners are added with
   * addEventListener.
   */
  start(): void;
  close(): void;
}
declare class MessageChannel {
  readonly port1: MessagePort;
  readonly port2: MessagePort;
}
declare class URLSearchParams {
  constructor(init?: string | Record<string, string>);
  /**
   * Null means the name is absent; a name without a value gives an empty string.
   */
  get(name: string): string | null;
  has(name: string): boolean;
  set(name: string, value: string): void;
  delete(name: string): void;
  toString(): string;
}
declare class URL {
  /**
   * Throws a TypeError when the address can't be parsed, as with a relative one and no base.
   */
  constructor(address: string, base?: string | URL);
  readonly href: string;
  readonly protocol: string;
  readonly origin: string;
  readonly host: string;
  readonly hostname: string;
  readonly port: string;
  readonly pathname: string;
  readonly search: string;
  readonly hash: string;
  readonly username: string;
  readonly password: string;
  readonly searchParams: URLSearchParams;
}
/**
 * Milliseconds on a clock that never goes back, unlike the time of day.
 */
declare const performance: { now(): number };
declare const console: Record<'debug' | 'error' | 'info' | 'log' | 'warn', (...values: unknown[]) => void>;
declare const crypto: {
  randomUUID(): string;
  /** Missing in a page that isn't secure. */
  readonly subtle?: { digest(algorithm: 'SHA-256', data: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer> };
};
declare function setTimeout(callback: () => void, delayMs?: number): number;
declare function clearTimeout(timer: number | undefined): void;
declare function setInterval(callback: () => void, delayMs?: number): number;
declare function clearInterval(timer: number | undefined): void;
declare function queueMicrotask(callback: () => void): void;
declare function structuredClone<T>(value: T, options?: { transfer?: readonly object[] }): T;
declare class TextEncoder {
  encode(text?: string): Uint8Array<ArrayBuffer>;
  /**
   * Here read counts UTF-16 units of the text and written counts bytes; encoding stops when the
   * target is full.
   */
  encodeInto(text: string, target: Uint8Array): { read: number; written: number };
}
declare class TextDecoder {
  /**
   * With fatal set, decode throws on malformed bytes; otherwise they become replacement
   * characters.
   */
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean });
  decode(bytes?: ArrayBuffer | ArrayBufferView): string;
}
