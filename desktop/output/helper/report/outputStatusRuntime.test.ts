/*
 * Puts the real backend, authority and status runtimes together around a described situation and
 * checks what the status tells people. Only the surroundings are stubbed: display, delivery,
 * coordinator, graphics device and program session. The tests cover which failure wins, who is
 * named as the renderer of the program, and which figures end up in the diagnostics.
 */
import { expect, test } from 'vitest';
import { createDefaultOutputConfig, type OutputConfig } from '#shared';
import { createOutputBackendRuntime } from '../life/outputBackend';
import { createSinkDeliveryState } from '../program/sinkDeliveryState';
import { createStageSurfaceState } from '../surfaces/stageSurfaceState';
import { createOutputStatusRuntime } from './outputStatusRuntime';
import { createOutputRuntimeAuthorityRuntime } from './runtimeAuthority';

/**
 * Names only what departs from the normal case. Left empty, it means macOS with an eligible
 * renderer, the default config and no errors.
 */
interface Situation {
  readonly platform?: string;
  readonly env?: Record<string, string>;
  readonly config?: Partial<OutputConfig>;
  readonly nativeOutputError?: string;
  readonly deliveryError?: string;
  readonly displayError?: string;
  readonly stallReason?: string;
  readonly unhealthy?: boolean;
  readonly isHosted?: boolean;
}

function setUp(situation: Situation) {
  // Later spreads win: the renderer counts as eligible unless the situation's own config says
  // otherwise. The merge is shallow, so a nested setting has to be given whole.
  const config = { ...createDefaultOutputConfig(), rendererEligible: true, ...situation.config };
  const nativeSinkState = createSinkDeliveryState();
  nativeSinkState.stallReason = situation.stallReason ?? null;
  nativeSinkState.unhealthy = situation.unhealthy === true;
  const stage = createStageSurfaceState();
  // The authority asks a render host only whether it is active, so this one method is enough.
  if (situation.isHosted) stage.renderHost = { isActive: () => true } as never;
  // The runtimes get the same config and the same sink record, so what they say about one
  // situation can't drift apart. With no session there is no client handle to report.
  const shared = { getConfig: () => config, getProgramSession: () => null, nativeSinkState };
  const backend = createOutputBackendRuntime({
    ...shared,
    platform: situation.platform ?? 'darwin',
    env: situation.env ?? {},
  });
  const authority = createOutputRuntimeAuthorityRuntime({
    ...shared,
    backend,
    stage,
    getNativeOutputError: () => situation.nativeOutputError ?? null,
  });
  const status = createOutputStatusRuntime({
    ...shared,
    nativeOutputSink: backend.outputBackend,
    authority,
    // The phase stays 'unavailable' even without an error, so the display never counts as
    // presenting here.
    getDisplayStatus: () => ({
      config: config.directDisplay,
      phase: 'unavailable',
      error: situation.displayError
        ? { code: 'display-unavailable', message: situation.displayError, recoverable: true }
        : null,
    }),
    getProgramDeliveryStatus: () => ({ error: situation.deliveryError ?? null }) as never,
    getNativePublisherStatus: () => null,
    getCoordinatorDiagnostics: () => ({ sinks: {} }) as never,
    getStagePerfMetrics: () => null,
    getGraphicsDevice: () => null,
    getStatusHeartbeat: () => ({ statusHeartbeatSequence: 0, lastStatusHeartbeatAtMs: null }),
    getOrchestrationPhase: () => 'ready',
    resolveCurrentExternalOutputProfile: () => ({ qualityPreset: 'auto' }) as never,
  });
  return { status, authority };
}

const authoritative = { authorityMode: 'output-stage-authoritative' } as const;
const webGpu = 'External output requires the WebGPU renderer.';
const native = 'Perform requires the authoritative native output runtime on this platform.';
const linux = 'Perform is not available on Linux in this release.';

// The last two columns are the expected error and failureReason. They differ only for a stall and
// for ill health, which explain a failure without being reported as an error. Several rows hold
// two troubles at once to pin down their order: on Linux without WebGPU the renderer is named, not
// the platform, and a stall is named before ill health. The Spout row runs on macOS, where that
// sink is foreign, and still expects the renderer's message.
test.each<[string, Situation, string | null, string | null]>([
  ['nothing is wrong', {}, null, null],
  ['no WebGPU', { platform: 'linux', config: { ...authoritative, rendererEligible: false } }, webGpu, webGpu],
  ['Linux', { platform: 'linux', config: authoritative }, linux, linux],
  ['a played backend', { env: { TESSEL_OUTPUT_BACKEND: 'fake' }, config: authoritative }, native, native],
  [
    'a foreign sink without WebGPU',
    { config: { enabledSinks: ['spout'], rendererEligible: false } },
    webGpu,
    webGpu,
  ],
  [
    'the stage before its delivery',
    { nativeOutputError: 'No page.', deliveryError: 'late' },
    'No page.',
    'No page.',
  ],
  ['the delivery before the display', { deliveryError: 'late', displayError: 'Unplugged.' }, 'late', 'late'],
  ['the display alone', { displayError: 'Unplugged.', stallReason: 'Stalled.' }, 'Unplugged.', 'Unplugged.'],
  [
    'a display beside Syphon',
    { displayError: 'Unplugged.', config: { enabledSinks: ['syphon'] } },
    null,
    null,
  ],
  ['a stall', { stallReason: 'Stalled.', unhealthy: true }, null, 'Stalled.'],
  ['ill health', { unhealthy: true }, null, 'Authoritative output runtime became unhealthy.'],
])('the status names what people should know: %s', (_, situation, error, failureReason) => {
  expect(setUp(situation).status.getControlStatus()).toMatchObject({ error, failureReason });
});

test('who renders the program follows from what was asked for and what runs', () => {
  const hostOf = (situation: Situation) => setUp(situation).authority.getRuntimeAuthorityHost();
  expect(hostOf({})).toBe('main-window');
  // The helper was asked for but its stage isn't running, so nobody is named, not even the main
  // window.
  expect(hostOf({ config: authoritative })).toBeNull();
  expect(hostOf({ config: authoritative, isHosted: true })).toBe('helper-process');
});

test('the figures hold the whole record of the native output, and each sink its part of them', () => {
  const { diagnostics } = setUp({ config: { enabledSinks: ['syphon'] } }).status.getStatus();
  const runtime = diagnostics!.runtime as Record<string, unknown>;
  // With neither a render host nor a stage window the kind is 'none', and the bridge status is
  // withheld rather than shown as inactive.
  expect(runtime).toMatchObject({
    runtimeKind: 'none',
    bridgeStatus: null,
    lastRenderedQualityPreset: 'auto',
    requestedPublishablePaintCount: 0,
    repaintReasonCounts: {},
    hasPublished: false,
  });
  const { syphon } = diagnostics!.sinks!;
  // The sink's entry is picked by field names held as plain strings, which the compiler doesn't
  // check. A name that the runtime figures lack would show up here as undefined.
  expect(Object.values(syphon!)).not.toContain(undefined);
  expect(syphon).not.toHaveProperty('paintCount');
  // Cloning throws on functions, so this fails if a live object with methods of its own slips into
  // the figures.
  expect(() => structuredClone(diagnostics)).not.toThrow();
});
