import { beforeEach, expect, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { guardKeyboard } from './keyboard';

guardKeyboard({ menu: () => [], choose() {}, toggleMenuBar() {} });
/** What reaches the page, by the place of its key. */
const heard: KeyboardEvent[] = [];
window.addEventListener('keydown', (event) => heard.push(event));
beforeEach(() => {
  heard.length = 0;
  document.body.innerHTML = '<button>Stop</button><textarea></textarea><input><input type="range">';
});

test('the browser gets the keys that edit, and on a Mac those that hide windows, but none of its own', async () => {
  const press = (held: string, keys: string) => userEvent.keyboard(`{${held}>}${keys}{/${held}}`);
  await press('Control', 'chp');
  await press('Meta', 'hp');
  const letters = heard.filter(({ code }) => code.startsWith('Key'));
  expect(letters).toHaveLength(5);
  expect(letters.filter((event) => !event.defaultPrevented).map(({ code }) => code)).toEqual([
    'KeyC',
    'KeyH',
  ]);
});

test('a key that something lies on presses once, but writes and moves without end', async () => {
  const [button, text, line, slider] = [...document.body.children] as [
    HTMLButtonElement,
    HTMLTextAreaElement,
    ...HTMLInputElement[],
  ];
  let presses = 0;
  button.onclick = () => presses++;
  button.focus();
  await userEvent.keyboard('{Enter>3/}{Escape>3/}');
  expect([presses, heard.length]).toEqual([1, 2]);
  text.focus();
  await userEvent.keyboard('a{Enter>3/}');
  line!.focus();
  await userEvent.keyboard('{a>3/}{Enter>3/}');
  slider!.focus();
  await userEvent.keyboard('{ArrowRight>3/}');
  expect([text.value, line!.value, slider!.value]).toEqual(['a\n\n\n', 'aaa', '53']);
  expect(heard.filter(({ target, key }) => target === line && key === 'Enter')).toHaveLength(1);
});

test('a key that an input method takes never reaches the page', async () => {
  document.querySelector('textarea')!.focus();
  await cdp().send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  await userEvent.keyboard('{Escape}{Enter}');
  expect(heard).toEqual([]);
});
