/*
 * Checks the chain from a raw output status to the words and lamps in the show bar, along with the
 * rules of precedence for notices and output trouble. Small builders make partial statuses, which
 * casts let through, so a case names just the fields it is about. Most tests run pure functions;
 * the display loss test instead shares one reader across its calls, and their order is part of
 * what it checks.
 */
import { expect, test } from 'vitest';
import { type OutputDisplayRecord, PROGRAM_PICTURES_REFUSED, type ProgramOutputDestination } from '#shared';
import { createDisplayLossReader } from '../status/displayLoss';
import { findOutputTrouble } from './outputFault';
import {
  buildResolutionOptions,
  describeOutputRouting,
  describeOutputSlot,
  describeProgramSize,
  describeRestingOutput,
  describeRunningOutput,
  type OutputRoutingInput,
} from './outputRoutingModel';
import { resolveShowBarNotice } from './showBarNotice';

const SCREEN = { id: 4, label: 'Beamer' } as OutputDisplayRecord;
/**
 * Must contain 'Output helper exited', the phrase that the fault check looks for; otherwise the
 * case of the returning helper would end in 'fault'.
 */
const HELPER_DIED = 'Output helper exited unexpectedly (signal SIGKILL).';

/**
 * The defaults describe a healthy setup on which Syphon can be taken. The status is spread after
 * the two mode fields and the input after the rest, so a case can override either. Both modes are
 * needed for a dead helper to count as coming back.
 */
const route = (
  status: object,
  pending: ProgramOutputDestination | null = null,
  input: Partial<OutputRoutingInput> = {},
) =>
  describeOutputRouting(
    {
      outputStatus: {
        authorityMode: 'output-stage-authoritative',
        authoritativeSessionMode: 'external-helper',
        ...status,
      } as unknown as OutputRoutingInput['outputStatus'],
      outputBusy: false,
      rendererEligible: true,
      performSupported: true,
      nativeOutputDestination: 'syphon',
      availableDisplays: [SCREEN],
      isShowEnabled: true,
      ...input,
    },
    pending,
  );
const to = (destination: string, displayId: number | null = null) => ({
  programOutput: { destination, displayId },
});
const stage = (runtime: object) => ({ ...to('syphon'), diagnostics: { runtime } });

// The two stage rows are equally unhealthy and differ in their classification: 'first-publish'
// belongs to startup and gives 'fault', 'render-stall' comes later and gives 'stalled'.
test.each([
  ['no output', to('off'), 'off', 'No output', 'Preview only'],
  ['a program on its way', to('syphon'), 'pending', 'Syphon', 'Starting'],
  ['a running program', { ...to('syphon'), programOutputActive: true }, 'live', 'Syphon', 'Live'],
  [
    'a stage that stands still',
    stage({ stallClassification: 'render-stall', unhealthy: true }),
    'stalled',
    'Syphon',
    'Stalled',
  ],
  [
    'a stage that never came',
    stage({ stallClassification: 'first-publish', unhealthy: true }),
    'fault',
    'Syphon',
    'Fault',
  ],
  ['a failure', { ...to('syphon'), error: 'No GPU' }, 'fault', 'Syphon', 'Fault'],
  ['a helper that comes back', { ...to('syphon'), error: HELPER_DIED }, 'pending', 'Syphon', 'Starting'],
  ['a screen', { ...to('display', 4), directDisplay: { phase: 'presenting' } }, 'live', 'Display', 'Live'],
  [
    'a screen that fails',
    { ...to('display', 4), directDisplay: { error: 'Gone' } },
    'fault',
    'Display',
    'Fault',
  ],
])('%s has its lamp', (_, status, lamp, title, subtitle) => {
  const { activeDestination } = route(status);
  // With fps null the subtitle stays the position label; a number would replace 'Live' by a frame
  // rate.
  expect(describeOutputSlot({ activeDestination, resolutionLabel: null, fps: null })).toEqual({
    lamp,
    title,
    subtitle,
  });
});

