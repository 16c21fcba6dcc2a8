/** What the developer's probe may ask of the main window's page, by the name that the page answers to. */
export const DEV_PERF_PROBE_RENDERER_COMMANDS = Object.freeze({
  getSnapshot: 'get-snapshot',
  setAppMode: 'set-app-mode',
  dispatchControlCommand: 'dispatch-control-command',
  loadProbeAudioFile: 'load-probe-audio-file',
  stopProbeAudio: 'stop-probe-audio',
  setSelectedSystemDevice: 'set-selected-system-device',
  tailDiagnostics: 'tail-diagnostics',
  capturePreviewCanvas: 'capture-preview-canvas',
  resetPerfMetrics: 'reset-perf-metrics',
} as const);

export type DevPerfProbeRendererCommand =
  (typeof DEV_PERF_PROBE_RENDERER_COMMANDS)[keyof typeof DEV_PERF_PROBE_RENDERER_COMMANDS];

const readText = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null);

/** The device that a page has chosen, else the one that it would take. */
export function resolveDevPerfProbeSelectedDeviceId(audio: unknown): string | null {
  const { selectedSystemDevice, selectedDevice } = (audio ?? {}) as Readonly<Record<string, unknown>>;
  return readText(selectedSystemDevice) ?? readText(selectedDevice);
}
