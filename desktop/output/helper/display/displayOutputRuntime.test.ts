import { isDeepStrictEqual } from 'node:util';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DISPLAY_OUTPUT_CHANNELS, type DisplayRectangle, type MonitorState } from '#shared';
import type { AppWindow, ChannelRegistry, PageMessageEvent } from '#shell';
import type { ProgramMonitorHostOptions } from '../../monitor/programMonitorHost';
import {
  createDisplayOutputRuntime,
  type DisplayDeliveryToken,
  type DisplayTarget,
} from './displayOutputRuntime';

interface Opened {
  readonly window: AppWindow;
  readonly close: ReturnType<typeof vi.fn<() => void>>;
  /** Where the window stands; null while it is minimised. */
  place: DisplayRectangle | null;
  /** The system keeps it there. */
  isStuck: boolean;
  /** The page has loaded, or hasn't. */
  load(error?: Error): void;
  emit(event: 'closed' | 'process-gone'): void;
}

let screens: Map<number, DisplayTarget>;
let changeScreens: () => void;
let opened: Opened[];
let hostState: Partial<MonitorState>;
let hostOptions: ProgramMonitorHostOptions<{ pid: number }>;
let say: (operation: 'register' | 'presented' | 'demand', value: unknown, from?: Opened) => unknown;
let display: ReturnType<typeof createDisplayOutputRuntime<DisplayDeliveryToken>>;
/** What was said last without being asked. */
let toldPhase: string;
const onPresented = vi.fn();
const onGeometryChanged = vi.fn<(context: { isCurrent(): boolean }) => unknown>();

const screen = (displayId: number, width = 1920, frameWidth = width): DisplayTarget => ({
  displayId,
  displayName: `Screen ${displayId}`,
  windowBounds: { x: 0, y: 0, width, height: 1080 },
  frameSize: { width: frameWidth, height: 1080 },
});

let openWindow: () => AppWindow;

function createWindow(): AppWindow {
  const listeners = new Map<string, () => void>();
  const on = (event: string, listener: () => void) => void listeners.set(event, listener);
  let load: Opened['load'] = () => {};
  const mainFrame = { url: 'display' };
  const close = vi.fn<() => void>();
  const window = {
    page: {
      mainFrame,
      on,
      isDestroyed: () => false,
      send() {},
    },
    on,
    close,
    isDestroyed: () => false,
    isVisible: () => true,
    isMinimized: () => made.place === null,
    getBounds: () => made.place,
    isOnScreen: async (screen: DisplayRectangle) => isDeepStrictEqual(made.place, screen),
    async followScreen(screen: DisplayRectangle) {
      if (!made.isStuck) made.place = screen;
      return !made.isStuck;
    },
    loadURL: () =>
      new Promise<void>((resolve, reject) => {
        load = (error) => (error ? reject(error) : resolve());
      }),
  } as unknown as AppWindow;
  const made: Opened = {
    window,
    close,
    place: screen(1).windowBounds,
    isStuck: false,
    load: (error) => load(error),
    emit: (event) => listeners.get(event)?.(),
  };
  opened.push(made);
  return window;
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  screens = new Map([
    [1, screen(1)],
    [2, screen(2)],
  ]);
  opened = [];
  openWindow = createWindow;
  hostState = { phase: 'hidden', error: null, consumerEpoch: null, presentedFrameCount: 0 };
  onPresented.mockReset();
  onGeometryChanged.mockReset();
  const handlers = new Map<string, (event: PageMessageEvent, value: unknown) => unknown>();
  const add = (channel: string, handler: never) => void handlers.set(channel, handler);
  const channels: ChannelRegistry = { handle: add as never, on: add as never };
  say = (operation, value, from = opened.at(-1)!) => {
    const entry = DISPLAY_OUTPUT_CHANNELS[operation] as { asks?: string; tells?: string };
    const event = { senderFrame: from.window.page.mainFrame } as PageMessageEvent;
    return handlers.get((entry.asks ?? entry.tells)!)!(event, value);
  };
  display = createDisplayOutputRuntime<DisplayDeliveryToken>({
    resolveTarget: ({ displayId }) => screens.get(displayId!) ?? null,
    subscribeDisplays(listener) {
      changeScreens = listener;
      return () => {};
    },
    createWindow: () => openWindow(),
    channels,
    sharedTextureApi: null,
    openTransport: () => null as never,
    getStageUrl: () => 'file:///pages/output-stage.html',
    producer: {} as never,
    onPresented,
    onFocusTaken() {},
    onStatusChange: () => (toldPhase = display?.getStatus().phase),
    onGeometryChanged,
    createHost(options) {
      hostOptions = options;
      return {
        getState: () => hostState,
        registerConsumer: () => ({ consumerEpoch: '1', protocolVersion: 2 }),
        unregisterConsumer: () => true,
        setDemand: async () => true,
        notePresented: () => true,
        dispose() {},
      } as never;
    },
  });
});

