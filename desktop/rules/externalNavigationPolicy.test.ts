/*
 * Tests which addresses the navigation policy hands to the system's browser and how it steers a
 * page it is installed on. The fake page stores the handlers that the policy registers, so a test
 * can open a window or navigate and read the outcome from whether the event was prevented. A mock
 * opener records the addresses that were let out.
 */
import { describe, expect, test, vi } from 'vitest';
import type { Page } from '#shell';
import { createExternalNavigationPolicy } from './externalNavigationPolicy';

const SITE = 'https://maker.example';
const ENTRY = 'file:///app/renderer/index.html';

/** A page that tries to go places, and says which of them it was kept from. */
function fakePage() {
  // Null means that no handler is set, as before installation and after detaching.
  let windowOpenHandler: ((address: string) => void) | null = null;
  const listeners = new Set<(event: { preventDefault(): void }, address: string) => void>();
  const page = {
    setWindowOpenHandler: (handler: typeof windowOpenHandler) => (windowOpenHandler = handler),
    on: (_name: string, listener: never) => listeners.add(listener),
    off: (_name: string, listener: never) => listeners.delete(listener),
  } as unknown as Page;
  return {
    page,
    openWindow: (address: string) => windowOpenHandler?.(address),
    navigate(address: string) {
      const preventDefault = vi.fn();
      for (const listener of listeners) listener({ preventDefault }, address);
      // The policy vetoes a navigation by preventing its event; without that call the page goes
      // on.
      return preventDefault.mock.calls.length === 0 ? 'passed' : 'stopped';
    },
  };
}

function policyWithLog(openExternal = vi.fn(async () => {})) {
  // The path is cut from the first origin, and the plain HTTP and unreadable ones drop out of the
  // list. The custom entry drops out of the internal ones too, so a page can't move to it.
  const policy = createExternalNavigationPolicy({
    allowedExternalOrigins: [`${SITE}/any/path`, 'http://plain.example', 'nonsense'],
    allowedInternalUrls: [ENTRY, 'file:///app/renderer/output-stage.html', 'custom:entry'],
    openExternal,
  });
  return { policy, openExternal };
}

describe('addresses for the system’s browser', () => {
  test.each([
    [` ${SITE}/a b?c=d `, null, `${SITE}/a%20b?c=d`],
    ['', 'invalid-url', null],
    [42, 'invalid-url', null],
    ['maker.example', 'invalid-url', null],
    ['http://maker.example', 'unsupported-scheme', null],
    ['http://plain.example', 'unsupported-scheme', null],
    ['https://me@maker.example', 'embedded-credentials', null],
    ['https://:word@maker.example', 'embedded-credentials', null],
    ['https://maker.example:8443', 'untrusted-origin', null],
    ['https://plain.example', 'untrusted-origin', null],
  ])('%j is refused as %j', async (address, reason, url) => {
    const { policy, openExternal } = policyWithLog();
    expect(await policy.openAllowedExternalUrl(address)).toEqual({ ok: reason === null, reason, url });
    // The opener gets the normalised address, trimmed and with its space encoded, and isn't called
    // at all after a refusal.
    expect(openExternal.mock.calls).toEqual(url ? [[url]] : []);
  });

  test('can’t be opened where nothing opens them, which is told to the caller', async () => {
    const policy = createExternalNavigationPolicy({ allowedExternalOrigins: [SITE] });
    expect(await policy.openAllowedExternalUrl(SITE)).toEqual({
      ok: false,
      reason: 'open-external-unavailable',
      url: `${SITE}/`,
    });
    // A direct caller sees the opener's failure as a rejection, whereas openings started by a page
    // swallow it.
    const failing = policyWithLog(vi.fn(async () => Promise.reject(new Error('no browser')))).policy;
    await expect(failing.openAllowedExternalUrl(SITE)).rejects.toThrow('no browser');
  });
});

describe('a page under the policy', () => {
  test.each([
    [`${ENTRY}?again=1#part`, 'passed', []],
    ['file:///app/renderer/output-stage.html', 'passed', []],
    ['file://elsewhere/app/renderer/index.html', 'stopped', []],
    ['file:///etc/passwd', 'stopped', []],
    ['custom:entry', 'stopped', []],
    [`${SITE}/news`, 'stopped', [`${SITE}/news`]],
    ['https://foreign.example', 'stopped', []],
  ])('that wants to go to %s is %s', (address, outcome, opened) => {
    const { policy, openExternal } = policyWithLog();
    const { page, navigate } = fakePage();
    policy.installWebContents(page);
    expect(navigate(address)).toBe(outcome);
    // Read without waiting, since the policy calls the opener before its first pause. A foreign
    // address is stopped as well, though nothing opens.
    expect(openExternal.mock.calls.flat()).toEqual(opened);
  });

  test('opens no windows, and each allowed address once outside, until the rules are detached', () => {
    // The opener rejects here to show that a failure stays inside the policy when a page caused
    // the opening.
    const { policy, openExternal } = policyWithLog(
      vi.fn(async () => Promise.reject(new Error('no browser'))),
    );
    const { page, openWindow, navigate } = fakePage();
    const detach = policy.installWebContents(page);
    // A second installation returns the same detaching function and registers nothing more.
    expect(policy.installWebContents(page)).toBe(detach);
    openWindow(SITE);
    openWindow('https://foreign.example');
    navigate(SITE);
    // One call from the new window and one from the navigation; the foreign address adds none.
    expect(openExternal).toHaveBeenCalledTimes(2);
    detach();
    // Detaching again has no effect, because the page is no longer on record.
    detach();
    openWindow(SITE);
    // With the listener gone, nothing prevents the event, so even an external address passes.
    expect(navigate(SITE)).toBe('passed');
    expect(openExternal).toHaveBeenCalledTimes(2);
  });
});
