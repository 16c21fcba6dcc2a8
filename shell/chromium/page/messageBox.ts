import type { MessageBoxOptions } from '../../contract/dialogs';
import { element, openOverlay } from './overlay';

/** Asks one question over the page, which hears the chosen button's index. Gives the operation that takes it away. */
export function showMessageBox(
  { type, message, detail = '', buttons, defaultId, cancelId }: MessageBoxOptions,
  answer: (button: number) => void,
): () => void {
  const finish = (button: number) => {
    close();
    answer(button);
  };
  const choices = buttons.map((label, index) => {
    const choice = element('button', { tabindex: '0', role: 'button' }, label);
    choice.addEventListener('click', () => finish(index));
    return choice;
  });

  const box = element(
    'div',
    {
      class: `box ${type}`,
      role: 'alertdialog',
      'aria-modal': 'true',
      'aria-label': message,
      'aria-describedby': 'detail',
    },
    element('h1', {}, message),
    element('p', { id: 'detail' }, detail),
    element('div', { class: 'buttons' }, ...choices),
  );
  const close = openOverlay({
    content: element('div', { class: 'veil' }, box),
    // A question isn't answered by a click beside it.
    dismiss() {},
    pressKey({ key, shiftKey }) {
      const held = choices.findIndex((choice) => choice.matches(':focus'));
      const move = (step: number) => choices[(held + step + choices.length) % choices.length]!.focus();
      if (key === 'Escape') finish(cancelId);
      else if (key === 'Enter' || key === ' ') finish(held < 0 ? defaultId : held);
      else if (key === 'Tab') move(shiftKey ? -1 : 1);
      else if (key === 'ArrowLeft' || key === 'ArrowUp') move(-1);
      else if (key === 'ArrowRight' || key === 'ArrowDown') move(1);
    },
  });
  choices[defaultId]?.focus();
  return close;
}
