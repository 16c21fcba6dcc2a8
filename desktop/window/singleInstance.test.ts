import { EventEmitter } from 'node:events';
import { describe, expect, test, vi } from 'vitest';
import type { Application } from '#shell';
import { createSingleInstanceRuntime } from './singleInstance';

/** An application that may or may not be the first one. */
function fakeApp(lockGranted: boolean) {
  const app = Object.assign(new EventEmitter(), {
    quit: vi.fn(),
    requestSingleInstanceLock: vi.fn(() => lockGranted),
  });
  return { app, asApplication: app as unknown as Application };
}

function fakeWindow({ destroyed = false, minimized = false, visible = true } = {}) {
  const calls: string[] = [];
  return {
    calls,
    isDestroyed: () => destroyed,
    isMinimized: () => minimized,
    isVisible: () => visible,
    restore: () => calls.push('restore'),
    show: () => calls.push('show'),
    focus: () => calls.push('focus'),
  };
}

describe('a single instance', () => {
  test('quits at once when another one runs', () => {
    const { app, asApplication } = fakeApp(false);
    const runtime = createSingleInstanceRuntime({ app: asApplication, getMainWindow: () => null });
    expect(runtime.primary).toBe(false);
    expect(app.quit).toHaveBeenCalledOnce();
    expect(app.listenerCount('second-instance')).toBe(0);
  });

  test.each([
    [{}, ['focus']],
    [{ minimized: true }, ['restore', 'focus']],
    [{ visible: false }, ['show', 'focus']],
    [{ destroyed: true }, []],
  ])('brings its window (%j) to the front when the application is started again', (state, expected) => {
    const { app, asApplication } = fakeApp(true);
    const window = fakeWindow(state);
    const onSecondInstance = vi.fn();
    const runtime = createSingleInstanceRuntime({
      app: asApplication,
      getMainWindow: () => window,
      onSecondInstance,
    });
    app.emit('second-instance', ['tessel', 'song.mp3']);
    expect(window.calls).toEqual(expected);
    expect(onSecondInstance).toHaveBeenCalledWith(['tessel', 'song.mp3']);
    runtime.dispose();
    app.emit('second-instance', []);
    expect(onSecondInstance).toHaveBeenCalledOnce();
  });

  test('asks for no lock where several may run', () => {
    const { app, asApplication } = fakeApp(false);
    const runtime = createSingleInstanceRuntime({
      app: asApplication,
      enabled: false,
      getMainWindow: () => null,
    });
    expect(runtime.primary).toBe(true);
    expect(app.requestSingleInstanceLock).not.toHaveBeenCalled();
  });
});
