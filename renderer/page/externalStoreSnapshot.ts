import { useCallback, useSyncExternalStore } from 'react';

/** Something that changes by itself and says so. */
export interface ExternalStore<Snapshot> {
  /** The same value until something changes. */
  getSnapshot(): Snapshot;
  subscribe(listener: () => void): () => void;
}

const subscribeToNothing = () => () => {};
const identity = (snapshot: unknown) => snapshot;

/** A part of the store's snapshot; of null without a store. The selector gives the same value for the same snapshot. */
export function useExternalStoreSnapshot<Snapshot>(store: ExternalStore<Snapshot> | null): Snapshot | null;
export function useExternalStoreSnapshot<Snapshot, Selection>(
  store: ExternalStore<Snapshot> | null,
  selector: (snapshot: Snapshot | null) => Selection,
): Selection;
export function useExternalStoreSnapshot(
  store: ExternalStore<unknown> | null,
  selector: (snapshot: never) => unknown = identity,
): unknown {
  const subscribe = useCallback(
    (listener: () => void) => (store ? store.subscribe(listener) : subscribeToNothing()),
    [store],
  );
  const getSelection = () => selector((store ? store.getSnapshot() : null) as never);
  return useSyncExternalStore(subscribe, getSelection, getSelection);
}
