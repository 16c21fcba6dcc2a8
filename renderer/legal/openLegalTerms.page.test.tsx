/*
 * Mounts the dialog with a fake desktop API and presses its buttons while an acceptance hangs, to
 * show that a second press neither accepts again nor declines.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { LegalOperations } from '#shared';
import { mount } from '../mount.fixture';
import { OpenLegalTerms } from './OpenLegalTerms';
import '../theme/theme.css';

afterEach(() => {
  globalThis.desktopApi = undefined;
});

test('a second press on "Accept & Continue" can’t decline', async () => {
  const decline = vi.fn();
  // Never settles, which holds the dialog in its accepting state for the rest of the test.
  const acceptTerms = vi.fn(() => new Promise<never>(() => {}));
  const legal: Partial<LegalOperations> = {
    getDocument: async () => ({ text: 'Terms', termsVersion: '1' }) as never,
    getAcceptanceStatus: async () => ({ accepted: false }) as never,
    acceptTerms,
    decline,
  };
  globalThis.desktopApi = { legal } as unknown as typeof desktopApi;
  // Not dismissible, so the second button reads "Decline & Quit" and would call decline.
  const acceptance = { description: '', isDismissible: false };
  await mount(<OpenLegalTerms acceptance={acceptance} onAccepted={() => {}} onClose={() => {}} />);
  const accept = page.getByRole('button', { name: 'Accept & Continue' });
  const before = accept.element().getBoundingClientRect();
  await accept.click();
  const accepting = page.getByRole('button', { name: 'Accepting…' });
  // The label changes but the box must not, or a second press at the same spot could land on the
  // neighboring button.
  expect(accepting.element().getBoundingClientRect()).toEqual(before);
  // Clicks through the DOM, straight on the elements, though both are marked aria-disabled.
  (accepting.element() as HTMLElement).click();
  (page.getByRole('button', { name: 'Decline & Quit' }).element() as HTMLElement).click();
  expect([acceptTerms.mock.calls.length, decline.mock.calls.length]).toEqual([1, 0]);
});
