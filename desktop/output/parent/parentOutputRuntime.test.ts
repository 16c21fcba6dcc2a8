import { EventEmitter } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { OutputStatus } from '#shared';
import type { Displays, Rectangle } from '#shell';
import { createPortPair } from '../../../shell/chromium/ports/port';
import type { OperatorWindow } from './displayTopology';
import { createParentOutputRuntime, type ParentOutputRuntimeOptions } from './parentOutputRuntime';

/**
 * Asks for a show without naming a destination. That alone makes the stage the owner of audio
 * capture.
 */
const SHOW = { authorityMode: 'output-stage-authoritative' };
const at = (x: number): Rectangle => ({ x, y: 0, width: 1000, height: 800 });

/** A desk with three displays, each 1000 pixels wide, and the operator's window on the first. */
function start(options: Partial<ParentOutputRuntimeOptions> = {}) {
  // Display 1 spans x from 1000 to 2000, display 2 from 2000 to 3000, and display 3 from 3000 to
  // 4000.
  const all = [1, 2, 3].map((id) => ({ id, label: `Display ${id}`, bounds: at(id * 1000) }));
  let displays = all;
  let bounds = at(1000);
  // Both emitters read the variables through closures, so a helper below must change the value
  // before it emits the event.
  const screen = Object.assign(new EventEmitter(), { getDisplays: () => displays });
  const window = Object.assign(new EventEmitter(), { getBounds: () => bounds });
  const statuses: (OutputStatus | null)[] = [];
  const offered: number[][] = [];
  const output = createParentOutputRuntime({
    createPortPair,
    platform: 'darwin',
    isPackaged: false,
    appEntryPath: fileURLToPath(new URL('./testing/standInHelper.mjs', import.meta.url)),
    executablePath: process.execPath,
    env: process.env,
    performUnavailableReason: null,
    displays: screen as unknown as Displays,
    onStatusChange: (status) => statuses.push(status),
    onDisplaysChange: (records) => offered.push(records.map(({ id }) => id)),
    ...options,
  });
  // Runs after a failed test as well, so no helper process is left behind.
  onTestFinished(() => output.dispose());
  return {
    output,
    statuses,
    offered,
    open: () => output.setOperatorWindow(window as unknown as OperatorWindow),
    moveWindow(x: number) {
      bounds = at(x);
      window.emit('bounds-changed');
    },
    unplug(id: number) {
      displays = displays.filter((display) => display.id !== id);
      screen.emit('displays-changed');
    },
    plugIn() {
      displays = all;
      screen.emit('displays-changed');
    },
    // Polls for up to 30 seconds, since changes arrive from timers and another process. Only the
    // fields that are named are compared.
    becomes: (expected: object) =>
      vi.waitFor(() => expect(output.getOutputStatus()).toMatchObject(expected), 30_000),
  };
}
/**
 * A `displayId` left out isn't compared or changed, whereas null is a value of its own:
 * `goTo('off', null)` demands that no display is remembered.
 */
const goTo = (destination: string, displayId?: number | null) => ({
  programOutput: { destination, ...(displayId !== undefined && { displayId }) },
});
const revoked = (displayId: number, wasEnabled: boolean, reason: string) => ({
  diagnostics: { operatorTopology: { lastRevokedDirectDisplay: { displayId, wasEnabled, reason } } },
});

test('the program never goes where the operator works, nor to a display that is gone', async () => {
  const { output, offered, open, moveWindow, unplug, becomes } = start();
  const covered = 'Display output cannot target a display containing the Tessel operator window.';
  // No operator window has been set yet, and until one is, even a display that would be free is
  // refused.
  await expect(output.configureOutput(goTo('display', 2))).rejects.toThrow(covered);
  expect(open().map(({ id }) => id)).toEqual([2, 3]);
  await expect(output.configureOutput(goTo('display', 1))).rejects.toThrow(covered);
  await expect(output.configureOutput(goTo('display', 9))).rejects.toThrow(
    'Parent output runtime configure failed: Display output target is not connected.',
  );

  const display = (id: number, phase: string) => ({ directDisplay: { config: { displayId: id }, phase } });
  expect(await output.configureOutput(goTo('display', 3))).toMatchObject(display(3, 'awaiting-bootstrap'));
  unplug(3);
  // A display that was removed stays remembered: the destination becomes `off`, but the id is
  // still 3.
  await becomes({ ...goTo('off', 3), ...display(3, 'disabled'), ...revoked(3, true, 'display-removed') });

  await output.configureOutput(goTo('display', 2));
  // The window now spans 1500 to 2500 and so touches displays 1 and 2. Display 3 is unplugged,
  // which leaves nothing to offer: hence the empty list at the end.
  moveWindow(1500);
  await becomes({ ...goTo('off', null), ...revoked(2, true, 'operator-window') });
  expect(offered).toEqual([[2, 3], [2], []]);
});

test('a show still misses its display when that comes back beneath the operator', async () => {
  const { output, open, moveWindow, unplug, plugIn, becomes } = start();
  open();
  await output.configureOutput(goTo('display', 3));
  unplug(3);
  await becomes(goTo('off', 3));
  // Display 3 comes back beneath the window, so its id is forgotten. The record of the loss stays
  // as it was, because the display wasn't in use any more and the earlier entry tells of one that
  // was.
  moveWindow(3000);
  plugIn();
  await becomes({ ...goTo('off', null), ...revoked(3, true, 'display-removed') });
});

