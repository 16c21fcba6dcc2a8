import {
  areLiveInputAnalysisSettingsEqual,
  areLiveInputCaptureSettingsEqual,
  buildLiveInputConstraints,
  cloneLiveInputCaptureSettings,
  createDeferred,
  isDefaultAudioInputDeviceId,
  type LiveInputAnalysisSettings,
  type LiveInputCaptureSettings,
  type LiveInputDeviceKind,
  type LiveInputSelection,
  normalizeAudioDeviceLabel,
  normalizeLiveInputAnalysisSettings,
  normalizeLiveInputCaptureSettings,
  normalizeLiveInputDeviceKind,
  normalizeLiveInputSelection,
  resolveLiveInputAnalysisClass,
} from '#engine';
import { createCaptureError } from '#shared';
import { detectClientPlatform } from '../../page/clientPlatform';
import { disconnectNode, stopStream } from './audioGraph';
import type { AudioOutput } from './audioOutput';
import { createDeviceFinder } from './deviceFinder';
import type { LiveInputInterruptionDiagnostics } from './liveInputDiagnostics';
import { type PcmAnalysis, UNHURRIED_FRAMES } from './pcmAnalysis';
import type { AudioContextStateName } from './playbackDiagnostics';
import type { SourceRequest, SourceTracker } from './sourceTracker';
import { readTimingClock } from './timingClock';

/** A muted track or a suspended context may recover within this time. */
const INTERRUPTION_GRACE_MS = 1500;
/** A crowded machine brings no sound for a while, and neither does a headset on its way out of reach and back. */
const STANDSTILL_MS = 3000;
/** A driver may hang. */
const OPENING_PATIENCE_MS = 15_000;
const LOOK_MS = 500;
/** Before a Mac lets a browser listen for the first time, it asks people, who may have to be fetched. */
const QUESTION_PATIENCE_MS = 120_000;

type LiveInputInterruption = 'track-ended' | 'track-muted-timeout' | 'audio-context-interrupted';

/** The platform's types don't know yet that it counts what it has heard; nor does each browser. */
type CountedTrack = MediaStreamTrack & { readonly stats?: { readonly totalFrames: number } };

/** The stream of one device, as long as it runs into the analysis. */
interface Capture {
  readonly stream: MediaStream;
  readonly node: MediaStreamAudioSourceNode;
  readonly deviceId: string | null;
  readonly deviceKind: LiveInputDeviceKind;
  readonly label: string;
  /** Ends the listeners on its track. */
  readonly unwatch: AbortController;
}

const readTrack = (stream: MediaStream | undefined) => stream?.getAudioTracks()[0] ?? null;

/** Browsers say yes to new processing on a running track without a change to it, so its word is checked. */
async function applyToTrack(track: MediaStreamTrack, target: LiveInputCaptureSettings): Promise<boolean> {
  if (typeof track.applyConstraints !== 'function') return false;
  await track.applyConstraints({ ...target });
  return areLiveInputCaptureSettingsEqual(track.getSettings() as Partial<LiveInputCaptureSettings>, target);
}

/**
 * Captures input devices for the analysis alone: what they hear never reaches the speakers. A capture that
 * the platform interrupts ends as an error with its reason; starting again is up to whoever asked for it.
 */
