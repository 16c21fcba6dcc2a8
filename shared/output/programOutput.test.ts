/*
 * Checks how a program output selection is normalized, patched by a configuration and projected
 * back into sinks and a display. The two tables pair a change and a previous selection with the
 * expected result.
 */
import { expect, test } from 'vitest';
import {
  hasTransportOutput,
  isProgramOutputConfigured,
  normalizeProgramOutputSelection,
  projectProgramOutputConfig,
  resolveProgramOutputSelectionPatch,
} from '#shared';

type Destination = 'off' | 'display' | 'syphon' | 'spout';
const select = (destination: Destination, displayId: number | null) => ({ destination, displayId });

// A given null and a malformed display id part ways: null clears the display, which turns
// "display" into "off", while "5" and 5.5 keep the previous 2.
test.each([
  [{ destination: 'display', displayId: null }, undefined, select('off', null)],
  [{ destination: 'display' }, select('off', 3), select('display', 3)],
  [{ destination: 'smoke', displayId: 7 }, select('spout', null), select('spout', 7)],
  [{ displayId: '5' }, select('syphon', 2), select('syphon', 2)],
  [{ displayId: 5.5 }, select('display', 2), select('display', 2)],
  [{ displayId: null }, select('display', 2), select('off', null)],
  ['spout', 'nothing', select('off', null)],
])('%j over %j selects %j', (value, previous, expected) => {
  expect(normalizeProgramOutputSelection(value, previous)).toEqual(expected);
});

// Spout wins when both transports are listed. A list without a transport, such as "ndi" alone,
// ends a syphon selection but leaves a display one as it is, because sinks say nothing about the
// display. Disabling the display keeps its id, so 4 is remembered beside "off".
test.each([
  [{ enabledSinks: ['syphon', 'spout'] }, select('off', 4), select('spout', 4)],
  [{ enabledSinks: ['ndi'] }, select('syphon', null), select('off', null)],
  [{ enabledSinks: ['ndi'] }, select('display', 4), select('display', 4)],
  [
    { directDisplay: { enabled: true, displayId: 4 }, enabledSinks: ['spout'] },
    select('off', null),
    select('display', 4),
  ],
  [{ directDisplay: { enabled: false } }, select('display', 4), select('off', 4)],
  [{ directDisplay: { enabled: false, displayId: null } }, select('display', 4), select('off', 4)],
  [{ directDisplay: { displayId: 9 } }, select('display', 4), select('display', 9)],
  [{ directDisplay: { displayId: 9 } }, select('syphon', 4), select('syphon', 9)],
  [{ programOutput: { destination: 'off' }, enabledSinks: ['spout'] }, select('spout', 4), select('off', 4)],
  [{ previewEnabled: false }, select('spout', 4), select('spout', 4)],
])('a configuration of %j turns %j into %j', (patch, previous, expected) => {
  expect(resolveProgramOutputSelectionPatch(patch, previous)).toEqual(expected);
});

test('a selection can be told as sinks and a display', () => {
  expect(projectProgramOutputConfig(select('syphon', 3))).toEqual({
    enabledSinks: ['syphon'],
    directDisplay: { enabled: false, displayId: 3 },
  });
  // A display counts as a configured output but not as a transport, so the two checks must
  // disagree here.
  const onDisplay = projectProgramOutputConfig(select('display', 3));
  expect(onDisplay).toEqual({ enabledSinks: [], directDisplay: { enabled: true, displayId: 3 } });
  expect([isProgramOutputConfigured(onDisplay), hasTransportOutput(onDisplay)]).toEqual([true, false]);
  expect([{ enabledSinks: ['spout'] }, { enabledSinks: ['ndi'] }, {}, null].map(hasTransportOutput)).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
