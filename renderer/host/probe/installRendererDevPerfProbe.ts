/*
 * Puts an object on `globalThis` through which a developer's tool can run named commands in the
 * page: read a snapshot, switch mode, change controls, play or stop probe audio, and capture the
 * preview. The handlers close over the mode and audio given at installation, so the caller has to
 * install again when either changes, as the `DevPerfProbe` component does from its effect. What
 * comes from outside or from page globals is treated as unknown and narrowed by the small readers,
 * which give null for a value of the wrong kind.
 */
import { type AudioSourceSession, isRecord } from '#engine';
import { DEV_PERF_PROBE_RENDERER_COMMANDS, resolveDevPerfProbeSelectedDeviceId } from '#shared';
import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { decodeBase64 } from '../../page/decodeBase64';
import type { AppMode } from '../../performer/status/performSupport';
import { dispatchControlsCommand } from '../../state/controlsEvents';

const PREVIEW_CANVAS_SELECTOR = '[data-testid="preview-canvas"], #tessel-preview-canvas';

type Values = Readonly<Record<string, unknown>>;
const commands = DEV_PERF_PROBE_RENDERER_COMMANDS;

const readText = (value: unknown) => (typeof value === 'string' ? value : null);
/**
 * `Number.isFinite` rejects anything that isn't a number, so '5' and NaN give null, while 3.7
 * gives 3 and -2 gives 0.
 */
const readCount = (value: unknown) =>
  Number.isFinite(value) ? Math.max(0, Math.floor(value as number)) : null;
const readGlobal = (name: string): unknown => (globalThis as unknown as Values)[name] ?? null;
/**
 * Takes null or a non-record as its input too, so lookups can be nested without a check between
 * them.
 */
const readMember = (record: unknown, name: string) => (isRecord(record) ? (record[name] ?? null) : null);

function describeSourceSession(session: AudioSourceSession | null | undefined) {
  if (!isRecord(session)) return null;
  // Viewed as plain unknown values, whatever the declared type says, so that each field is checked
  // before it is reported.
  const { kind, phase, sessionId, timelineRevision, terminalReason, liveCapture } = session as Values;
  return {
    kind: readText(kind),
    phase: readText(phase),
    sessionId: readCount(sessionId),
    timelineRevision: readCount(timelineRevision),
    terminalReason: readText(terminalReason),
    liveCapture: isRecord(liveCapture) ? { ...liveCapture } : null,
  };
}

function buildProbeAudioSnapshot(audio: Partial<AudioRuntime>) {
  // `audio` may be an empty object when the page has no audio runtime; the snapshot then has no
  // devices, null texts and false flags. Devices without a usable id are dropped, since nothing
  // could select them.
  const devices = Array.isArray(audio.audioDevices) ? audio.audioDevices : [];
  return {
    audioDevices: devices
      .filter(({ deviceId }) => readText(deviceId))
      .map(({ deviceId, label }) => ({ deviceId, label: readText(label) ?? '' })),
    selectedDevice: readText(audio.selectedDevice),
    selectedSystemDevice: resolveDevPerfProbeSelectedDeviceId(audio),
    selectedLiveInputDeviceKind: readText(audio.selectedLiveInputDeviceKind),
    sourceSession: describeSourceSession(audio.sourceSession),
    fileName: readText(audio.fileName),
    isAudioLoaded: audio.isAudioLoaded === true,
    isPlaying: audio.isPlaying === true,
  };
}

function readControls() {
  try {
    // Controls that are absent or whose `getState` throws cost the snapshot this one field, not
    // the whole reply.
    const controls = globalThis.__tesselControls?.getState();
    return isRecord(controls) ? { ...controls } : null;
  } catch {
    return null;
  }
}

