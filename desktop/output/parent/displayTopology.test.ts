import { EventEmitter } from 'node:events';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { Display, Displays, Rectangle } from '#shell';
import {
  createDirectDisplayTopologyRuntime,
  type OperatorWindow,
  resolveDisplayTopology,
} from './displayTopology';

const at = (x: number, y: number, width: number, height: number): Rectangle => ({
  x,
  y,
  width,
  height,
});
const display = (id: number, label: string, bounds: Rectangle): Display => ({
  id,
  label,
  bounds,
  workArea: bounds,
  scaleFactor: 1,
  rotation: 0,
  internal: false,
});
const left = display(1, 'Laptop', at(0, 0, 1920, 1080));
const right = display(2, '', at(1920, 0, 1280, 720));

test.each<[string, Rectangle | null, number[]]>([
  ['on the first display', at(100, 100, 1280, 800), [2]],
  ['a little across the edge', at(100, 100, 1843, 800), [2]],
  ['across the edge', at(100, 100, 1844, 800), []],
  ['reaching deep into neither', at(1900, 697, 1280, 800), [1, 2]],
  ['on no display', at(9000, 0, 100, 100), [1, 2]],
  ['without a size', at(100, 100, 0, 800), []],
  ['nowhere', null, []],
])('with the operator %s, the program may fill the others', (_, operator, available) => {
  const topology = resolveDisplayTopology([right, left], operator);
  expect(topology.availableDisplays.map(({ id }) => id)).toEqual(available);
  expect(topology.connectedDisplays).toEqual([left, { ...right, label: 'Display 2' }]);
});

test('a burst of changes is told once, and only what matters is told', async () => {
  let displays: Display[] = [left, right];
  let bounds = at(100, 100, 1280, 800);
  const screen = Object.assign(new EventEmitter(), { getDisplays: () => displays });
  const window = Object.assign(new EventEmitter(), { getBounds: () => bounds });
  const onDisplaysChange = vi.fn();
  const topology = createDirectDisplayTopologyRuntime({
    displays: screen as unknown as Displays,
    onDisplaysChange,
  });
  const change = async (events: [EventEmitter, string][]) => {
    onDisplaysChange.mockClear();
    for (const [source, event] of events) source.emit(event);
    await nextTurn();
    return onDisplaysChange.mock.calls.map(([records]) => records.map(({ id }: { id: number }) => id));
  };

  expect(topology.getTopology().availableDisplays).toEqual([]);
  expect(topology.isDisplayTargetSafeFromOperator(2)).toBe(false);
  expect(topology.setOperatorWindow(window as unknown as OperatorWindow)).toHaveLength(1);
  expect(topology.isDisplayTargetSafeFromOperator(2)).toBe(true);

  displays = [{ ...left, scaleFactor: 1.5 }, right];
  expect(await change([[screen, 'displays-changed']])).toEqual([]);
  bounds = at(2000, 0, 1280, 800);
  displays = [left, right, display(3, 'Beamer', at(4000, 0, 1920, 1080))];
  const burst: [EventEmitter, string][] = [
    [window, 'bounds-changed'],
    [screen, 'displays-changed'],
    [window, 'bounds-changed'],
  ];
  expect(await change(burst)).toEqual([[1, 3]]);

  // The successor of a lost window can't say yet where it is.
  const successor = Object.assign(new EventEmitter(), { getBounds: () => null });
  expect(topology.setOperatorWindow(successor as unknown as OperatorWindow)).toHaveLength(2);
  expect(topology.setOperatorWindow(null)).toEqual([]);
  expect(topology.setOperatorWindow(successor as unknown as OperatorWindow)).toEqual([]);

  topology.dispose();
  displays = [];
  expect(await change(burst)).toEqual([]);
  expect([screen, window, successor].flatMap((source) => source.eventNames())).toEqual([]);
});
