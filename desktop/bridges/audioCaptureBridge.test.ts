import { expect, onTestFinished, test, vi } from 'vitest';
import { createAudioCapturePageBridge } from './audioCaptureBridge';

test('two who listen by the same function are each told until their own end', () => {
  vi.stubGlobal('window', { addEventListener() {} });
  onTestFinished(() => void vi.unstubAllGlobals());
  const pushes = new Map<string, (payload: unknown) => void>();
  const bridge = createAudioCapturePageBridge({
    invoke: async () => null,
    send() {},
    sendWithPorts() {},
    onReconnect: () => () => {},
    subscribe(channel, listener) {
      pushes.set(channel, (payload) => listener(payload, []));
      return () => {};
    },
  });
  const push = () => pushes.get('native-audio:state')!({ phase: 'idle' });
  const listener = vi.fn();
  const stop = bridge.subscribe(listener);
  bridge.subscribe(listener);
  push();
  expect(listener).toHaveBeenCalledTimes(2);
  stop();
  stop();
  push();
  expect(listener).toHaveBeenCalledTimes(3);
});
