/*
 * Presses controls in a real browser to see that their keys choose nothing. One test has a form
 * whose list and button are `aria-disabled`, with a single spy for click, change and submit; the
 * other has a working list that `openWithKeys` guards.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { mount } from '../mount.fixture';
import { openWithKeys } from './openWithKeys';

test('what is busy keeps the focus and does nothing, whoever presses it', async () => {
  const act = vi.fn();
  const root = await mount(
    <form
      onSubmit={(event) => {
        // Should a submit get through, the page must not navigate away under the test.
        event.preventDefault();
        act('submit');
      }}
    >
      <input aria-label="Name" />
      <select aria-disabled onChange={act}>
        <option>720p</option>
        <option>1080p</option>
      </select>
      <button aria-disabled onClick={act} type="submit">
        <span>Save</span>
      </button>
    </form>,
  );
  // A hand doesn't wait until it may press.
  await userEvent.click(root.querySelector('span')!, { force: true });
  // Enter in the text field counts as well: the browser submits a form by clicking its submit
  // button, and that click has to be stopped too.
  for (const selector of ['button', 'select', 'input']) {
    root.querySelector<HTMLElement>(selector)!.focus();
    await userEvent.keyboard('{ArrowDown}1{Enter}');
    expect(document.activeElement).toBe(root.querySelector(selector));
  }
  expect(act).not.toHaveBeenCalled();
  // Tab is exempt from the restraint, or the keyboard would be stuck in the list.
  root.querySelector('select')!.focus();
  await userEvent.tab();
  expect(document.activeElement).toBe(root.querySelector('button'));
});

function Resolution() {
  const [value, setValue] = useState('720p');
  return (
    <select onChange={({ target }) => setValue(target.value)} onKeyDown={openWithKeys} value={value}>
      <option>720p</option>
      <option>1080p</option>
    </select>
  );
}

test('the keys of a list that acts at once open it, and choose nothing by themselves', async () => {
  // Replaced on the prototype, so that no real picker opens and takes the keys that follow.
  const opened = vi.spyOn(HTMLSelectElement.prototype, 'showPicker').mockImplementation(() => {});
  const list = (await mount(<Resolution />)).querySelector('select')!;
  list.focus();
  await userEvent.keyboard('{ArrowDown}{End}1');
  // ArrowDown and End each ask for the picker, which makes 2; the letter-like "1" is only
  // suppressed, so 720p stays.
  expect([list.value, opened.mock.calls.length]).toEqual(['720p', 2]);
  opened.mockRestore();
});
