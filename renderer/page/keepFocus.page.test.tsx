import { useEffect, useState } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { mount } from '../mount.fixture';
import { keepFocus } from './keepFocus';

keepFocus();

function Views() {
  const [views, setViews] = useState(['a', 'b', 'c']);
  const [isSaved, setSaved] = useState(false);
  const [isTyping, setTyping] = useState(false);
  return (
    <>
      <ul>
        {views.map((view) => (
          <li key={view}>
            <button type="button">{view}</button>
            <button onClick={() => setViews(views.filter((other) => other !== view))} type="button">
              {`Delete ${view}`}
            </button>
          </li>
        ))}
      </ul>
      <button disabled={isSaved} onClick={() => setSaved(true)} type="button">
        Save
      </button>
      <p>
        {isTyping ? (
          <input aria-label="Position" onKeyDown={({ key }) => key === 'Enter' && setTyping(false)} />
        ) : (
          <button onClick={() => setTyping(true)} type="button">
            Type
          </button>
        )}
      </p>
    </>
  );
}

const focused = () => document.activeElement?.textContent || document.activeElement?.ariaLabel;
const find = (name: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name)!;

test.each([
  ['Delete a', 'Delete b'],
  ['Delete c', 'Delete b'],
  ['Save', 'Type'],
  ['Type', 'Position'],
])('a key on "%s" takes it away, and the focus goes to "%s"', async (pressed, next) => {
  await mount(<Views />);
  find(pressed).focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe(next);
  if (next === 'Position') {
    await userEvent.keyboard('1{Enter}');
    await expect.poll(focused).toBe('Type');
  }
});

function Modes() {
  const [mode, setMode] = useState('Listen');
  useEffect(() => {
    if (mode !== '') return;
    const timer = setTimeout(() => setMode('Perform'), 300);
    return () => clearTimeout(timer);
  }, [mode]);
  return (
    mode && (
      <button key={mode} onClick={() => setMode('')} type="button">
        {mode}
      </button>
    )
  );
}

test('what comes in place of the whole view gets the focus as soon as it is there', async () => {
  await mount(<Modes />);
  find('Listen').focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Perform');
});

test('the keys after a click are meant for the window', async () => {
  await mount(<Views />);
  await userEvent.click(find('Delete b'));
  await expect.poll(() => document.querySelectorAll('li').length).toBe(2);
  expect(document.activeElement).toBe(document.body);
});
