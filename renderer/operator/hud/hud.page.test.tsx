/*
 * Checks both displays in a real browser page. The diagnostics are driven through two globals that
 * stand for the controls and the latest snapshot, and the performance display through its props.
 */
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { mount } from '../../mount.fixture';
import { DiagnosticsHud } from './DiagnosticsHud';
import { PerformanceHud } from './PerformanceHud';
import '../../theme/theme.css';

const globals = globalThis as unknown as Record<string, unknown>;
/**
 * React warns about state updates outside act while this flag is on. The diagnostics update by
 * themselves after mounting, so the test turns it off, and the clean-up turns it on again for the
 * next one.
 */
const actEnvironment = (isOn: boolean) => Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: isOn });
afterEach(() => {
  actEnvironment(true);
  delete globals.__tesselControls;
  delete globals.__tesselAuditSnapshot;
});

test('diagnostics appear with the first snapshot, explain themselves, and go with the audit', async () => {
  let auditEnabled = true;
  // The closure reads the variable at each call, so the assignment near the end of the test takes
  // effect without a new global.
  globals.__tesselControls = { getState: () => ({ auditEnabled }) };
  await mount(<DiagnosticsHud postProcessMetrics={{ visualizationMethod: 'raymarch', traaEnabled: true }} />);
  actEnvironment(false);
  const panel = page.getByRole('region', { name: 'Live diagnostics' });
  expect(panel.elements()).toEqual([]);

  globals.__tesselAuditSnapshot = {
    structureSignal: 1.4,
    analysisEngine: 'modal-excitation',
    raymarchDebug: { volumeVisible: true, radiationPotentialModeCapacity: 12 },
  };
  await expect.element(page.getByRole('group', { name: 'Slots: n/a / 12' })).toBeVisible();
  // The engine 'modal-excitation' yields no Path chip.
  await expect.element(panel).not.toHaveTextContent('Path');
  await expect.element(page.getByRole('group', { name: 'TRAA: on · blend —' })).toBeVisible();
  await page.getByRole('group', { name: 'Structure: 1.400' }).hover();
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('Overall structural confidence.');
  auditEnabled = false;
  await expect.poll(() => panel.elements()).toEqual([]);
});

test('the performance display lets every press through', async () => {
  await mount(<PerformanceHud metrics={{ fps: 60, qualityPreset: 'auto' }} />);
  const { left, top } = page.getByText('FPS: 60.0').element().getBoundingClientRect();
  // Hit testing skips elements that take no pointer events. A point outside the window would give
  // undefined and fail too.
  expect(document.elementFromPoint(left + 2, top + 2)?.closest('.performance-hud')).toBeNull();
});
