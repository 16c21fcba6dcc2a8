/*
 * Runs the performance item of the menu with a shell that can't show folders, and expects a saved
 * recording without any error. Time is simulated, while the diagnostics file is really written to
 * a temporary folder.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { createDesktopMenuActions, type DesktopMenuActionOptions } from './menuActions';

const folder = mkdtempSync(join(tmpdir(), 'tessel-menu-'));
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

test('a recording that was saved has not failed where no program can show its folder', async () => {
  // Only setTimeout is faked, because the ten seconds of recording wait on it.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const path = join(folder, 'slow.pftrace');
  const failures: unknown[] = [];
  const showItemInFolder = vi.fn(async () => Promise.reject(new Error('"xdg-open" is not installed')));
  const { onCapturePerformance } = createDesktopMenuActions({
    shell: {
      contentTracing: { start: async () => {}, stop: async () => {} },
      dialogs: {
        showSaveDialog: async () => path,
        showErrorBox: async (...box: string[]) => void failures.push(box),
      },
      showItemInFolder,
    },
    support: {
      getDiagnosticsSummary: async () => null,
      // Error boxes and recorded events land in the same list, so an empty list at the end rules
      // out both.
      recordEvent: (...event: unknown[]) => failures.push(event),
    },
    getMainWindow: () => null,
  } as unknown as DesktopMenuActionOptions);

  const recorded = onCapturePerformance?.();
  await vi.advanceTimersByTimeAsync(10_000);
  await recorded;
  expect(showItemInFolder).toHaveBeenCalledWith(path);
  expect(existsSync(`${path}.diagnostics.json`)).toBe(true);
  expect(failures).toEqual([]);
});
