import { useEffect } from 'react';
import { type ControlKey, type ControlValue, isRecord } from '#engine';
import { dispatchControlsChange, type PersistMode, subscribeControlsCommand } from './controlsEvents';
import type { ControlsStore } from './controlsStore';

/** Whoever sends a command without saying how it is kept means it to last. */
function normalizeEventPersistMode(mode: unknown): PersistMode {
  return mode === 'debounced' || mode === 'none' ? mode : 'immediate';
}

/** Ties a store to the page's window events: each change is announced, and each command that fits a control applied. */
export function connectControlsEvents(store: ControlsStore): () => void {
  let isAnnouncing = false;
  let isDue = false;
  // A follower may answer a change with another one. That is announced after this one has reached everybody, so that
  // all of them hear the newest values last.
  const announce = () => {
    isDue = true;
    if (isAnnouncing) return;
    isAnnouncing = true;
    try {
      while (isDue) {
        isDue = false;
        dispatchControlsChange(store.getSnapshot().controlsState);
      }
    } finally {
      isAnnouncing = false;
    }
  };
  const unsubscribe = store.subscribe(announce);
  const stopCommands = subscribeControlsCommand(({ detail }) => {
    if (!isRecord(detail) || typeof detail.key !== 'string') return;
    if (!Object.hasOwn(store.controlsRef.current, detail.key)) return;
    store.updateControl(detail.key as ControlKey, detail.value as ControlValue, {
      persistMode: normalizeEventPersistMode(detail.persistMode),
    });
  });
  announce();
  return () => {
    stopCommands();
    unsubscribe();
  };
}

export function ControlsEventBridge({ store }: { store: ControlsStore }): null {
  useEffect(() => connectControlsEvents(store), [store]);
  return null;
}
