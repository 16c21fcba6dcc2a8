// A page has two sets of scripts that share its document but no objects: its own, and ours in an isolated world.
// They do share events: what an event carries is cloned from one world to the other, at once and in the same turn.
// Only an event target arrives as itself. So each function that crosses has one that stands for it, and the browser's
// garbage collector, which sees both worlds, keeps a function for exactly as long as somebody can still call it.
import { fromWireError, toWireError, type WireError } from '../wire';

type AnyFunction = (...args: unknown[]) => unknown;
type Path = readonly (string | number)[];

/** A value that can be cloned, and where in it the functions and promises belong that were sent ahead of it. */
interface Parcel {
  readonly data: unknown;
  readonly places: readonly { readonly path: Path; readonly isPromise: boolean }[];
}

type Answer = { readonly value: unknown } | { readonly error: WireError };

const NOT_CLONEABLE = 'These values can not cross between the page and its bridge.';

// The same function always crosses as the same one, so that it can be told apart and unsubscribed.
const targets = new WeakMap<AnyFunction, EventTarget>();
const functions = new WeakMap<EventTarget, AnyFunction>();

function pair(own: AnyFunction, target: EventTarget) {
  targets.set(own, target);
  functions.set(target, own);
}

function isRecordOrList(value: unknown): value is Record<string | number, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return Array.isArray(value) || prototype === Object.prototype || prototype === null;
}

/** A promise crosses as a function, which settles the one that takes its place. */
const asFunction = (promise: Promise<unknown>) => (resolve: AnyFunction, reject: AnyFunction) => {
  promise.then(resolve).catch((error) => reject(toWireError(error)));
};
const asPromise = (settle: AnyFunction) =>
  new Promise((resolve, reject) => settle(resolve, (error: WireError) => reject(fromWireError(error))));

function send(target: EventTarget, kind: 'call' | 'answer', value: unknown) {
  const places: { path: Path; isPromise: boolean }[] = [];
  const ahead: EventTarget[] = [];
  const ancestors = new Set<unknown>();
  const strip = (part: unknown, path: Path): unknown => {
    const isPromise = part instanceof Promise;
    if (isPromise || typeof part === 'function') {
      places.push({ path, isPromise });
      ahead.push(lend((isPromise ? asFunction(part) : part) as AnyFunction));
      return null;
    }
    if (!isRecordOrList(part) || ancestors.has(part)) return part;
    ancestors.add(part);
    const found = places.length;
    const copy = Object.entries(part).map(([key, member]) => [key, strip(member, [...path, key])] as const);
    ancestors.delete(part);
    if (places.length === found) return part;
    return Array.isArray(part) ? copy.map(([, member]) => member) : Object.fromEntries(copy);
  };
  const detail: Parcel = { data: strip(value, []), places };
  for (const relatedTarget of ahead) target.dispatchEvent(new FocusEvent(kind, { relatedTarget }));
  target.dispatchEvent(new CustomEvent(kind, { detail }));
}

/** Hears everything that can be cloned: of anything else nothing arrives. */
function receive(target: EventTarget, kind: 'call' | 'answer', listener: (value: unknown) => void) {
  const ahead: AnyFunction[] = [];
  target.addEventListener(kind, (event) => {
    if (event instanceof FocusEvent) return void ahead.push(borrow(event.relatedTarget!));
    const arrived = ahead.splice(0);
    const parcel = (event as CustomEvent<Parcel | null>).detail;
    if (!parcel) return;
    const root = { value: parcel.data };
    for (const [index, { path, isPromise }] of parcel.places.entries()) {
      let holder = root as Record<string | number, unknown>;
      const keys = ['value', ...path];
      for (const key of keys.slice(0, -1)) holder = holder[key] as typeof holder;
      holder[keys.at(-1)!] = isPromise ? asPromise(arrived[index]!) : arrived[index];
    }
    listener(root.value);
  });
}

/** Gives what the other world can `borrow` to call this function, as if there were only one world. */
export function lend(own: AnyFunction): EventTarget {
  const known = targets.get(own);
  if (known) return known;
  const target = new EventTarget();
  pair(own, target);
  receive(target, 'call', (args) => {
    try {
      send(target, 'answer', { value: own(...(args as unknown[])) } satisfies Answer);
    } catch (error) {
      send(target, 'answer', { error: toWireError(error) } satisfies Answer);
    }
  });
  return target;
}

export function borrow(target: EventTarget): AnyFunction {
  const known = functions.get(target);
  if (known) return known;
  let answer: Answer | null = null;
  const borrowed: AnyFunction = (...args) => {
    send(target, 'call', args);
    const given = answer;
    answer = null;
    if (!given) throw new TypeError(NOT_CLONEABLE);
    if ('error' in given) throw fromWireError(given.error);
    return given.value;
  };
  pair(borrowed, target);
  receive(target, 'answer', (value) => {
    answer = value as Answer;
  });
  return borrowed;
}
