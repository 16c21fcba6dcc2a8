import { describe, expect, test, vi } from 'vitest';
import { WINDOW } from '#shared';
import { connectContract } from './connectContract';
import { createDesktopWindowController } from './desktopWindowController';

/** A main process that the test plays itself: it answers requests and pushes states by hand. */
function fakeMainProcess() {
  const pushes: ((payload: unknown, ports: readonly MessagePort[]) => void)[] = [];
  const requests: { channel: string; reply(value: unknown): void; fail(error: Error): void }[] = [];
  const send = vi.fn();
  let reconnect = () => {};
  const controller = createDesktopWindowController(
    connectContract(
      {
        invoke: (channel) =>
          new Promise((reply, fail) => {
            requests.push({ channel, reply, fail });
          }),
        send,
        subscribe(channel, listener) {
          expect(channel).toBe('desktop-window-fullscreen-state');
          pushes.push(listener);
          return () => {};
        },
      },
      WINDOW,
    ),
    (listener) => {
      reconnect = listener;
    },
  );
  const push = (payload: unknown) => {
    for (const listener of pushes) listener(payload, []);
  };
  return { controller, requests, push, send, reconnect: () => reconnect() };
}
const settled = () => new Promise((resolve) => setTimeout(resolve));

describe('the full-screen state', () => {
  test('is told at once, then as the window really is, to everyone who listens', async () => {
    const { controller, requests, push } = fakeMainProcess();
    const [first, second] = [vi.fn(), vi.fn()];
    controller.subscribeFullscreenState(first);
    const unsubscribe = controller.subscribeFullscreenState(second);
    expect(first.mock.calls).toEqual([[{ fullscreen: false }]]);
    expect(requests.map(({ channel }) => channel)).toEqual(
      Array(2).fill('desktop-window-get-fullscreen-state'),
    );

    requests[0]?.reply({ fullscreen: true });
    await settled();
    expect(first).toHaveBeenLastCalledWith({ fullscreen: true });
    expect(second).toHaveBeenLastCalledWith({ fullscreen: true });
    expect(controller.getFullscreenState()).toEqual({ fullscreen: true });

    unsubscribe();
    requests[1]?.reply({ fullscreen: false });
    await settled();
    expect(controller.getFullscreenState()).toEqual({ fullscreen: true });

    push({ fullscreen: 'true' });
    expect(first).toHaveBeenLastCalledWith({ fullscreen: false });
    expect(second).toHaveBeenCalledTimes(2);
  });

  test('survives a failed request, a listener given twice and one that is none', async () => {
    const { controller, requests, push } = fakeMainProcess();
    const listener = vi.fn();
    const unsubscribe = controller.subscribeFullscreenState(listener);
    controller.subscribeFullscreenState(listener);
    expect(listener).toHaveBeenCalledTimes(2);
    for (const request of requests) request.fail(new Error('gone'));
    await settled();
    push({ fullscreen: true });
    expect(listener).toHaveBeenCalledTimes(3);
    unsubscribe();
    push({ fullscreen: false });
    expect(listener).toHaveBeenCalledTimes(3);

    requests.length = 0;
    controller.subscribeFullscreenState('listener' as never)();
    expect(requests).toEqual([]);
  });

  test('follows the answer to a toggle', async () => {
    const { controller, requests } = fakeMainProcess();
    const toggled = controller.toggleFullscreen();
    expect(requests[0]?.channel).toBe('desktop-window-toggle-fullscreen');
    requests[0]?.reply({ fullscreen: true });
    expect(await toggled).toEqual({ fullscreen: true });
    expect(controller.getFullscreenState()).toEqual({ fullscreen: true });
  });
});

test('only the value true puts a show on air, which is told again when the news may have been lost', () => {
  const { controller, send, reconnect } = fakeMainProcess();
  // The page in the place of a crashed one never says anything of the show, which goes on.
  reconnect();
  expect(send).not.toHaveBeenCalled();
  for (const value of [true, 'true', 1]) controller.setShowOnAir(value as boolean);
  controller.setShowOnAir(true);
  reconnect();
  expect(send.mock.calls).toEqual(
    [true, false, false, true, true].map((onAir) => ['desktop-window-show-on-air', onAir]),
  );
});
