/*
 * Tests that messages from pages reach a handler only when the authorising rule admits them, and
 * that the two sender checks look at the frame itself. A fake registry keeps the wrapped handlers
 * by channel, so each test can deliver an event by hand and watch what the wrapper returns, throws
 * or passes on. Events are plain objects with just the fields that the checks read.
 */
import { describe, expect, test, vi } from 'vitest';
import type { ChannelRegistry, PageMessageEvent } from '#shell';
import {
  createAuthorizedChannelHost,
  isIpcFromEntryMainFrame,
  isIpcFromWindowMainFrame,
} from './authorizedChannelHost';

function fakePage(url = 'file:///app/renderer/index.html') {
  return { mainFrame: { url } } as PageMessageEvent['sender'];
}
/**
 * By default the sending frame is the very object that the page calls its main frame, as the
 * checks compare identity. An explicit null stays null, because a default replaces only undefined.
 */
const fromPage = (
  sender: PageMessageEvent['sender'],
  senderFrame: { url: string } | null = sender.mainFrame,
) => ({ sender, senderFrame, ports: [] }) as PageMessageEvent;

/** Channels whose messages the test sends by hand. */
function fakeRegistry() {
  const handlers = new Map<string, (event: PageMessageEvent, ...args: never[]) => unknown>();
  const registry: ChannelRegistry = {
    handle: (channel, handler) => handlers.set(channel, handler),
    on: (channel, listener) => handlers.set(channel, listener),
  };
  // Hands back what the wrapped handler returns or throws, which is how the tests see a reply or a
  // refusal.
  const deliver = (channel: string, event: PageMessageEvent, ...args: unknown[]) =>
    handlers.get(channel)?.(event, ...(args as never[]));
  return { registry, deliver };
}

describe('an authorised channel host', () => {
  test.each([
    ['a truthy value', () => 1 as unknown as boolean],
    ['false', () => false],
    [
      'a failure',
      () => {
        // A rule that throws counts as a refusal; its own message must not reach the sender.
        throw new Error('no window');
      },
    ],
  ])('refuses a message when its rule answers with %s', (_, authorize) => {
    const { registry, deliver } = fakeRegistry();
    const host = createAuthorizedChannelHost({ registry, authorize });
    const handler = vi.fn();
    host.handle('ask', handler);
    host.on('tell', handler);
    // A request is refused with an error, as its sender waits for a reply. A one-way message is
    // dropped in silence.
    expect(() => deliver('ask', fromPage(fakePage()))).toThrow('Unauthorized IPC sender.');
    expect(() => deliver('tell', fromPage(fakePage()))).not.toThrow();
    expect(handler).not.toHaveBeenCalled();
  });

  test('hands an admitted message on as it came, and tells its rule what is asked', () => {
    const { registry, deliver } = fakeRegistry();
    const authorize = vi.fn(() => true);
    const host = createAuthorizedChannelHost({ registry, authorize });
    const event = fromPage(fakePage());
    const heard = vi.fn();
    host.handle('ask', (_event, ...args: unknown[]) => args.length);
    host.on('tell', heard);
    // The number of arguments must survive the wrapper: none gives 0, while an explicit undefined
    // gives 1.
    expect(deliver('ask', event)).toBe(0);
    expect(deliver('ask', event, undefined)).toBe(1);
    deliver('tell', event, { a: 1 });
    expect(heard).toHaveBeenCalledWith(event, { a: 1 });
    expect(authorize).toHaveBeenLastCalledWith(event, { channel: 'tell', args: [{ a: 1 }], kind: 'send' });
  });
});

test('only the top frame of the live window itself counts as the window', () => {
  const page = fakePage();
  const live = { page, isDestroyed: () => false };
  expect(isIpcFromWindowMainFrame(fromPage(page), live)).toBe(true);
  // A different frame object is refused even though its address is the same.
  expect(isIpcFromWindowMainFrame(fromPage(page, { url: page.mainFrame.url }), live)).toBe(false);
  expect(isIpcFromWindowMainFrame(fromPage(page, null), live)).toBe(false);
  // Another page with an equal address isn't the window's page either.
  expect(isIpcFromWindowMainFrame(fromPage(fakePage()), live)).toBe(false);
  expect(isIpcFromWindowMainFrame(fromPage(page), { page, isDestroyed: () => true })).toBe(false);
  expect(isIpcFromWindowMainFrame(fromPage(page), null)).toBe(false);
});

test.each([
  ['file:///app/renderer/output-stage.html', true],
  ['file:///app/renderer/output-stage.html?sink=1#top', true],
  ['file://elsewhere/app/renderer/output-stage.html', false],
  ['file:///app/renderer/index.html', false],
  ['https://app/renderer/output-stage.html', false],
  ['not an address', false],
])('a page at %s shows the output stage’s entry: %s', (address, expected) => {
  const entry = 'file:///app/renderer/output-stage.html';
  const page = fakePage(address);
  // Query and fragment are ignored, while host, path and scheme must match. Text that can't be
  // parsed gives false instead of an error.
  expect(isIpcFromEntryMainFrame(fromPage(page), entry)).toBe(expected);
  // The right address doesn't help a frame that isn't the page's main frame.
  expect(isIpcFromEntryMainFrame(fromPage(page, { url: address }), entry)).toBe(false);
  expect(isIpcFromEntryMainFrame(fromPage(page), null)).toBe(false);
});
