import { expect, test } from 'vitest';
import {
  createOutputSourceReplayCache,
  OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
} from '#shared';

let requestId = 0;
const command = (commandType: string, payload: object) => ({
  type: OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  payload: { commandType, requestId: ++requestId, payload },
});
const bootstrap = { type: OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE, payload: { performerActive: true } };

function cacheOf(...messages: readonly unknown[]) {
  const cache = createOutputSourceReplayCache({
    bootstrapMessageType: OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
    commandMessageType: OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  });
  for (const message of messages) cache.cacheSourceMessage(message);
  return cache;
}
const replayOf = (...messages: readonly unknown[]) =>
  cacheOf(...messages)
    .getCachedCommandMessages()
    .map(({ payload }) => [payload.commandType, payload.payload]);

const start = command('live-input:start', { desiredActive: true });
const stop = command('live-input:stop', { desiredActive: false });

test('a replay ends with the live input as it was asked for last', () => {
  const types = (...messages: readonly unknown[]) => replayOf(...messages).map(([type]) => type);
  expect(types(start, stop, start)).toEqual(['live-input:stop', 'live-input:start']);
  expect(types(start, stop)).toEqual(['live-input:stop']);
});

const live = (controls: object) => command('controls:live-sync', { controls });
const structural = (controls: object) => command('controls:structural-sync', { controls });

test('changes of one kind gather in one command, and still rebuild what they must', () => {
  expect(replayOf(live({ a: 1, b: 1 }), live({ b: 2 }))).toEqual([
    ['controls:live-sync', { controls: { a: 1, b: 2 } }],
  ]);
  const rebuilt = [['controls:structural-sync', { controls: { a: 1, b: 2 } }]];
  expect(replayOf(structural({ a: 1 }), live({ b: 2 }))).toEqual(rebuilt);
  expect(replayOf(live({ a: 1 }), structural({ b: 2 }))).toEqual(rebuilt);
  const first = command('output-config:sync', { config: { previewEnabled: true, qualityPreset: 'auto' } });
  const second = command('output-config:sync', { config: { qualityPreset: 'custom' } });
  expect(replayOf(first, start, second)).toEqual([
    ['live-input:start', { desiredActive: true }],
    ['output-config:sync', { config: { previewEnabled: true, qualityPreset: 'custom' } }],
  ]);
  const newest = live({ b: 2 });
  const [cached] = cacheOf(live({ a: 1 }), newest).getCachedCommandMessages();
  expect(cached?.payload.requestId).toBe(newest.payload.requestId);
});

test('a new bootstrap voids earlier commands, and what passes leaves no trace', () => {
  const cache = cacheOf(start, bootstrap);
  expect(cache.getRecoverySnapshot()).toEqual({ revision: 2, bootstrap, commands: [] });
  const view = command('camera:apply-state', { cameraIntent: { mode: 'automatic' } });
  const passing = command('camera:apply-state', { cameraIntent: { mode: 'explicit' }, transient: true });
  for (const message of [view, passing, command('toString', {}), { type: 'stage-ready' }, null]) {
    cache.cacheSourceMessage(message);
  }
  const snapshot = cache.getRecoverySnapshot();
  expect(snapshot).toEqual({ revision: 3, bootstrap, commands: [view] });
  Object.assign(snapshot.commands[0]!.payload, { payload: {} });
  expect(cache.getCachedCommandMessages()).toEqual([view]);
  cache.clearCachedMessages();
  expect(cache.getRecoverySnapshot()).toEqual({ revision: 4, bootstrap: null, commands: [] });
});
