import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { CategoryStrip } from './CategoryStrip';

test('the categories can go at any moment, as when a bug report turns into feedback', {
  repeats: 4,
}, async () => {
  const errors: string[] = [];
  const note = (event: ErrorEvent) => {
    event.preventDefault();
    errors.push(event.message);
  };
  window.addEventListener('error', note);
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  root.render(<CategoryStrip onChange={() => {}} selected="rendering" />);
  await vi.waitFor(() => expect(host.querySelector('fieldset')).toBeTruthy());
  await new Promise(requestAnimationFrame);

  // A busy page draws its next frame before anything else gets its turn.
  const gone = new Promise<void>((resolve) => {
    new MutationObserver(() => {
      for (const end = performance.now() + 200; performance.now() < end; );
      requestAnimationFrame(() => setTimeout(resolve));
    }).observe(host, { childList: true });
  });
  root.render(null);
  await gone;
  window.removeEventListener('error', note);
  root.unmount();
  host.remove();
  expect(errors).toEqual([]);
});
