import { expect, test, vi } from 'vitest';
import { createPortPair } from '../../../../shell/chromium/ports/port';
import { createCoordinatorRuntime } from '../../coordinator/coordinatorRuntime';
import { buildCoordinatorUtility } from '../../coordinator/testing/builtUtility';
import { createPlayedStage } from '../testing/playedStage';
import { type CoordinatorHostOptions, createCoordinatorHost } from './coordinatorHost';
import { createCoordinatorProcess } from './coordinatorProcess';

const until = (check: () => void) => vi.waitFor(check, { timeout: 50_000 });
const bootstrap = (name: string) => ({ type: 'output-authoritative-bootstrap', payload: { name } });

/** A host with one stage, which asks for a line as soon as it has loaded. */
async function setUp(createCoordinator: CoordinatorHostOptions['createCoordinator']) {
  const host = createCoordinatorHost({ createCoordinator, createPortPair });
  const stage = createPlayedStage(({ page }) => host.openSinkConnection('syphon', page));
  await stage.loadURL('');
  const heardTypes = () => stage.heard.map(({ type }) => type);
  return { host, stage, heardTypes, getStage: () => host.getDiagnostics().sinks.syphon };
}

test('what the main window says early is heard, and nothing of it once it is gone', async () => {
  const { host, stage, heardTypes, getStage } = await setUp(createCoordinatorRuntime);
  const toSource: unknown[] = [];
  host.postHelperSourceMessage(bootstrap('early'));
  host.attachHelperSourceBridge((message) => toSource.push(message));
  await until(() => expect(heardTypes()).toEqual(['stage-bootstrap', 'output-authoritative-bootstrap']));
  stage.say('stage-rendered', { frameSequence: 4 });
  await until(() =>
    expect(toSource).toMatchObject([{ type: 'stage-rendered', payload: { sink: 'syphon' } }]),
  );
  expect(getStage()).toMatchObject({ ready: true, renderCount: 1 });

  host.detachHelperSourceBridge();
  host.postHelperSourceMessage(bootstrap('late'));
  await until(() => expect(host.getDiagnostics().sourceConnected).toBe(false));
  host.dispose();
  expect(host.getDiagnostics()).toMatchObject({ alive: false, sinks: {}, restartCount: 0 });
  expect(stage.heard).toHaveLength(2);
});

test('a coordinator that is replaced gets every line again', async () => {
  const { host, heardTypes, getStage } = await setUp(createCoordinatorRuntime);
  await until(() => expect(getStage()?.ready).toBe(true));
  const before = getStage()!.connectionGeneration;
  host.restart();
  await until(() => expect(heardTypes()).toEqual(['stage-bootstrap', 'stage-bootstrap']));
  expect(getStage()!.connectionGeneration).toBeGreaterThan(before);
  expect(host.getDiagnostics().restartCount).toBe(1);
  host.dispose();
});

test('a coordinator in a process of its own may die, and the next one leads the session', async () => {
  const utility = await buildCoordinatorUtility();
  const processes: ReturnType<typeof utility.fork>[] = [];
  const forkUtility = () => {
    const started = utility.fork();
    processes.push(started);
    return started;
  };
  try {
    const { host, stage, getStage } = await setUp((events) =>
      createCoordinatorProcess({ forkUtility, events }),
    );
    host.attachHelperSourceBridge(() => {});
    host.postHelperSourceMessage(bootstrap('first'));
    await until(() => expect(stage.heard.at(-1)).toMatchObject(bootstrap('first')));
    processes[0]!.kill();
    await until(() => expect(host.getDiagnostics()).toMatchObject({ restartCount: 1, alive: true }));
    await until(() => expect(getStage()?.ready).toBe(true));
    host.postHelperSourceMessage(bootstrap('second'));
    await until(() => expect(stage.heard.at(-1)).toMatchObject(bootstrap('second')));
    stage.say('stage-bootstrap-ack', { bootstrapEpoch: 1 });
    await until(() => expect(getStage()?.bootstrapped).toBe(true));
    host.dispose();
    expect(processes).toHaveLength(2);
  } finally {
    utility.dispose();
  }
});