function buildRendererProbeSnapshot(appMode: AppMode, audio: Partial<AudioRuntime>) {
  // Read from the button's attribute, so it tells what the page displays. If the button isn't
  // rendered, the state is null and live input counts as off.
  const liveInputState =
    document.querySelector('[data-testid="source-live-button"]')?.getAttribute('data-state') ?? null;
  const metrics = readGlobal('__tesselOutputMetrics');
  return {
    appMode,
    liveInputEnabled: liveInputState === 'live',
    liveInputState,
    perfMetrics: readGlobal('__tesselPerfMetrics'),
    rendererInfo: readGlobal('__tesselRendererInfo'),
    authoritativeStageStatus: readMember(metrics, 'authoritativeStageStatus'),
    authoritativeStageTelemetry: readMember(
      readMember(metrics, 'authoritativeStageTelemetry'),
      'performanceHudSnapshot',
    ),
    externalOutputDiagnostics: readGlobal('__tesselExternalOutputDiagnostics'),
    previewReceiver: null,
    controls: readControls(),
    audio: buildProbeAudioSnapshot(audio),
  };
}

/** Long enough for any picture that moves to be drawn anew. */
const MOST_FRAMES_TO_WAIT = 30;

const nextFrame = () =>
  new Promise<void>((resolve) => {
    // Whichever comes first wins; the later `resolve` has no effect on a promise already settled.
    requestAnimationFrame(() => resolve());
    // A hidden page has no frames.
    setTimeout(resolve, 100);
  });

function isLit(canvas: HTMLCanvasElement): boolean {
  // Shrinking to 64 by 36 leaves 2,304 pixels to read back however large the source is.
  const small = new OffscreenCanvas(64, 36).getContext('2d')!;
  small.drawImage(canvas, 0, 0, 64, 36);
  // The data runs red, green, blue, alpha, and `index % 4 < 3` skips alpha. An opaque black pixel
  // (0, 0, 0, 255) is therefore dark, while (0, 0, 1, 255) counts as lit.
  return small.getImageData(0, 0, 64, 36).data.some((value, index) => index % 4 < 3 && value > 0);
}

/** A canvas that the GPU draws on is empty again once its picture is on the screen. */
async function readPicture(canvas: HTMLCanvasElement): Promise<string> {
  // Once `isLit` finds a picture, there must be no await before `toDataURL`, or the canvas could
  // be emptied in between. The wait is bounded: after 30 frames, about three seconds on a hidden
  // page, the canvas is captured even if it is still black.
  for (let frame = 0; frame < MOST_FRAMES_TO_WAIT && !isLit(canvas); frame++) await nextFrame();
  return canvas.toDataURL('image/png');
}

async function capturePreviewCanvasSnapshot() {
  const canvas =
    document.querySelector<HTMLCanvasElement>(PREVIEW_CANVAS_SELECTOR) ?? document.querySelector('canvas');
  // `ok` says that the command ran; whether there was a canvas is told by `available`.
  const found = { ok: true, available: canvas !== null, selector: PREVIEW_CANVAS_SELECTOR };
  const devicePixelRatio = window.devicePixelRatio || 1;
  if (!canvas)
    return { ...found, dataUrl: null, width: null, height: null, clientRect: null, devicePixelRatio };
  const dataUrl = await readPicture(canvas);
  // These are the size and place on the page in CSS pixels. The `width` and `height` returned at
  // the top level are the canvas's own drawing pixels, which differ when the canvas is scaled.
  const { x, y, width, height } = canvas.getBoundingClientRect();
  return {
    ...found,
    dataUrl,
    width: canvas.width,
    height: canvas.height,
    clientRect: { x, y, width, height },
    devicePixelRatio,
  };
}

function readProbeFile({ dataBase64, name, type, lastModified }: Values): File {
  if (typeof dataBase64 !== 'string' || dataBase64 === '')
    throw new Error('Probe audio file payload requires base64 data.');
  // `||` rather than `??`, so that an empty name or type gets the default as well as a missing
  // one.
  return new File([decodeBase64(dataBase64)], readText(name) || 'probe-audio.mp3', {
    type: readText(type) || 'audio/mpeg',
    lastModified: Number.isFinite(lastModified) ? (lastModified as number) : Date.now(),
  });
}

async function runTailDiagnostics(action: unknown) {
  const recorder = globalThis.__tesselTailDiagnostics;
  if (!recorder) return { ok: false, available: false, active: false, samples: [] };
  // The name is picked from a fixed list, so an outside string never indexes the recorder
  // directly. Any other action, or none, just dumps.
  const name = (['start', 'stop', 'reset'] as const).find((known) => known === action) ?? 'dump';
  // The recorder's fields are spread last and win over `ok` and `available` if it returns the same
  // names.
  return { ok: true, available: true, ...recorder[name]() };
}

