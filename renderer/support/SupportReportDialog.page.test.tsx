import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { mount } from '../mount.fixture';
import { SupportReportDialog } from './SupportReportDialog';
import { SUPPORT_OPEN_EVENT } from './supportOpenEvent';

afterEach(() => {
  delete globalThis.desktopApi;
});

test('who can send no report hears so before writing one', async () => {
  const summary = { support: { reportingConfigured: false } };
  const support = { getDiagnosticsSummary: async () => summary, subscribeOpenReport: () => () => {} };
  Object.assign(globalThis, { desktopApi: { support } });
  await mount(<SupportReportDialog activeMode="listener" />);
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: false });
  window.dispatchEvent(new CustomEvent(SUPPORT_OPEN_EVENT));
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Bug reporting is not configured for this build.');
});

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
