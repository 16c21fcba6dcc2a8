import { createContext, type ReactNode, useContext, useMemo, useSyncExternalStore } from 'react';
import { ControlsDebugHook } from './controlsDebugHook';
import { ControlsEventBridge } from './controlsEventBridge';
import type { ControlsStore, ControlsStoreSnapshot } from './controlsStore';

/** What components may do to the controls. */
type ControlsActions = Pick<
  ControlsStore,
  | 'updateControl'
  | 'resetControls'
  | 'setPresetName'
  | 'savePreset'
  | 'recallPreset'
  | 'setRecallCamera'
  | 'setPresetSlot'
  | 'deletePresets'
  | 'renamePreset'
>;

const ControlsContext = createContext<ControlsStore | null>(null);

/** Gives the components below it the page's controls, and ties the store to the page's window events. */
export function ControlsStoreProvider({ store, children }: { store: ControlsStore; children?: ReactNode }) {
  return (
    <ControlsContext value={store}>
      <ControlsEventBridge store={store} />
      <ControlsDebugHook store={store} />
      {children}
    </ControlsContext>
  );
}

export function useControlsContext(): ControlsStore {
  const store = useContext(ControlsContext);
  if (!store) throw new Error('ControlsProvider is required for controls access.');
  return store;
}

/** The store again, as far as components act on it; always the same record for the same store. */
export const useControlsActions = (): ControlsActions => useControlsContext();

/** A hand at a control. React puts a field back to its old value unless the new one shows before the event has ended. */
const HAND_EVENTS: ReadonlySet<string | undefined> = new Set(['input', 'change', 'click', 'keydown']);

/**
 * A subscription for what people see of the controls: it hears of the first change in a frame at once and of all later
 * ones together, in the next. Only what somebody is typing, pressing or dragging can't wait.
 */
function followPerFrame({ subscribe }: ControlsStore): ControlsStore['subscribe'] {
  return (listener) => {
    let frame = 0;
    let isDue = false;
    const announce = () => {
      isDue = false;
      listener();
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        frame = 0;
        if (isDue) announce();
      });
    };
    const unsubscribe = subscribe(() => {
      if (frame === 0 || HAND_EVENTS.has(window.event?.type)) announce();
      else isDue = true;
    });
    return () => {
      cancelAnimationFrame(frame);
      unsubscribe();
    };
  };
}

const selectSnapshot = (snapshot: ControlsStoreSnapshot): unknown => snapshot;

/** A part of the snapshot. The component renders again only when the equality says that the part has changed. */
export function useControlsSelector(): ControlsStoreSnapshot;
export function useControlsSelector<Selection>(
  selector: (snapshot: ControlsStoreSnapshot) => Selection,
  isEqual?: (previous: Selection, next: Selection) => boolean,
): Selection;
export function useControlsSelector(
  selector: (snapshot: ControlsStoreSnapshot) => unknown = selectSnapshot,
  isEqual: (previous: never, next: never) => boolean = Object.is,
): unknown {
  const store = useControlsContext();
  const getSelection = useMemo(() => {
    let last: { readonly selection: unknown } | null = null;
    return () => {
      const selection = selector(store.getSnapshot());
      if (!last || !isEqual(last.selection as never, selection as never)) last = { selection };
      return last.selection;
    };
  }, [store, selector, isEqual]);
  const subscribe = useMemo(() => followPerFrame(store), [store]);
  return useSyncExternalStore(subscribe, getSelection, getSelection);
}
