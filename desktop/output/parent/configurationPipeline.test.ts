import { expect, test, vi } from 'vitest';
import { createDeferred, type Deferred } from '#engine';
import { createParentOutputConfigurationRuntime, type ParentOutputConfig } from './configurationPipeline';

const initialConfig = { structureExport: { targetPort: 1 }, owner: 'local' } as unknown as ParentOutputConfig;
const config = (targetPort: number, fields: object = {}) =>
  ({ ...initialConfig, structureExport: { targetPort }, ...fields }) as unknown as ParentOutputConfig;

/** What was done, in order; each step waits until the test lets it go, unless `isQuick`. */
function start(isQuick = true) {
  const steps: string[] = [];
  const waits: Deferred<void>[] = [];
  const step = (name: string, values: unknown) => {
    steps.push(`${name} ${JSON.stringify(values ?? null)}`);
    const wait = createDeferred();
    waits.push(wait);
    if (isQuick) wait.resolve();
    return wait.promise;
  };
  const busy: boolean[] = [];
  const pipeline = createParentOutputConfigurationRuntime({
    initialConfig,
    configureHelper: (helperConfig) => step('helper', helperConfig),
    structureExport: {
      configure: ({ targetPort }) => step('export', targetPort),
      refreshExpectedProducer: (options) => step('producer', options),
    },
    resolveProducerOwner: ({ owner }) => owner as 'local',
    onPendingChanged: (isBusy) => void busy.push(isBusy),
  });
  return { pipeline, steps, waits, busy };
}

test('the helper hears only of what concerns it, and nothing twice', async () => {
  const { pipeline, steps } = start();
  const first = pipeline.configure(config(2));
  expect(await Promise.all([first, pipeline.configure(config(2))])).toEqual(['applied', 'applied']);
  expect(await pipeline.configure(config(3))).toBe('applied');
  expect(await pipeline.configure(config(3, { owner: 'stage' }))).toBe('applied');
  expect(steps).toEqual([
    'helper {"owner":"local"}',
    'export 2',
    'producer null',
    'export 3',
    'producer null',
    'helper {"owner":"stage"}',
    'producer {"forceRotation":true}',
    'export 3',
    'producer null',
  ]);
});

test('of a burst, only the first and the last reach the export, and only the last is applied', async () => {
  const { pipeline, steps, waits, busy } = start(false);
  const release = async (index: number) => {
    await vi.waitFor(() => expect(waits.length).toBeGreaterThan(index));
    waits[index]!.resolve();
  };
  const first = pipeline.configure(config(2));
  await vi.waitFor(() => expect(steps).toHaveLength(2));
  const outcomes = Promise.all([first, pipeline.configure(config(3)), pipeline.configure(config(4))]);
  const ended = pipeline.configure(config(5)).then((outcome) => [outcome, pipeline.isBusy()]);
  for (const index of [0, 1, 2, 3]) await release(index);
  expect(await outcomes).toEqual(['superseded', 'superseded', 'superseded']);
  expect(await ended).toEqual(['applied', false]);
  expect(steps.filter((step) => step.startsWith('export'))).toEqual(['export 2', 'export 5']);
  expect(busy.at(-1)).toBe(false);
});

test('what has failed fails for all that need the same, and holds up nothing else', async () => {
  const { pipeline, waits } = start(false);
  const first = expect(pipeline.configure(config(2))).rejects.toThrow('No helper.');
  await vi.waitFor(() => expect(waits).toHaveLength(2));
  waits[0]!.reject(new Error('No helper.'));
  waits[1]!.reject(new Error('No socket.'));
  await first;
  const again = expect(pipeline.configure(config(3))).rejects.toThrow('No helper.');
  await vi.waitFor(() => expect(waits).toHaveLength(3));
  for (const wait of waits) wait.resolve();
  await vi.waitFor(() => expect(waits).toHaveLength(4));
  waits[3]!.resolve();
  await again;

  const last = pipeline.configure(config(3, { owner: 'stage' }));
  const disposed = pipeline.dispose();
  await vi.waitFor(() => expect(waits).toHaveLength(5));
  waits[4]!.resolve();
  expect(await last).toBe('superseded');
  await disposed;
  await expect(pipeline.configure(config(9))).rejects.toThrow('Parent output configuration is disposed.');
});