afterEach(() => {
  display.dispose();
  vi.useRealTimers();
});

const settled = () => new Promise((resolve) => setTimeout(resolve));
const choose = (displayId: number) => display.syncConfig({ enabled: true, displayId });

test('a screen is filled once for each choice, and says how far it has come', async () => {
  expect(display.getStatus()).toMatchObject({ phase: 'disabled', error: null, outputGeneration: 0 });
  expect(await choose(1)).toMatchObject({ phase: 'awaiting-bootstrap', outputGeneration: 1 });
  expect(await choose(1)).toMatchObject({ outputGeneration: 1 });
  display.setSourceBootstrapped(true);
  opened[0]!.load();
  await settled();
  expect(display.getStatus().phase).toBe('awaiting-frame');
  hostState = { ...hostState, phase: 'presenting' };
  expect(display.getStatus()).toMatchObject({
    phase: 'presenting',
    activeDisplayId: 1,
    drawablePixelSize: { width: 1920, height: 1080 },
    presentationTarget: { coversMonitor: true },
  });

  // Without a word from anybody.
  hostState = { ...hostState, phase: 'unavailable' };
  await vi.advanceTimersByTimeAsync(500);
  expect(toldPhase).toBe('unavailable');

  display.retireObsoleteSelection({ enabled: true, displayId: 1 });
  expect(opened[0]!.close).not.toHaveBeenCalled();
  display.retireObsoleteSelection({ enabled: true, displayId: 2 });
  expect(opened[0]!.close).toHaveBeenCalledOnce();
  opened[0]!.emit('closed');
  expect(display.getStatus()).toMatchObject({ phase: 'disabled', error: null, outputGeneration: 2 });
});

test('the program must have exactly the pixels of the screen, whatever its page has', async () => {
  await choose(1);
  const size = { width: 1920, height: 1080 };
  const resolve = hostOptions.resolveImageSize!;
  expect(resolve(size, { width: 1921, height: 1006 })).toEqual(size);
  expect(resolve({ width: 3840, height: 2160 }, size)).toBeNull();
});

test('a screen that is unplugged, comes back or changes its scale gets another window', async () => {
  await choose(1);
  screens.delete(2);
  changeScreens();
  expect(opened).toHaveLength(1);

  screens.delete(1);
  changeScreens();
  expect(opened[0]!.close).toHaveBeenCalledOnce();
  expect(display.getStatus()).toMatchObject({
    phase: 'awaiting-display',
    error: { message: 'The selected display is unavailable.' },
  });
  screens.set(1, screen(1));
  changeScreens();
  screens.set(1, screen(1, 1920, 3840));
  changeScreens();
  await settled();
  expect([opened.length, opened[1]!.close.mock.calls.length]).toEqual([3, 1]);
  // Of quick changes, the stage follows the last one.
  expect(onGeometryChanged).toHaveBeenCalledOnce();
});

test('the stage follows a changed screen also when its window is lost meanwhile, and a lost screen not', async () => {
  await choose(1);
  screens.set(1, screen(1, 1920, 3840));
  changeScreens();
  await settled();
  const { isCurrent } = onGeometryChanged.mock.lastCall![0];
  opened.at(-1)!.emit('closed');
  expect([opened.length, isCurrent()]).toEqual([3, true]);
  screens.delete(1);
  changeScreens();
  expect(isCurrent()).toBe(false);
});

/** Time passes, in which the program has ever new pictures. */
async function play(seconds: number, isShown = true) {
  for (let moment = 0; moment < seconds * 2; moment++) {
    display.noteProgramCompleted({ width: 1920, height: 1080 } as never, null);
    if (isShown) say('presented', { program: {} });
    await vi.advanceTimersByTimeAsync(500);
  }
}
const elsewhere = { ...screen(1).windowBounds, x: 1280 };