export function createDeviceCapture({
  output,
  source,
  analysis,
  pausePlayback,
  releaseNative,
}: {
  readonly output: AudioOutput;
  readonly source: SourceTracker;
  readonly analysis: PcmAnalysis;
  readonly pausePlayback: () => void;
  /** Ends what is captured outside the page. */
  readonly releaseNative: () => Promise<unknown>;
}) {
  let capture: Capture | null = null;
  let selection: LiveInputSelection | null = null;
  let requestedSettings = normalizeLiveInputCaptureSettings();
  let appliedSettings = requestedSettings;
  let settling: Promise<void> | null = null;
  /** The start that took the place of a running capture, since its track would not take new settings. */
  let successor: { readonly of: number; readonly started: Promise<boolean> } | null = null;
  let analysisSettings = normalizeLiveInputAnalysisSettings();
  let calibrationVersion = 0;
  /** How often another device has taken the place of one that was open, and whose captures are opened again for it. */
  let replacements = 0;
  const replaced = new WeakSet<Capture>();
  let lastInterruption: LiveInputInterruptionDiagnostics | null = null;
  let contextTimer: ReturnType<typeof setTimeout> | undefined;
  /** Nobody asks any more whether this page may listen. */
  let isAllowed = false;
  const findAgain = createDeviceFinder();

  const isLiveSession = (sessionId: number) =>
    source.read().kind === 'live' && source.read().sessionId === sessionId;

  function clear({ stopTracks = true } = {}): void {
    clearTimeout(contextTimer);
    capture?.unwatch.abort();
    if (stopTracks) stopStream(capture?.stream);
    settling = null;
    disconnectNode(capture?.node);
    capture = null;
  }

  function interrupt(reason: LiveInputInterruption): void {
    const session = source.read();
    if (session.kind !== 'live') return;
    lastInterruption = {
      reason,
      sessionId: session.sessionId,
      deviceId: capture?.deviceId ?? null,
      deviceLabel: capture?.label ?? '',
      liveInputDeviceKind: capture?.deviceKind ?? null,
      audioContextState: output.readContext()?.state ?? output.readState(),
      trackMuted: readTrack(capture?.stream)?.muted === true,
      atWallTimeMs: readTimingClock(),
    };
    clear({ stopTracks: reason !== 'track-ended' });
    source.report('live-error', { reason });
  }

  /** Not every loss is told: a track may be muted for good, and a driver or the browser's audio process may hang. */
  function watch(track: CountedTrack, sessionId: number, signal: AbortSignal): void {
    const lose = (reason: LiveInputInterruption) => isLiveSession(sessionId) && interrupt(reason);
    track.addEventListener('ended', () => lose('track-ended'), { signal });
    let frames: number | undefined;
    let silentSinceMs: number | null = null;
    const looking = setInterval(() => {
      // Some take their time for the first ones.
      const heardFrames = track.stats?.totalFrames || undefined;
      const isSilent = track.muted || (heardFrames !== undefined && heardFrames === frames);
      frames = heardFrames;
      silentSinceMs = isSilent ? (silentSinceMs ?? performance.now()) : null;
      const graceMs = track.muted ? INTERRUPTION_GRACE_MS : STANDSTILL_MS;
      if (silentSinceMs !== null && performance.now() - silentSinceMs >= graceMs) lose('track-muted-timeout');
    }, LOOK_MS);
    signal.addEventListener('abort', () => clearInterval(looking));
  }

  function install(
    stream: MediaStream,
    deviceId: string | null,
    deviceKind: LiveInputDeviceKind,
    settings: LiveInputCaptureSettings,
    sessionId: number,
  ): void {
    const node = output.ensureContext().createMediaStreamSource(stream);
    const track = readTrack(stream);
    node.connect(analysis.ensureBus());
    clear();
    const label = normalizeAudioDeviceLabel(track?.label);
    capture = { stream, node, deviceId, deviceKind, label, unwatch: new AbortController() };
    selection = normalizeLiveInputSelection({ type: 'device', deviceId, deviceKind, label });
    lastInterruption = null;
    if (track) watch(track, sessionId, capture.unwatch.signal);
    appliedSettings = settings;
    source.report('live-active', { capture: selection });
    if (deviceKind === 'live') calibrationVersion += 1;
  }

  /** False when nobody wants the device any more once it is there. */
  async function openDevice(
    deviceId: string | null,
    deviceKind: LiveInputDeviceKind,
    sessionId: number,
    isWanted: () => boolean,
  ): Promise<boolean> {
    for (;;) {
      const settings = requestedSettings;
      const before = replacements;
      const constraints = buildLiveInputConstraints(deviceKind, deviceId, settings);
      const stream = await navigator.mediaDevices.getUserMedia(constraints as MediaStreamConstraints);
      isAllowed = true;
      // While the device was being opened, another may have taken its place, or the settings have changed: once more.
      const isSettled =
        (before === replacements || isDefaultAudioInputDeviceId(deviceId)) &&
        (deviceKind === 'system' || areLiveInputCaptureSettingsEqual(settings, requestedSettings));
      const isInstalling = isSettled && isWanted();
      try {
        if (isInstalling) install(stream, deviceId, deviceKind, settings, sessionId);
      } finally {
        if (capture?.stream !== stream) stopStream(stream);
      }
      if (isInstalling || !isWanted()) return isInstalling;
    }
  }

  /**
   * A sound server on Linux has put another device in the place of one that was open, as it does when people prefer a new
   * one; the shell tells of it. That is right for the default device. One that was chosen is opened again, and nothing is
   * heard until then.
   */
  async function regain(): Promise<void> {
    replacements += 1;
    const lost = capture;
    if (!lost || replaced.has(lost) || isDefaultAudioInputDeviceId(lost.deviceId)) return;
    replaced.add(lost);
    disconnectNode(lost.node);
    const isWanted = () => capture === lost;
    const giveUp = () => {
      if (!isWanted()) return;
      stopStream(lost.stream);
      interrupt('track-ended');
    };
    const timer = setTimeout(giveUp, OPENING_PATIENCE_MS);
    await openDevice(lost.deviceId, lost.deviceKind, source.read().sessionId, isWanted).catch(giveUp);
    clearTimeout(timer);
  }

  async function findDevice(deviceId: string | null, deviceLabel: string | null): Promise<string | null> {
    if (deviceId === null || isDefaultAudioInputDeviceId(deviceId)) return deviceId;
    try {
      const devices = await navigator.mediaDevices.enumerateDevices();
      const inputs = devices.filter(({ kind }) => kind === 'audioinput');
      return findAgain(inputs, deviceId, deviceLabel) ?? deviceId;
    } catch {
      return deviceId;
    }
  }

  function fail(request: SourceRequest, error: unknown): void {
    if (!source.isCurrent(request)) return;
    clear();
    source.report('live-error', { reason: error instanceof Error ? error.message : 'capture-error' });
  }

  async function open(
    request: SourceRequest,
    deviceId: string | null,
    deviceKind: LiveInputDeviceKind,
    deviceLabel: string | null,
  ): Promise<boolean> {
    await releaseNative();
    if (!source.isCurrent(request)) return false;
    const foundId = await findDevice(deviceId, deviceLabel);
    if (!source.isCurrent(request)) return false;

    const isWanted = () => source.isCurrent(request);
    try {
      if (!(await openDevice(foundId, deviceKind, request.sessionId, isWanted))) return false;
    } catch (error) {
      if (!isWanted()) return false;
      fail(request, error);
      throw error;
    }

    // Nobody has to hear anything for a capture, so a context that stays suspended is no failure of its own.
    if (!output.isRunning()) output.resume('start-mic-record').catch(() => {});
    if (analysis.readConsumer()) await analysis.prepare();
    // New settings may have replaced the capture while its analysis was being prepared; then that one counts.
    if (successor?.of === request.sessionId) return successor.started;
    if (!isLiveSession(request.sessionId) || source.read().phase !== 'active') return false;
    analysis.begin(UNHURRIED_FRAMES);
    return true;
  }

  async function start(
    deviceId: string | null = null,
    deviceKind: LiveInputDeviceKind = 'live',
    deviceLabel: string | null = null,
  ): Promise<boolean> {
    if (!navigator.mediaDevices?.getUserMedia)
      throw new Error('Capturing an input device is not supported here');
    // The same listener counts only once.
    navigator.mediaDevices.addEventListener('inputreplaced', regain);
    pausePlayback();
    const request = source.begin('live-starting', 'starting');
    const silence = createDeferred<never>();
    // Also when the session has ended meanwhile: whoever waits for the device would wait for ever.
    const giveUp = () => {
      const error = createCaptureError('device-unresponsive');
      fail(request, error);
      silence.reject(error);
    };
    const mayBeAsked = !isAllowed && detectClientPlatform(navigator) === 'macos';
    const timer = setTimeout(giveUp, mayBeAsked ? QUESTION_PATIENCE_MS : OPENING_PATIENCE_MS);
    try {
      const opening = open(request, deviceId, normalizeLiveInputDeviceKind(deviceKind), deviceLabel);
      return await Promise.race([opening, silence.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  function stop(): void {
    const { kind, sessionId } = source.read();
    clear();
    if (kind === 'live') source.report('live-stopped', { sessionId, reason: 'stopped' });
  }

  /** Brings the running capture to the settings that were asked for last. */
  async function settle(): Promise<void> {
    const target = requestedSettings;
    const running = capture;
    const track = readTrack(running?.stream);
    if (running && track && running.deviceKind !== 'system' && !(await applyToTrack(track, target))) {
      if (capture !== running) return;
      const { sessionId } = source.read();
      stop();
      successor = { of: sessionId, started: start(running.deviceId, running.deviceKind) };
      await successor.started;
      return;
    }
    appliedSettings = target;
  }

  /** One step at a time, until the capture runs with the settings that were asked for last. */
  async function converge(): Promise<void> {
    while (capture?.stream.active && !areLiveInputCaptureSettingsEqual(appliedSettings, requestedSettings)) {
      if (settling) {
        await settling;
        continue;
      }
      const running = settle();
      settling = running;
      try {
        await running;
      } finally {
        if (settling === running) settling = null;
      }
    }
  }

  async function setSettings(settings: Partial<LiveInputCaptureSettings>): Promise<LiveInputCaptureSettings> {
    const next = normalizeLiveInputCaptureSettings(settings);
    if (!areLiveInputCaptureSettingsEqual(next, requestedSettings)) {
      requestedSettings = next;
      await converge();
    }
    return cloneLiveInputCaptureSettings(requestedSettings);
  }

  function setAnalysisSettings(settings: Partial<LiveInputAnalysisSettings>): LiveInputAnalysisSettings {
    const next = normalizeLiveInputAnalysisSettings(settings, analysisSettings);
    if (!areLiveInputAnalysisSettingsEqual(next, analysisSettings)) {
      analysisSettings = next;
      if (capture?.stream.active && capture.deviceKind === 'live') calibrationVersion += 1;
    }
    return next;
  }

  /** A context that stops for good ends the capture; one that is only suspended gets a moment to come back. */
  function followContextState(state: AudioContextStateName): void {
    const session = source.read();
    if (session.kind !== 'live') return;
    clearTimeout(contextTimer);
    if (state === 'closed' || state === 'interrupted') interrupt('audio-context-interrupted');
    else if (state === 'suspended')
      contextTimer = setTimeout(() => {
        if (isLiveSession(session.sessionId)) interrupt('audio-context-interrupted');
      }, INTERRUPTION_GRACE_MS);
  }

  return {
    start,
    stop,
    clear,
    setSettings,
    setAnalysisSettings,
    followContextState,
    read: () => capture,
    readTrack: () => readTrack(capture?.stream),
    readSelection: () => selection,
    readSettings: () => cloneLiveInputCaptureSettings(requestedSettings),
    readAnalysisSettings: () => normalizeLiveInputAnalysisSettings(analysisSettings),
    readCalibrationVersion: () => calibrationVersion,
    readLastInterruption: () => lastInterruption,
    readResolvedAnalysisClass: (liveInputDeviceKind: LiveInputDeviceKind | null) =>
      resolveLiveInputAnalysisClass({
        liveInputDeviceKind,
        selectedDeviceId: capture?.deviceId,
        selectedDeviceLabel: capture?.label,
        analysisClass: analysisSettings.analysisClass,
        overrides: analysisSettings.overrides,
      }),
  };
}