test('the program is as large as its screen there, and elsewhere as it was chosen', () => {
  const { selected } = buildResolutionOptions({ resolutionPreset: '2160p' });
  // The last case below keeps display id 4 but goes to Syphon, which shows that the destination
  // decides and not the leftover id.
  const size = (status: object) => describeProgramSize(status as never, selected);
  const drawablePixelSize = { width: 1280, height: 800 };
  expect(size({ ...to('display', 4), directDisplay: { drawablePixelSize } })).toBe('1280×800');
  expect(size(to('display', 4))).toBeNull();
  expect(size(to('syphon', 4))).toBe('3840×2160');
});

test('a destination can be taken when it is there, and only one change runs at a time', () => {
  // Turns each button into one string, so a comparison covers its label, its state and whether it
  // is closed. Spout is absent because the default native destination is 'syphon', hence Syphon
  // sits at index 1.
  const readButtons = (...[status, pending, input]: Parameters<typeof route>) =>
    route(status, pending, input).destinations.map(
      ({ label, disabled, positionStateLabel }) =>
        `${label} ${positionStateLabel}${disabled ? ' (closed)' : ''}`,
    );
  // No display is chosen, so Display is closed even though a screen is listed. Choosing id 4 opens
  // it, and an empty list of screens closes it again.
  expect(readButtons(to('off'))).toEqual(['Display Standby (closed)', 'Syphon Standby']);
  expect(readButtons(to('off', 4))).toEqual(['Display Standby', 'Syphon Standby']);
  expect(readButtons(to('off', 4), null, { availableDisplays: [] })[0]).toBe('Display Standby (closed)');
  // A pending request closes both buttons, not just the one that is changing.
  expect(readButtons(to('off', 4), 'syphon')).toEqual([
    'Display Standby (closed)',
    'Syphon Starting (closed)',
  ]);
  expect(readButtons({ ...to('syphon'), programOutputActive: true }, 'off')[1]).toBe(
    'Syphon Stopping (closed)',
  );
  // Nothing is pending here, so the label stays 'Live'; the busy flag alone closes the button,
  // which would otherwise turn the output off.
  expect(readButtons({ ...to('syphon'), programOutputActive: true }, null, { outputBusy: true })[1]).toBe(
    'Syphon Live (closed)',
  );
});

test('the bar tells first what the audience would notice, and offers no second start while on air', () => {
  // Joins the message and the action's id. A notice without an action reads 'undefined', and no
  // notice at all stays null.
  const notice = (status: object, output: object, input: object = {}) => {
    const told = resolveShowBarNotice({
      status: { active: false, phase: 'idle', errorCode: 'none', ...status } as never,
      inputMissing: false,
      inputWaiting: false,
      inputLabel: 'Mixer',
      selectionIssue: null,
      output: { title: 'Syphon', lamp: 'live', ...output } as never,
      outputTrouble: null,
      ...input,
    });
    return told && `${told.message}: ${told.action?.id}`;
  };
  const broken = { phase: 'error', errorCode: 'processing-failed' };
  // Three troubles at once, and the stalled output is told first. With a healthy lamp the next
  // call falls back to the input's error, which goes before the missing input.
  expect(notice(broken, { lamp: 'stalled' }, { inputMissing: true })).toBe(
    'Syphon output stalled: restart-output',
  );
  expect(notice(broken, {}, { inputMissing: true })).toBe('Audio processing stopped: retry-input');
  // An active input gets the message but no retry, as a start would be a second one.
  expect(notice({ ...broken, active: true }, {})).toBe('Audio processing stopped: undefined');
  // Waiting for the input outranks both the plain missing notice and an error on an active input.
  for (const status of [{}, { ...broken, active: true }])
    expect(notice(status, {}, { inputMissing: true, inputWaiting: true })).toBe(
      'Reconnecting to Mixer…: undefined',
    );
  expect(notice({}, {}, { inputMissing: true })).toBe("Mixer isn't connected: choose-input");
  const twins = { inputMissing: true, selectionIssue: 'More than one application matches' };
  // A selection issue has its own text and goes before the error, since a retry can't settle which
  // source is meant.
  expect(notice(broken, {}, twins)).toBe('More than one application matches: choose-input');
  expect(notice({}, {})).toBeNull();
  // The lamp is off, so the notice must come from the trouble itself. The refusal below replaces
  // the general fault message and offers no restart.
  expect(notice(broken, { lamp: 'off' }, { outputTrouble: 'failed' })).toBe(
    'The output failed: restart-output',
  );
  expect(notice(broken, { lamp: 'fault' }, { outputTrouble: 'refused' })).toBe(
    "This browser can't perform: try another one: undefined",
  );
});