/** Lets the developer's probe in the main process look into this page and drive it. Gives the way to take it back. */
export function installRendererDevPerfProbe({
  appMode,
  switchMode,
  audio,
  enabled,
}: {
  readonly appMode: AppMode;
  readonly switchMode: (mode: AppMode) => void;
  /** The page's sound: what it says, and what it can do. */
  readonly audio: Partial<AudioRuntime>;
  readonly enabled: boolean;
}): () => void {
  // Still returns a function, so the caller's cleanup works the same whether or not anything was
  // installed.
  if (!enabled) return () => {};
  const handlers: Readonly<Record<string, (args: Values) => unknown>> = {
    [commands.getSnapshot]: () => buildRendererProbeSnapshot(appMode, audio),
    [commands.setAppMode](args) {
      // Anything but 'performer' means listener; the reply carries the mode that was really asked
      // for.
      const mode = args.appMode === 'performer' ? 'performer' : 'listener';
      switchMode(mode);
      return { ok: true, appMode: mode };
    },
    [commands.resetPerfMetrics]() {
      window.dispatchEvent(new Event('__tessel-reset-perf-metrics'));
      return { ok: true };
    },
    [commands.dispatchControlCommand]({ key, value, persistMode }) {
      // Thrown errors reach the caller as a rejected promise, because `invoke` is async.
      if (typeof key !== 'string' || key === '') throw new Error('A controls command key is required.');
      // A missing or unknown persist mode becomes 'immediate'.
      const mode = persistMode === 'debounced' || persistMode === 'none' ? persistMode : 'immediate';
      dispatchControlsCommand({ key, value, persistMode: mode });
      return { ok: true };
    },
    [commands.loadProbeAudioFile](args) {
      // `audio` is partial, so an absent handler is named in an error instead of failing as a call
      // on undefined. When `useSelectedFile` is exactly true, no base64 payload is needed.
      if (!audio.loadProbeAudioFile) throw new Error('Renderer probe audio-file handler unavailable.');
      return audio.loadProbeAudioFile(
        args.useSelectedFile === true ? { useSelectedFile: true } : readProbeFile(args),
      );
    },
    [commands.stopProbeAudio]() {
      if (!audio.stopProbeAudio) throw new Error('Renderer probe audio-stop handler unavailable.');
      return audio.stopProbeAudio();
    },
    [commands.tailDiagnostics]: ({ action }) => runTailDiagnostics(action),
    [commands.capturePreviewCanvas]: capturePreviewCanvasSnapshot,
    async [commands.setSelectedSystemDevice](args) {
      if (!audio.setSelectedSystemDevice)
        throw new Error('Renderer selected-system-device handler unavailable.');
      // Without a usable id, null is passed on and also returned in the reply.
      const deviceId = readText(args.deviceId) || null;
      // Awaited so that `ok` is reported only after the change has gone through; a failure rejects
      // the command.
      await audio.setSelectedSystemDevice(deviceId);
      return { ok: true, deviceId };
    },
  };
  const probe = {
    async invoke(command: string, args?: unknown) {
      // `Object.hasOwn` keeps inherited names out: 'toString' is an unknown command, not a
      // function found on the prototype.
      const handle = Object.hasOwn(handlers, command) ? handlers[command] : null;
      if (!handle) throw new Error(`Unknown renderer dev perf probe command: ${command || 'unknown'}`);
      return handle(isRecord(args) ? args : {});
    },
  };
  globalThis.__tesselDevPerfProbe = probe;
  return () => {
    // Compares identity first, so that a late cleanup from an earlier installation doesn't remove
    // the probe that has replaced it.
    if (globalThis.__tesselDevPerfProbe === probe) delete globalThis.__tesselDevPerfProbe;
  };
}

declare global {
  var __tesselDevPerfProbe: { invoke(command: string, args?: unknown): Promise<unknown> } | undefined;
}
