import type { Timers } from './newsLimiter';

/** A hand that hasn't moved for so long has let go. */
const REST_MS = 100;
/** A controller that says this soon what it was told only repeats it. */
const ECHO_WINDOW_MS = 100;
/** Nothing comes back later than this. */
const LATEST_ECHO_MS = 300;

/**
 * Tells a controller where the controls stand, and never disturbs the hand on it: a control that is being played is told
 * of once it rests. Many controllers pass on whatever they hear, and late; such an echo plays nothing.
 */
interface ControllerFeedback<Message> {
  /** Sends what the controller doesn't know yet, and returns how much that was. */
  tellNews(): number;
  /** The controller hasn't heard of this control, or of any: it is told again with the next news. */
  forgetTold(source?: string): void;
  /** A hand has moved this control. */
  noteInput(source: string): void;
  isEcho(source: string, isSaidBy: (message: Message) => boolean): boolean;
}

export function createControllerFeedback<Message>({
  readStates,
  send,
  now = () => performance.now(),
  setTimer = setTimeout,
  clearTimer = (timer) => clearTimeout(timer as number),
}: Partial<Timers> & {
  /** What to say of each control that the controller has; nothing while there is none. */
  readStates(): Iterable<readonly [source: string, message: Message]>;
  send(message: Message, source: string): void;
  now?(): number;
}): ControllerFeedback<Message> {
  const toldTexts = new Map<string, string>();
  const heardAtMs = new Map<string, number>();
  /** What was said lately, the oldest first. */
  const said: { source: string; message: Message; atMs: number; hasComeBack: boolean }[] = [];
  /** Whether the controller passes on what it hears: what it was told last has come back. */
  let echoes = false;
  let timer: unknown = null;

  const readHeardAtMs = (source: string) => heardAtMs.get(source) ?? Number.NEGATIVE_INFINITY;

  function forgetOldest() {
    while (said[0] && now() - said[0].atMs > LATEST_ECHO_MS) echoes = said.shift()!.hasComeBack;
  }

  function tellNews(): number {
    if (timer !== null) clearTimer(timer);
    timer = null;
    forgetOldest();
    let count = 0;
    let waitMs = Number.POSITIVE_INFINITY;
    for (const [source, message] of readStates()) {
      const text = JSON.stringify(message);
      if (toldTexts.get(source) === text) continue;
      const restsInMs = readHeardAtMs(source) + REST_MS - now();
      if (restsInMs > 0) {
        waitMs = Math.min(waitMs, restsInMs);
        continue;
      }
      toldTexts.set(source, text);
      said.push({ source, message, atMs: now(), hasComeBack: false });
      count++;
      send(message, source);
    }
    if (waitMs < Number.POSITIVE_INFINITY) timer = setTimer(tellNews, waitMs);
    return count;
  }

  return {
    tellNews,
    forgetTold(source) {
      if (source === undefined) toldTexts.clear();
      else toldTexts.delete(source);
    },
    noteInput: (source) => void heardAtMs.set(source, now()),
    isEcho(source, isSaidBy) {
      forgetOldest();
      const ofSource = said.filter((one) => one.source === source);
      const alike = ofSource.filter(({ message }) => isSaidBy(message));
      const repeated = alike.find(({ hasComeBack }) => !hasComeBack) ?? alike.at(-1);
      if (!repeated) return false;
      if (readHeardAtMs(source) < repeated.atMs) {
        echoes = repeated.hasComeBack = true;
        // Where the control stands already may be said again; an older value would take it back.
        return repeated !== ofSource.at(-1) || now() - repeated.atMs <= ECHO_WINDOW_MS;
      }
      // A hand has moved it since, and may have brought it back here as well: each message has one echo.
      const isEcho = echoes && !repeated.hasComeBack;
      repeated.hasComeBack ||= isEcho;
      return isEcho;
    },
  };
}