test.each<[string, () => void]>([
  ['whose screen has moved', () => screens.set(1, { ...screen(1), windowBounds: elsewhere })],
  ['that was moved to another screen', () => (opened[0]!.place = elsewhere)],
  ['that was minimised', () => (opened[0]!.place = null)],
])('a window %s comes back onto it, or is replaced where the system refuses', async (_, disturb) => {
  await choose(1);
  opened[0]!.load();
  await play(1);
  disturb();
  changeScreens();
  await play(2);
  expect(opened[0]!.place).toEqual(screens.get(1)!.windowBounds);
  expect([opened.length, display.getOutputGeneration()]).toEqual([1, 1]);

  opened[0]!.isStuck = true;
  opened[0]!.place = null;
  await play(2);
  expect([opened.length, opened[0]!.close.mock.calls.length]).toEqual([2, 1]);
});

test('a window that comes up on another screen is brought to its own', async () => {
  await choose(1);
  opened[0]!.place = { ...elsewhere, x: 1920 };
  opened[0]!.load();
  await play(3);
  expect([opened.length, opened[0]!.place]).toEqual([1, screen(1).windowBounds]);
});

test('a window that can not know where it is stays as it is', async () => {
  await choose(1);
  Object.assign(opened[0]!, { place: null, isStuck: true }).load();
  await play(60);
  expect([opened.length, display.getStatus().error]).toEqual([1, null]);
});

test.each<[string, string, (window: Opened) => void]>([
  ['closed by somebody', 'Display window closed.', (window) => window.emit('closed')],
  ['whose page has crashed', 'Display renderer disconnected.', (window) => window.emit('process-gone')],
  ['whose page does not load', 'no page', (window) => window.load(new Error('no page'))],
])('a window %s is replaced, until three in a row have shown nothing', async (_, message, spoil) => {
  await choose(1);
  spoil(opened[0]!);
  await settled();
  expect([opened.length, display.getStatus().error]).toEqual([2, null]);
  say('presented', { program: {} });
  await settled();
  spoil(opened[1]!);
  await settled();
  expect([opened.length, display.getStatus().error]).toEqual([3, null]);

  for (const window of [2, 3, 4]) {
    expect(display.getStatus().error).toBeNull();
    spoil(opened[window]!);
    await settled();
  }
  expect(display.getStatus()).toMatchObject({ phase: 'unavailable', error: { message }, failureCount: 1 });
  expect(await choose(1)).toMatchObject({ error: null, outputGeneration: 6 });
  expect(opened).toHaveLength(6);
});

test('a window that shows none of the pictures is replaced, too, and says why in the end', async () => {
  await choose(1);
  for (const window of [0, 1]) {
    opened[window]!.load();
    await settled();
    await play(20);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(opened).toHaveLength(window + 1);
    await play(20, false);
    expect([opened.length, opened[window]!.close.mock.calls.length]).toEqual([window + 2, 1]);
  }
  for (const window of [2, 3, 4]) {
    expect(display.getStatus().error).toBeNull();
    hostOptions.onState({ error: 'no room for pictures' } as MonitorState);
    opened[window]!.load();
    await play(31, false);
  }
  expect(display.getStatus()).toMatchObject({
    phase: 'unavailable',
    error: { message: 'no room for pictures' },
  });
});

test('a screen on which no window can be opened says so', async () => {
  openWindow = () => {
    throw new Error('no window');
  };
  expect(await choose(1)).toMatchObject({ phase: 'unavailable', error: { message: 'no window' } });
});

test('a show is live when its first frame, or a later one, is on the screen', async () => {
  await choose(1);
  const token = { authoritativeSessionId: 'a', deliveryGeneration: 1, requestId: 1, outputGeneration: 1 };
  const program = (frameSequence: string, resourceEpoch = '1') =>
    ({ sessionId: 's', producerEpoch: '1', resourceEpoch, frameSequence }) as never;
  const present = async (shown: never, from?: Opened) => {
    say('presented', { program: shown }, from);
    await settled();
    return onPresented.mock.calls.length;
  };
  display.noteProgramCompleted(program('10'), token);
  display.noteProgramCompleted(program('12'), { ...token });
  expect(await present(program('9'))).toBe(0);
  expect(await present(program('11', '2'))).toBe(0);
  expect(await present(program('11'))).toBe(1);
  expect(await present(program('12'))).toBe(1);
  expect(onPresented).toHaveBeenCalledWith(token);
});

test('only the page on the screen is heard', async () => {
  await choose(1);
  expect(await say('register', { protocolVersion: 2 })).toEqual({ consumerEpoch: '1', protocolVersion: 2 });
  expect(await say('register', { protocolVersion: '2' })).toBeNull();
  await choose(2);
  expect(await say('register', { protocolVersion: 2 }, opened[0])).toBeNull();
  expect(await say('demand', {}, opened[0])).toBe(false);
});
