// A page has two sets of scripts that share its document but no objects: its own, and ours in an isolated world.
// They do share events: what an event carries is cloned from one world to the other, at once and in the same turn.
import { fromWireError, toWireError, type WireError } from '../wire';

/** Lets functions cross between a page's two worlds, as if one had called the other directly. */
interface Membrane {
  /** Gives a value to the other side's `receive`. */
  deliver(value: unknown): void;
}

interface MembraneOptions {
  /** An object that both worlds hold and nobody else: only its events are used. */
  readonly meetingPoint: EventTarget;
  /** Tells the two sides apart: one is "page", the other "bridge". */
  readonly side: 'page' | 'bridge';
  readonly receive: (value: unknown) => void;
}

type AnyFunction = (...args: unknown[]) => unknown;
type Path = readonly (string | number)[];

/** A value that can be cloned, and where in it functions and promises have to be put back. */
interface Parcel {
  readonly data: unknown;
  readonly functions: readonly { readonly path: Path; readonly id: number }[];
  readonly promises: readonly { readonly path: Path; readonly id: number }[];
}

type Note =
  | { readonly kind: 'deliver'; readonly value: Parcel }
  | { readonly kind: 'call'; readonly id: number; readonly args: Parcel }
  | { readonly kind: 'answer'; readonly value?: Parcel; readonly error?: WireError }
  | { readonly kind: 'settle'; readonly id: number; readonly value?: Parcel; readonly error?: WireError }
  | { readonly kind: 'forget'; readonly id: number }
  /** The last note arrived empty: something in it can't be cloned. */
  | { readonly kind: 'lost' };

function isRecordOrList(value: unknown): value is Record<string | number, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return Array.isArray(value) || prototype === Object.prototype || prototype === null;
}

const NOT_CLONEABLE = 'These values can not cross between the page and its bridge.';

export function createMembrane({ meetingPoint, side, receive }: MembraneOptions): Membrane {
  const otherSide = side === 'page' ? 'bridge' : 'page';
  let lastId = 0;

  // Own functions that the other side may call, and its functions that may be called here. The same function always
  // crosses as the same one, so that it can be told apart and unsubscribed.
  const lent = new Map<number, AnyFunction>();
  const lentIds = new WeakMap<AnyFunction, number>();
  const borrowed = new Map<number, WeakRef<AnyFunction>>();
  const borrowedIds = new WeakMap<AnyFunction, number>();
  const unused = new FinalizationRegistry<number>((id) => {
    if (borrowed.get(id)?.deref()) return;
    borrowed.delete(id);
    tell({ kind: 'forget', id });
  });
  const awaited = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const answers: (Extract<Note, { kind: 'answer' }> | null)[] = [];

  let isLost = false;
  /** False when the other side got nothing of it. */
  const tell = (note: Note) => {
    isLost = false;
    meetingPoint.dispatchEvent(new CustomEvent(otherSide, { detail: note }));
    return !isLost;
  };

  function pack(value: unknown): Parcel {
    const functions: { path: Path; id: number }[] = [];
    const promises: { path: Path; id: number }[] = [];
    const ancestors = new Set<unknown>();
    const strip = (part: unknown, path: Path): unknown => {
      if (typeof part === 'function') {
        functions.push({ path, id: lend(part as AnyFunction) });
        return null;
      }
      if (part instanceof Promise) {
        promises.push({ path, id: promise(part) });
        return null;
      }
      if (!isRecordOrList(part) || ancestors.has(part)) return part;
      ancestors.add(part);
      const held = functions.length + promises.length;
      const copy = Object.entries(part).map(([key, member]) => [key, strip(member, [...path, key])] as const);
      ancestors.delete(part);
      if (functions.length + promises.length === held) return part;
      return Array.isArray(part) ? copy.map(([, member]) => member) : Object.fromEntries(copy);
    };
    return { data: strip(value, []), functions, promises };
  }

  function unpack({ data, functions, promises }: Parcel): unknown {
    const root = { value: data };
    const put = (path: Path, value: unknown) => {
      let holder = root as Record<string | number, unknown>;
      const keys = ['value', ...path];
      for (const key of keys.slice(0, -1)) holder = holder[key] as typeof holder;
      holder[keys.at(-1)!] = value;
    };
    for (const { path, id } of functions) put(path, borrow(id));
    for (const { path, id } of promises)
      put(path, new Promise((resolve, reject) => awaited.set(id, { resolve, reject })));
    return root.value;
  }

  function lend(own: AnyFunction): number {
    const returning = borrowedIds.get(own);
    if (returning !== undefined) return -returning;
    const id = lentIds.get(own) ?? ++lastId;
    lentIds.set(own, id);
    lent.set(id, own);
    return id;
  }

  function borrow(id: number): AnyFunction {
    if (id < 0) return lent.get(-id)!;
    const known = borrowed.get(id)?.deref();
    if (known) return known;
    const proxy: AnyFunction = (...args) => {
      answers.push(null);
      tell({ kind: 'call', id, args: pack(args) });
      const answer = answers.pop();
      if (!answer) throw new TypeError(NOT_CLONEABLE);
      if (answer.error) throw fromWireError(answer.error);
      return unpack(answer.value!);
    };
    borrowed.set(id, new WeakRef(proxy));
    borrowedIds.set(proxy, id);
    unused.register(proxy, id);
    return proxy;
  }

  function promise(own: Promise<unknown>): number {
    const id = ++lastId;
    own
      .then((value) => {
        if (!tell({ kind: 'settle', id, value: pack(value) })) throw new TypeError(NOT_CLONEABLE);
      })
      .catch((error) => tell({ kind: 'settle', id, error: toWireError(error) }));
    return id;
  }

  function answerCall({ id, args }: Extract<Note, { kind: 'call' }>) {
    try {
      const value = lent.get(id)!(...(unpack(args) as unknown[]));
      tell({ kind: 'answer', value: pack(value) });
    } catch (error) {
      tell({ kind: 'answer', error: toWireError(error) });
    }
  }

  meetingPoint.addEventListener(side, (event) => {
    const note = (event as CustomEvent<Note | null>).detail;
    if (!note) return void tell({ kind: 'lost' });
    if (note.kind === 'deliver') receive(unpack(note.value));
    else if (note.kind === 'call') answerCall(note);
    else if (note.kind === 'answer') answers[answers.length - 1] = note;
    else if (note.kind === 'forget') lent.delete(note.id);
    else if (note.kind === 'lost') isLost = true;
    else {
      const waiting = awaited.get(note.id);
      awaited.delete(note.id);
      if (note.error) waiting?.reject(fromWireError(note.error));
      else waiting?.resolve(unpack(note.value!));
    }
  });

  return { deliver: (value) => tell({ kind: 'deliver', value: pack(value) }) };
}
