import { expect, test, vi } from 'vitest';
import { createOutputBridge } from './outputBridge';
import { createStagePageBridge } from './stagePageBridge';

/** The shell's half of a page, played by the test. */
function fakePage(startArguments: readonly string[] = []) {
  const listeners = new Map<string, (payload: unknown, ports: readonly MessagePort[]) => void>();
  return {
    platform: 'darwin',
    arguments: startArguments,
    invoke: vi.fn(async () => null),
    send: vi.fn(),
    takeFrame: vi.fn(),
    subscribe(channel: string, listener: (payload: unknown, ports: readonly MessagePort[]) => void) {
      listeners.set(channel, listener);
      return () => {
        listeners.delete(channel);
      };
    },
    push: (channel: string, payload: unknown) => listeners.get(channel)?.(payload, []),
  };
}

test('a stage presents its frames until nobody is shown them', () => {
  const page = fakePage();
  const { output } = createStagePageBridge(page);
  const heard: boolean[] = [];
  output.subscribePresentationDemand('nobody' as never)();
  const stop = output.subscribePresentationDemand((isDemanded) => heard.push(isDemanded));
  for (const payload of [true, false, false, 'true', null])
    page.push('output-stage-presentation-demand', payload);
  stop();
  page.push('output-stage-presentation-demand', true);
  expect(heard).toEqual([true, false]);
  expect(Object.keys(output).sort()).toEqual([
    'createSinkTransport',
    'subscribePresentationDemand',
    'subscribeStatus',
    'takeFrame',
  ]);
});

const ratio = '--tessel-output-framebuffer-pixel-ratio=';
test.each([
  [[`${ratio}1.5`], 1.5],
  [['--other=3', `${ratio}2`, `${ratio}3`], 2],
  [[`${ratio}0`], 1],
  [[`${ratio}-2`], 1],
  [[ratio], 1],
  [[`${ratio}two`], 1],
  [[], 1],
])('a stage started with %j has a pixel ratio of %f', (startArguments, expected) => {
  expect(createStagePageBridge(fakePage(startArguments)).outputFramebufferPixelRatio).toBe(expected);
});

test('the main window asks by the channels that outputs answer', async () => {
  const page = fakePage();
  const output = createOutputBridge(page);
  await output.debugCommand('get-status');
  expect(page.invoke).toHaveBeenLastCalledWith('output-debug', { command: 'get-status', payload: null });
  const listener = vi.fn();
  output.subscribeStatus(listener);
  page.push('output-status', { supported: true });
  expect(listener.mock.calls).toEqual([[{ supported: true }]]);
  output.createSourceTransport().close();
  expect(page.send.mock.calls).toEqual([
    ['output-port-open', { role: 'source', sink: null }],
    ['output-port-close', { role: 'source', sink: null }],
  ]);
});
