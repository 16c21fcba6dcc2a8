/*
 * Maps method names to calls on the probe's operations, bringing loosely shaped parameters into
 * form where a call needs it. Most of the work lies in `restoreBaseline`, which takes what
 * `getSnapshot` returned earlier and replays it as a fixed sequence of renderer commands, debug
 * commands and one output configuration. Nothing is kept between calls: the state lives behind the
 * operations.
 */
import {
  type ControlValues,
  isRecord,
  normalizePerformanceProfile,
  normalizePerformanceTargetFps,
} from '#engine';
import {
  DEV_PERF_PROBE_RENDERER_COMMANDS,
  type DevPerfProbeRendererCommand,
  normalizeOutputResolutionPreset,
  normalizeOutputSinkList,
  resolveDevPerfProbeSelectedDeviceId,
} from '#shared';

/** What the probe works through; it knows neither windows nor outputs itself. */
export interface DevPerfProbeOperations {
  invokeRendererCommand(command: DevPerfProbeRendererCommand, payload: unknown): Promise<unknown>;
  captureWindowScreenshot(): Promise<unknown>;
  getOutputStatus(): unknown;
  configureOutput(nextConfig: object): unknown;
  runOutputDebugCommand(command: string | null, payload: unknown): unknown;
  sampleRendererMemory(): Promise<unknown>;
  takeRendererHeapSnapshot(params: unknown): Promise<unknown>;
  closeRendererDevTools(): unknown;
}

/**
 * Lets callers destructure whatever was sent: a value that is no record reads as one without
 * fields.
 */
const asRecord = (value: unknown): Readonly<Record<string, unknown>> => (isRecord(value) ? value : {});

/** The part of an output's status by which the output can be had again. */
function buildCanonicalOutputConfig(status: Readonly<Record<string, unknown>>) {
  // The frame rate comes from the first of three fields that is neither null nor undefined. With
  // `customTargetFps` null and `customFrameBudgetFps` 45, the normalizer gets 45; a 0 in the first
  // field would be passed on as it is.
  const { enabledSinks, resolutionPreset, qualityPreset } = status;
  return {
    enabledSinks: normalizeOutputSinkList(enabledSinks),
    resolutionPreset: normalizeOutputResolutionPreset(resolutionPreset),
    qualityPreset: normalizePerformanceProfile(qualityPreset),
    customTargetFps: normalizePerformanceTargetFps(
      status.customTargetFps ?? status.customFrameBudgetFps ?? status.customPerformanceTargetFps,
    ),
  };
}

/** The probe's methods by name. Each takes what a tool has sent, unchecked. */
export function createProbeMethodHandlers(operations: DevPerfProbeOperations, handshake: () => object) {
  // These two are called detached from `operations`, so an implementation can't rely on `this` in
  // them.
  const { invokeRendererCommand: ask, runOutputDebugCommand: debug } = operations;
  const commands = DEV_PERF_PROBE_RENDERER_COMMANDS;

  // The two field names are the ones `restoreBaseline` reads from its baseline, so a snapshot can
  // be sent back unchanged. Renaming one here has to be matched there.
  async function getSnapshot() {
    const outputStatus = await operations.getOutputStatus();
    return { outputStatus, renderer: await ask(commands.getSnapshot, null) };
  }

  /** Puts back what a tool has found, one thing after the other; a failure leaves the rest undone. */
  async function restoreBaseline(params: unknown) {
    const { baseline } = asRecord(params);
    if (!isRecord(baseline)) throw new Error('Baseline payload is required for restore.');
    const renderer = asRecord(baseline.renderer);
    const config = buildCanonicalOutputConfig(asRecord(baseline.outputStatus));
    const { qualityPreset: renderQualityPreset, customTargetFps } = config;
    // A baseline without recorded controls still restores two of them, taken from the output
    // configuration. Their variable names serve as the control keys.
    const controls: Partial<ControlValues> | Record<string, unknown> = isRecord(renderer.controls)
      ? renderer.controls
      : { renderQualityPreset, customTargetFps };
    // Any other mode, or none at all, is restored as listener. Performer mode is set before the
    // other steps, listener mode after them.
    const isPerformer = renderer.appMode === 'performer';

    if (isPerformer) await ask(commands.setAppMode, { appMode: 'performer' });
    // Live input is off while device, controls and output change, and comes back near the end only
    // if the baseline had it on. If a step between fails, it stays off.
    await debug('set-live-input-state', { enabled: false });
    await ask(commands.stopProbeAudio, null);
    const deviceId = resolveDevPerfProbeSelectedDeviceId(renderer.audio);
    await ask(commands.setSelectedSystemDevice, { deviceId });
    // One command at a time, each awaited, so the controls are applied in the order in which the
    // record lists them.
    for (const [key, value] of Object.entries(controls))
      await ask(commands.dispatchControlCommand, { key, value, persistMode: 'none' });
    await operations.configureOutput(config);
    await debug('set-live-input-state', { enabled: Boolean(renderer.liveInputEnabled) });
    if (!isPerformer) await ask(commands.setAppMode, { appMode: 'listener' });
    // A new snapshot lets the tool compare the state reached with the baseline it asked for.
    return getSnapshot();
  }

  return {
    handshake,
    getSnapshot,
    getSyphonOsrTrace: () => debug('get-syphon-osr-trace', null),
    runOutputDebugCommand(params: unknown) {
      // A command that is no string becomes null, and a missing payload too. The debug operation
      // therefore has to cope with null for both.
      const { command, payload = null } = asRecord(params);
      return debug(typeof command === 'string' ? command : null, payload);
    },
    setAppMode: (params: unknown) => ask(commands.setAppMode, params),
    // Unlike the renderer commands around it, which get the parameters as sent, this one turns
    // anything that is no record into an empty configuration.
    configureOutput: (params: unknown) => operations.configureOutput(asRecord(params)),
    dispatchControlCommand: (params: unknown) => ask(commands.dispatchControlCommand, params),
    loadProbeAudioFile: (params: unknown) => ask(commands.loadProbeAudioFile, params),
    stopProbeAudio: () => ask(commands.stopProbeAudio, null),
    setLiveInputDevice: (params: unknown) => ask(commands.setSelectedSystemDevice, params),
    setLiveInputState: (params: unknown) => debug('set-live-input-state', params ?? {}),
    tailDiagnostics(params: unknown) {
      // Only the action is passed on. Given `{ action: '', limit: 5 }`, the renderer gets `{
      // action: 'dump' }`.
      const { action } = asRecord(params);
      return ask(commands.tailDiagnostics, {
        action: typeof action === 'string' && action ? action : 'dump',
      });
    },
    captureWindowScreenshot: () => operations.captureWindowScreenshot(),
    resetPerfMetrics: () => ask(commands.resetPerfMetrics, null),
    sampleRendererMemory: () => operations.sampleRendererMemory(),
    takeRendererHeapSnapshot: (params: unknown) => operations.takeRendererHeapSnapshot(params),
    closeRendererDevTools: () => operations.closeRendererDevTools(),
    restoreBaseline,
  };
}
