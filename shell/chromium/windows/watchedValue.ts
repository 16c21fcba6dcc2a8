import { isDeepStrictEqual } from 'node:util';
import { inTime } from '../inTime';

/** What the browser tells only when it is asked: once somebody wants it, it is read again and again. */
interface WatchedValue<Value> {
  /** The newest reading. */
  get(): Value;
  /** Whoever waits for changes starts the reading too. */
  watch(): void;
  stop(): void;
}

const INTERVAL_MS = 200;
/** A page that crashes meanwhile never answers. */
const PATIENCE_MS = 3000;

/** `read` gives undefined, or fails, while there is nobody to ask: then the last value stays. */
export function createWatchedValue<Value>(
  first: Value,
  read: () => Promise<Value | undefined>,
  changed: () => void,
): WatchedValue<Value> {
  let value = first;
  let timer: NodeJS.Timeout | null = null;
  let isStopped = false;

  async function refresh() {
    const next = await inTime(read(), PATIENCE_MS, 'No answer').catch(() => undefined);
    if (isStopped) return;
    timer = setTimeout(refresh, INTERVAL_MS).unref();
    if (next === undefined || isDeepStrictEqual(next, value)) return;
    value = next;
    changed();
  }
  const watch = () => {
    if (timer || isStopped) return;
    timer = setTimeout(refresh, 0).unref();
  };
  return {
    get() {
      watch();
      return value;
    },
    watch,
    stop() {
      isStopped = true;
      if (timer) clearTimeout(timer);
    },
  };
}