// A lost display is passed in each call, so every other answer proves that its trouble takes
// precedence over it. The last two calls also pass a failed phase, to show that refusal and
// silence outrank that too.
test('trouble is found wherever the program goes', () => {
  const find = (status: object, outputPhase: 'ready' | 'failed' = 'ready') =>
    findOutputTrouble({ outputStatus: status as never, outputPhase, displayLoss: 'display-removed' });
  expect(find(to('off'))).toBe('display-removed');
  expect(find(to('display', 4), 'failed')).toBe('failed');
  expect(find({ ...to('syphon'), error: PROGRAM_PICTURES_REFUSED }, 'failed')).toBe('refused');
  expect(find({ diagnostics: { helperDemand: { answers: false } } }, 'failed')).toBe('silent');
});

test.each(['display-removed', 'operator-window'])('a display lost by %s is news to one show', (reason) => {
  // The reader remembers what it saw, so these calls can't be reordered or split without changing
  // what they expect.
  const read = createDisplayLossReader();
  const lost = (wasEnabled: boolean, destination = 'off') => {
    const lastRevokedDirectDisplay = { displayId: 4, wasEnabled, reason };
    const diagnostics = { operatorTopology: { lastRevokedDirectDisplay } };
    return { ...to(destination, 4), diagnostics } as never;
  };
  // The numbers stand for shows and null for none. The loss is told during show 1, not before or
  // between shows, and show 2 doesn't inherit it.
  const [before, during, gone, after] = [null, 1, null, 2].map((show) => read(lost(true), show, []));
  expect([before, during, gone, after]).toEqual([null, reason, null, null]);
  expect(read(lost(true), 1, [])).toBe(reason);
  expect(read(lost(true), 1, [SCREEN])).toBe('display-back');
  // Another output was chosen in between.
  expect(read(lost(true, 'syphon'), 2, [])).toBeNull();
  // Show 2 ignored this loss earlier; after the spell on Syphon it counts as a new one and is
  // told.
  expect(read(lost(true), 2, [])).toBe(reason);
  expect(read(lost(false), 2, [])).toBeNull();
  // Another one went with it, and is back.
  const told = [[SCREEN], [], [SCREEN]].map((screens) => read(lost(true), 3, screens));
  // A listed screen isn't yet a returned one: it must first be seen absent. So the lists with,
  // without and again with the screen give the reason twice and then 'display-back'.
  expect(told).toEqual([reason, reason, 'display-back']);
});

test.each([
  ['pending', 'Restarting'],
  ['fault', 'Fault'],
] as const)('an output that has run is live until it has been "%s" for a while', (positionState, lasting) => {
  const { activeDestination } = route(to('syphon'));
  // Both cases start with the label 'Fault', so 'Restarting' can come only from the function under
  // test.
  const entry = { ...activeDestination!, positionState, positionStateLabel: 'Fault' };
  const shown = [false, true].map((isLasting) => describeRunningOutput(entry, isLasting));
  const labels = (entries: typeof shown) => entries.map(({ positionStateLabel }) => positionStateLabel);
  expect(labels(shown)).toEqual(['Live', lasting]);
  // Between two shows it only waits.
  expect(labels(shown.map(describeRestingOutput))).toEqual(['Standby', lasting]);
});
