import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { mount } from '../mount.fixture';
import { SupportReportDialog } from './SupportReportDialog';
import { SUPPORT_OPEN_EVENT } from './supportOpenEvent';

test('the keyboard stays in a report, also before the kind that is chosen', async () => {
  await mount(
    <>
      <button type="button">Behind</button>
      <SupportReportDialog activeMode="listener" />
    </>,
  );
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  window.dispatchEvent(new CustomEvent(SUPPORT_OPEN_EVENT, { detail: { kind: 'feedback' } }));
  await expect.element(page.getByRole('textbox')).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(page.getByRole('radio', { name: 'Feedback' })).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(page.getByRole('button', { name: 'Submit' })).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('radio', { name: 'Feedback' })).toHaveFocus();
});
