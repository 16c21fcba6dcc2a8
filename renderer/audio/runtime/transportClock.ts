import type { AudioTransportState } from '../session/audioSessionStatus';

type TransportObserver = (state: AudioTransportState) => void;

const TRANSPORT_CLOCK_ZERO: AudioTransportState = Object.freeze({
  currentTimeSeconds: 0,
  durationSeconds: 0,
  canSeek: false,
});

// The position changes with every frame, which is too often for a component tree: what shows it follows this
// one value of the page by itself.
const observers = new Set<TransportObserver>();
let current = TRANSPORT_CLOCK_ZERO;

const asSeconds = (value: unknown) => Number(value) || 0;

/** Calls the observer at once, and again with every change. */
export function subscribeTransportClock(observer: TransportObserver): () => void {
  if (typeof observer !== 'function')
    throw new TypeError('Audio transport clock observer must be a function.');
  observers.add(observer);
  try {
    observer(current);
  } catch (error) {
    observers.delete(observer);
    throw error;
  }
  let subscribed = true;
  return () => {
    if (subscribed) observers.delete(observer);
    subscribed = false;
  };
}

function replace(next: AudioTransportState): void {
  current = next;
  for (const observer of [...observers]) observer(next);
}

export function publishTransportClock(state: AudioTransportState): AudioTransportState {
  const next = Object.freeze({
    currentTimeSeconds: asSeconds(state.currentTimeSeconds),
    durationSeconds: asSeconds(state.durationSeconds),
    canSeek: state.canSeek === true,
  });
  const unchanged =
    next.currentTimeSeconds === current.currentTimeSeconds &&
    next.durationSeconds === current.durationSeconds &&
    next.canSeek === current.canSeek;
  if (!unchanged) replace(next);
  return current;
}

export function resetTransportClock(): void {
  replace(TRANSPORT_CLOCK_ZERO);
}
