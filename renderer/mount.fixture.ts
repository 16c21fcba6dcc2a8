import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach } from 'vitest';
import { restrainDisabled } from './page/restrainDisabled';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// As in every page.
restrainDisabled();

const mounted = new Map<HTMLElement, Root>();

/** Shows components in the test's page until the test ends; gives the element that holds them. */
export async function mount(content: ReactNode): Promise<HTMLElement> {
  const element = document.body.appendChild(document.createElement('main'));
  const root = createRoot(element);
  mounted.set(element, root);
  await act(async () => root.render(content));
  return element;
}

/** Shows something else in the same place, as a changed parent would. */
export async function remount(element: HTMLElement, content: ReactNode): Promise<void> {
  await act(async () => mounted.get(element)?.render(content));
}

afterEach(async () => {
  for (const [element, root] of mounted) {
    await act(async () => root.unmount());
    element.remove();
  }
  mounted.clear();
});
