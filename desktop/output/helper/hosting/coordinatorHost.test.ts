import { expect, test, vi } from 'vitest';
import { createPortPair } from '../../../../shell/chromium/ports/port';
import { createPlayedStage } from '../testing/playedStage';
import { createCoordinatorHost } from './coordinatorHost';

const until = (check: () => void) => vi.waitFor(check, { timeout: 50_000 });
const bootstrap = (name: string) => ({ type: 'output-authoritative-bootstrap', payload: { name } });

/** A host with one stage, which asks for a line as soon as it has loaded. */
async function setUp() {
  const host = createCoordinatorHost({ createPortPair });
  const stage = createPlayedStage(({ page }) => host.openSinkConnection('syphon', page));
  await stage.loadURL('');
  const heardTypes = () => stage.heard.map(({ type }) => type);
  return { host, stage, heardTypes, getStage: () => host.getDiagnostics().sinks.syphon };
}

test('what the main window says early is heard, and nothing of it once it is gone', async () => {
  const { host, stage, heardTypes, getStage } = await setUp();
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
  const { host, heardTypes, getStage } = await setUp();
  await until(() => expect(getStage()?.ready).toBe(true));
  const before = getStage()!.connectionGeneration;
  host.restart();
  await until(() => expect(heardTypes()).toEqual(['stage-bootstrap', 'stage-bootstrap']));
  expect(getStage()!.connectionGeneration).toBeGreaterThan(before);
  expect(host.getDiagnostics().restartCount).toBe(1);
  host.dispose();
});
