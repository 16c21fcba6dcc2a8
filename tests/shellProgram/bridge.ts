import { page } from '#shell/page';

const kept = new Set<unknown>();
const greetings: unknown[] = [];
const listeners = new Set<() => void>();
page.subscribe('greeting', (greeting) => void greetings.push(greeting));

/** What the test's page may do. */
const testBridge = {
  values: page.values,
  arguments: page.arguments,
  invoke: page.invoke,
  /** Functions and their results cross both ways, in the same turn. */
  callBack: (listener: (value: unknown) => unknown, value: unknown) => listener(value),
  /** What the main process has said of itself. */
  greetings: () => greetings,
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
  tell: () => listeners.forEach((listener) => void listener()),
  wasSeenBefore: (listener: unknown) => kept.has(listener) || !kept.add(listener),
  giveWhatCanNotCross: async (): Promise<unknown> => Symbol('here only'),
  reject: () => Promise.reject(Object.assign(new Error('Refused.'), { code: 'refused' })),
};
export type TestBridge = typeof testBridge;
page.expose('testBridge', testBridge);
page.send('hello', page.values);
addEventListener('pagehide', () => page.send('leaving'));

addEventListener('message', ({ source, data, ports }) => {
  if (source === window && typeof data?.channel === 'string') page.sendWithPorts(data.channel, [], ports);
});
page.subscribe('port', (payload, [port]) =>
  window.postMessage({ arrived: payload }, location.origin, [port!]),
);
