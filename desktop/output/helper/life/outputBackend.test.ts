/*
 * Checks which sinks each platform reports as unsupported, how loading the native module changes
 * that report, and how the fake adapter behaves. Each test builds a runtime for a named platform,
 * so none depends on the machine it runs on.
 */
import { expect, test } from 'vitest';
import { createDefaultOutputConfig, type OutputSink } from '#shared';
import { createOutputBackendRuntime } from './outputBackend';

function setUp(platform: string, enabledSinks: OutputSink[] = [], env = {}) {
  // Loading fails until provide swaps this function. The runtime gets a wrapper that looks it up
  // on each call, so a swap also reaches a backend that exists already.
  let load = async (): Promise<never> => {
    throw new Error('No such module.');
  };
  const backend = createOutputBackendRuntime({
    platform,
    env,
    getConfig: () => ({ ...createDefaultOutputConfig(), enabledSinks }),
    importVexanOutputModule: () => load(),
  });
  const provide = (outputModule: object) => {
    load = async () => outputModule as never;
  };
  return { backend, provide };
}

// On win32 spout itself would work, yet the foreign syphon is reported. Linux counts syphon as its
// own sink, so spout gets the foreign reason there and syphon the missing runtime.
test.each([
  ['darwin', ['syphon'], null],
  ['win32', ['spout', 'syphon'], 'Backend syphon is not supported on win32.'],
  ['linux', ['spout'], 'Backend spout is not supported on linux.'],
  ['linux', ['syphon'], 'Perform requires the authoritative native output runtime on this platform.'],
  ['linux', [], null],
] as const)('on %s, %j asks for what is there, or says what is missing', (platform, sinks, reason) => {
  const { backend } = setUp(platform, [...sinks]);
  expect(backend.getUnsupportedExternalSinkStatus()?.reason ?? null).toBe(reason);
});

test('a module that fails to load is why nothing is published, until it loads', async () => {
  const { backend, provide } = setUp('darwin', ['syphon']);
  await expect(backend.importNativeOutputModule()).rejects.toThrow();
  expect(backend.getUnsupportedExternalSinkStatus()).toEqual({ sink: 'syphon', reason: 'No such module.' });
  provide({ getOutputBackendAvailability: () => ({ supported: true, reason: null }) });
  await backend.importNativeOutputModule();
  expect(backend.getUnsupportedExternalSinkStatus()).toBeNull();
});

test('the fake backend takes frames on any platform, and keeps Perform away', async () => {
  const { backend } = setUp('linux', [], { TESSEL_OUTPUT_FAKE_DISPLAYS: '1' });
  const adapter = backend.adapter!;
  // Empty pixels will do, as the fake keeps nothing but the size.
  const frame = { width: 4, height: 2, rgba: new Uint8Array() };
  // Frames sent before enabling leave no trace, so frameSize stays null.
  await adapter.publishFrame(frame);
  expect(adapter.getStatus()).toMatchObject({ transport: 'fake', active: false, frameSize: null });
  await adapter.setEnabled({ enabled: true });
  await adapter.publishFrame(frame);
  expect(adapter.getStatus()).toMatchObject({ active: true, frameSize: { width: 4, height: 2 } });
  await adapter.dispose();
  expect(adapter.getStatus()).toMatchObject({ active: false, frameSize: null });
  expect([backend.usingNativeOutput, backend.performUnavailableReason]).toEqual([
    false,
    'Perform requires the authoritative native output runtime on this platform.',
  ]);
});
