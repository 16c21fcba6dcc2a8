/*
 * Mounts small React views in a real browser and checks where the focus goes when a press may take
 * the focused button away. The tests press a key or click, then poll, since React draws later and
 * keepFocus waits for the key to be up and may look again for a while. The listeners are shared by
 * the tests; the views differ in what stays, what goes and what comes back late.
 */
import { useEffect, useState } from 'react';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { mount } from '../mount.fixture';
import { keepFocus } from './keepFocus';

// Called once for the module: its listeners on window and document are not removed, so a second
// call would handle each loss twice.
keepFocus();

function Views() {
  const [views, setViews] = useState(['a', 'b', 'c']);
  const [isSaved, setSaved] = useState(false);
  const [isTyping, setTyping] = useState(false);
  return (
    <section aria-label="Views">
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
      <button aria-disabled={isSaved} onClick={() => setSaved(true)} type="button">
        Save
      </button>
      {!isSaved && (
        <button onClick={() => setSaved(true)} type="button">
          Undo
        </button>
      )}
      <p>
        {isTyping ? (
          <input
            aria-label="Position"
            data-place="position"
            onKeyDown={({ key }) => key === 'Enter' && setTyping(false)}
          />
        ) : (
          <button data-place="position" onClick={() => setTyping(true)} type="button">
            Type
          </button>
        )}
      </p>
    </section>
  );
}

/**
 * The label goes first, so a focused group is told by its name and not by the text of all its
 * buttons.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;
const find = (name: string) =>
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name)!;

// One stop stands before "Delete a" in the list, so of the four that remain index 1 is taken,
// "Delete b". Five stand before "Delete c", which is capped to the last index, 3: "Delete b"
// again. "Undo" has neither a namesake nor a list around it, so the section gets the focus.
test.each([
  ['Delete a', 'Delete b'],
  ['Delete c', 'Delete b'],
  ['Save', 'Save'],
  ['Undo', 'Views'],
  ['Type', 'Position'],
])('after a key on "%s", which may take it away, the focus is on "%s"', async (pressed, next) => {
  await mount(<Views />);
  find(pressed).focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe(next);
  // Button and field share one `data-place`, which counts before label and text, so the way back
  // works like the way there.
  if (next === 'Position') {
    await userEvent.keyboard('1{Enter}');
    await expect.poll(focused).toBe('Type');
  }
});

/** A view that goes for a while, and comes back piece by piece. */
function Modes() {
  const [mode, setMode] = useState('Listen');
  const [pieces, setPieces] = useState(3);
  useEffect(() => {
    if (pieces === 3) return;
    const timer = setTimeout(() => setPieces(pieces + 1), 150);
    return () => clearTimeout(timer);
  }, [pieces]);
  // Both states change in one render, so the new view starts empty. Its buttons follow after about
  // 150, 300 and 450 ms, well within 30 retries of 100 ms.
  const switchTo = (next: string) => () => {
    setMode(next);
    setPieces(0);
  };
  return (
    <div key={mode}>
      {pieces > 0 && <button type="button">Settings</button>}
      {pieces > 1 && <button type="button">Mute</button>}
      {pieces > 2 &&
        ['Listen', 'Perform'].map((name) => (
          <button key={name} onClick={switchTo(name)} type="button">
            {name}
          </button>
        ))}
    </div>
  );
}

test('the focus waits for the same button of another view, whatever appears before it', async () => {
  await mount(<Modes />);
  find('Perform').focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Perform');
});

/** Its song comes in pieces, too, in place of the button that asked for it. */
function Dock() {
  const [pieces, setPieces] = useState(0);
  useEffect(() => {
    if (pieces === 0 || pieces === 3) return;
    const timer = setTimeout(() => setPieces(pieces + 1), 30);
    return () => clearTimeout(timer);
  }, [pieces]);
  return (
    <fieldset aria-label="Sound">
      {pieces === 0 && (
        <button onClick={() => setPieces(1)} type="button">
          Play a song
        </button>
      )}
      {['Back', 'Stop', 'Mute'].slice(0, pieces).map((name) => (
        <button key={name} type="button">
          {name}
        </button>
      ))}
    </fieldset>
  );
}

test('where everything is new, no button gets the focus by chance', async () => {
  await mount(<Dock />);
  find('Play a song').focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Sound');
  await expect.poll(() => find('Mute')).toBeTruthy();
  // Not polled: all three buttons have come by now, and none may have drawn the focus out of the
  // group.
  expect(focused()).toBe('Sound');
  await userEvent.tab();
  expect(focused()).toBe('Back');
});

test('the keys after a click are meant for the window', async () => {
  await mount(<Views />);
  await userEvent.click(find('Delete b'));
  // The pointerdown has marked the loss as wanted, so no heir is sought once the entry is gone.
  await expect.poll(() => document.querySelectorAll('li').length).toBe(2);
  expect(document.activeElement).toBe(document.body);
});
