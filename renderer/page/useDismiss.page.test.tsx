/*
 * Opens and closes small sheets with real keys and clicks, to check which one useDismiss closes
 * and where the focus goes afterwards. The sheets share the hook's module-wide stack of what is
 * open, so their order of opening decides what Escape closes. Changes are polled for, because
 * React draws them after the key or click.
 */
import { useEffect, useRef, useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { mount } from '../mount.fixture';
import { useDismiss } from './useDismiss';

/**
 * Takes the focus in an effect, which runs after the layout effect where useDismiss notes the
 * opener. Noted any later, the opener would be this input.
 */
function Eager() {
  const ref = useRef<HTMLInputElement>(null);
  useEffect(() => ref.current?.focus(), []);
  return <input ref={ref} />;
}

function Sheet({
  name,
  isModal = false,
  isEager = false,
}: {
  name: string;
  isModal?: boolean;
  isEager?: boolean;
}) {
  const rootRef = useRef<HTMLDivElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  useDismiss(rootRef, { isOpen, isModal, onDismiss: () => setIsOpen(false) });
  return (
    <>
      <button onClick={() => setIsOpen(true)} type="button">{`Open ${name}`}</button>
      {isOpen && (
        <div aria-label={name} ref={rootRef} role="dialog" tabIndex={-1}>
          {isEager && <Eager />}
          <button type="button">{`First of ${name}`}</button>
          <button type="button">{`Last of ${name}`}</button>
        </div>
      )}
    </>
  );
}

const focused = () => document.activeElement?.textContent;
const dialogs = () => document.querySelectorAll('[role=dialog]').length;

test('what opened last closes first, and each gives the focus back', async () => {
  mount(
    <>
      <Sheet name="news" />
      <Sheet isModal name="terms" />
    </>,
  );
  await userEvent.tab();
  await userEvent.keyboard('{Enter}');
  // The news sheet isn't modal and leaves the focus on its opener, so three Tabs pass its two
  // buttons and reach "Open terms".
  await userEvent.tab();
  await userEvent.tab();
  await userEvent.tab();
  expect(focused()).toBe('Open terms');
  await userEvent.keyboard('{Enter}');
  await expect.poll(dialogs).toBe(2);

  // The modal sheet's root has the focus at first, so Tab goes to the first button, then on to the
  // last, and from there wraps around.
  for (const next of ['First of terms', 'Last of terms', 'First of terms']) {
    await userEvent.tab();
    expect(focused()).toBe(next);
  }
  // Both are open, and only the newest closes; the second Escape then reaches the news sheet.
  await userEvent.keyboard('{Escape}');
  await expect.poll(focused).toBe('Open terms');
  expect(dialogs()).toBe(1);
  await userEvent.keyboard('{Escape}');
  await expect.poll(dialogs).toBe(0);
});

test('a sheet that takes the focus by itself gives it back, too', async () => {
  mount(<Sheet isEager name="search" />);
  await userEvent.tab();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.tagName).toBe('INPUT');
  await userEvent.keyboard('{Escape}');
  await expect.poll(focused).toBe('Open search');
});

/**
 * The root holds the buttons as well, so a press on the other one is no click outside. `isOpen`
 * stays true through the change, and only `subject` makes the hook note the new opener.
 */
function Bar() {
  const rootRef = useRef<HTMLDivElement>(null);
  const [sheet, setSheet] = useState<string | null>(null);
  useDismiss(rootRef, { isOpen: sheet !== null, subject: sheet, onDismiss: () => setSheet(null) });
  return (
    <div ref={rootRef}>
      {sheet && <Eager key={sheet} />}
      {['input', 'output'].map((name) => (
        <button key={name} onClick={() => setSheet(name)} type="button">{`Open ${name}`}</button>
      ))}
    </div>
  );
}

test('where one sheet takes the place of another, the focus returns to the button of the last', async () => {
  mount(<Bar />);
  for (const name of ['Open input', 'Open output']) {
    await page.getByText(name).click();
    await expect.poll(() => document.activeElement?.tagName).toBe('INPUT');
  }
  await userEvent.keyboard('{Escape}');
  await expect.poll(focused).toBe('Open output');
});

test('a click outside closes a sheet, and a click inside does not', async () => {
  mount(<Sheet name="news" />);
  await page.getByText('Open news').click();
  await page.getByText('First of news').click();
  // The pointerdown came from within the root, so the sheet stays; the next one has the body as
  // its target and closes it.
  expect(dialogs()).toBe(1);
  await userEvent.click(document.body, { position: { x: 300, y: 300 } });
  await expect.poll(dialogs).toBe(0);
});
