/*
 * Checks the registry of render quantities as a graph whose edges are the allowed consumers, and
 * the maker of entries for its defaults and for protection against later changes.
 */
import { expect, test } from 'vitest';
import { defineRenderQuantity, RENDER_QUANTITY_REGISTRY } from './renderQuantityRegistry';

test('the data flow from sound to light is complete and never runs in a circle', () => {
  const entries = Object.entries(RENDER_QUANTITY_REGISTRY);
  expect(entries).toHaveLength(36);
  const onSurface = (surface: string) => entries.filter(([, entry]) => entry.surface === surface).length;
  expect([onSurface('material-transfer'), onSurface('observer-state')]).toEqual([13, 1]);

  // Walks depth first, with `path` holding the names passed on the way. If a fed b and b fed a,
  // the second visit to a would find it in [a, b] and fail.
  const visit = (name: string, path: readonly string[]): void => {
    expect(path).not.toContain(name);
    // A consumer without an entry gets empty lists and ends the walk.
    const { allowedConsumers = [], forbiddenConsumers = [] } = RENDER_QUANTITY_REGISTRY[name] ?? {};
    expect(forbiddenConsumers.filter((consumer) => allowedConsumers.includes(consumer))).toEqual([]);
    for (const consumer of allowedConsumers) visit(consumer, [...path, name]);
  };
  for (const [name] of entries) visit(name, []);
});

test('an entry is a copy that nobody can change', () => {
  const allowedConsumers = ['picture'];
  const entry = defineRenderQuantity({
    quantity: 'light',
    lane: 'presentation',
    represents: 'Light.',
    deepOwner: 'the sun',
    allowedConsumers,
  });
  allowedConsumers.push('sound');
  expect(entry).toMatchObject({ surface: 'pipeline', allowedConsumerPath: ['picture'], transforms: [] });
  // The cast only gets past the readonly type; the array itself must refuse at run time.
  expect(() => (entry.allowedConsumers as string[]).push('sound')).toThrow(TypeError);
});
