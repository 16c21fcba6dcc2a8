import type { ControlValues } from '#engine';

// Inside a page, controls travel as two window events, so that whoever follows or sets one needs no store.

const CONTROLS_CHANGE_EVENT = '__tessel-controls-change';
const CONTROLS_COMMAND_EVENT = '__tessel-controls-command';

export type PersistMode = 'debounced' | 'immediate' | 'none';

/** A request to set one control, from wherever it comes; whether it is kept is the sender's choice. */
interface ControlsCommand {
  readonly key: string;
  readonly value: unknown;
  readonly persistMode?: PersistMode;
}

type EventConstructor = new (type: string, init: { detail: unknown }) => Event;
type ControlsEventTarget = EventTarget & { CustomEvent?: EventConstructor };

function pageWindow(): ControlsEventTarget | null {
  return typeof window === 'undefined' ? null : window;
}

function isEventTarget(target: ControlsEventTarget | null): target is ControlsEventTarget {
  return (
    typeof target?.addEventListener === 'function' &&
    typeof target.removeEventListener === 'function' &&
    typeof target.dispatchEvent === 'function'
  );
}

function dispatch(target: ControlsEventTarget | null, type: string, detail: unknown): boolean {
  if (!isEventTarget(target)) return false;
  const DetailEvent = target.CustomEvent ?? (globalThis.CustomEvent as EventConstructor | undefined);
  return DetailEvent ? target.dispatchEvent(new DetailEvent(type, { detail })) : false;
}

function subscribe<Detail>(
  target: ControlsEventTarget | null,
  type: string,
  listener: (event: CustomEvent<Detail>) => void,
): () => void {
  if (!isEventTarget(target) || typeof listener !== 'function') return () => {};
  target.addEventListener(type, listener as EventListener);
  return () => target.removeEventListener(type, listener as EventListener);
}

export function dispatchControlsChange(
  controlsState: Readonly<Partial<ControlValues>> | null | undefined,
  target: ControlsEventTarget | null = pageWindow(),
): boolean {
  return dispatch(target, CONTROLS_CHANGE_EVENT, { ...controlsState });
}

/** The event's `detail` is a copy of the page's controls. */
export function subscribeControlsChange(
  listener: (event: CustomEvent<ControlValues>) => void,
  target: ControlsEventTarget | null = pageWindow(),
): () => void {
  return subscribe(target, CONTROLS_CHANGE_EVENT, listener);
}

export function dispatchControlsCommand(
  command: ControlsCommand,
  target: ControlsEventTarget | null = pageWindow(),
): boolean {
  return typeof command?.key === 'string' && dispatch(target, CONTROLS_COMMAND_EVENT, { ...command });
}

export function subscribeControlsCommand(
  listener: (event: CustomEvent<ControlsCommand>) => void,
  target: ControlsEventTarget | null = pageWindow(),
): () => void {
  return subscribe(target, CONTROLS_COMMAND_EVENT, listener);
}