test('a display that the operator seems to cover for a moment, while displays are rearranged, is kept', async () => {
  const [passing, staying] = [start(), start()];
  for (const { output, open, moveWindow } of [passing, staying]) {
    open();
    await output.configureOutput(goTo('display', 2));
    moveWindow(2000);
    await nextTurn();
  }
  // The display is covered at this moment, yet the change is accepted: the target is checked only
  // when the program output itself changes.
  expect(await passing.output.configureOutput({ resolutionPreset: '720p' })).toMatchObject(
    goTo('display', 2),
  );
  passing.moveWindow(1000);
  // The desk that stays covered was moved last. Once it has lost its display, the time allowed has
  // run out for the other one too, so a display kept there was kept for good.
  await staying.becomes(goTo('off', null));
  expect(passing.output.getOutputStatus()).toMatchObject(goTo('display', 2));
});

test('a display that is away for a moment is kept', async () => {
  const [blinking, leaving] = [start(), start()];
  for (const { output, open, unplug } of [blinking, leaving]) {
    open();
    await output.configureOutput(goTo('display', 2));
    unplug(2);
    await nextTurn();
  }
  // The same comparison for a removed display, which is given 3 seconds instead of 1.
  blinking.plugIn();
  await leaving.becomes(goTo('off', 2));
  expect(blinking.output.getOutputStatus()).toMatchObject(goTo('display', 2));
});

test('a display that is only remembered is forgotten when the operator covers it, and nothing else ends', async () => {
  const { output, open, moveWindow, becomes } = start();
  open();
  await output.configureOutput(goTo('display', 2));
  // No display is named, so id 2 remains in the selection although the program goes elsewhere.
  await output.configureOutput(goTo('syphon'));
  await becomes({ ...goTo('syphon', 2), enabledSinks: ['syphon'] });
  moveWindow(2000);
  await becomes({
    ...goTo('syphon', null),
    enabledSinks: ['syphon'],
    ...revoked(2, false, 'operator-window'),
  });
  // A covered display is an error only as the destination. Here it is merely remembered, so the id
  // is dropped and the rest is taken.
  expect(await output.configureOutput(goTo('spout', 2))).toMatchObject(goTo('spout', null));
});

test('every answer is the newest status, and nothing is told twice', async () => {
  const { output, open, statuses, becomes } = start();
  open();
  await output.configureOutput({ ...SHOW, somethingNew: true });
  await becomes({ runtimePhase: 'configured', helperRunning: true });
  const exported = await output.configureOutput({ structureExport: { enabled: true, targetPort: 9001 } });
  expect(exported).toMatchObject({
    runtimePhase: 'configured',
    structureExport: { config: { enabled: true, targetPort: 9001 } },
  });
  const told = statuses.length;
  // An empty change is still answered with the newest status, but listeners hear nothing.
  expect(await output.configureOutput({})).toMatchObject({ runtimePhase: 'configured' });
  // Repeats what the status says already, so the count must stay the same.
  await output.runDebugCommand('say', {
    type: 'output-helper:status',
    status: { runtimePhase: 'configured', error: null },
  });
  expect(statuses).toHaveLength(told);
});

test('what the window tells of its show is told on now and then, and outlasts the next word of the helper', async () => {
  const { output, statuses, becomes } = start();
  const runtime = { intentRevision: 2, bootstrapRevision: 99, lastBootstrapReplaySource: 'driver-reconnect' };
  const told = statuses.length;
  // All hundred changes come within one turn. The status has to end at the last revision, 99, with
  // fewer than ten tellings on the way.
  for (let bootstrapRevision = 0; bootstrapRevision < 100; bootstrapRevision++)
    output.updateRendererDiagnostics({ ...runtime, bootstrapRevision });
  await becomes({ diagnostics: { runtime } });
  expect(statuses.length - told).toBeLessThan(10);
  // The helper's own status knows nothing of these values, so they have to be merged into each
  // status anew.
  await output.configureOutput(SHOW);
  await becomes({ runtimePhase: 'configured', diagnostics: { runtime } });
});

test('whoever may capture sound is told first, and updates wait for all of it', async () => {
  const owners: string[] = [];
  const { output } = start({
    audioCapture: {
      attachHelper() {},
      handleHelperMessage() {},
      handleHelperRequest: async () => null,
      helperUnavailable() {},
      // Reads the owner while the runtime waits for this callback. The new configuration already
      // counts by then, though the helper hasn't been sent it.
      ownerChanged: async () => void owners.push(output.getAudioCaptureOwner()),
    },
  });
  const safe: boolean[] = [];
  output.subscribeUpdateWorkSafe((value) => safe.push(value));
  await output.configureOutput(SHOW);
  await vi.waitFor(() => expect(output.getUpdateWorkSafe()).toBe(true));
  // A recovery makes updates wait, but isn't a change of owner, so `owners` gets no entry for it.
  await output.recoverAfterSystemResume();
  await vi.waitFor(() => expect(output.getUpdateWorkSafe()).toBe(true));
  await output.configureOutput({ authorityMode: 'local-presented' });
  expect(owners).toEqual(['stage', 'local']);
  await output.dispose();
  // Only changes are told, so the initial true is missing. The pairs of false and true belong to
  // the show, the recovery and the return to local; the last false is the disposal.
  expect(safe).toEqual([false, true, false, true, false, true, false]);
  await expect(output.configureOutput({})).rejects.toThrow('Parent output runtime is disposing.');
});
