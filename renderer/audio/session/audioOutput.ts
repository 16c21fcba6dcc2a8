import { clamp01, PCM_INPUT_SAMPLE_RATES, readErrorMessage } from '#engine';
import { disconnectNode, stopStream } from './audioGraph';
import { keepRunning } from './keepRunning';
import type { AudioContextStateName, ContextStateTransition, ResumeAttempt } from './playbackDiagnostics';
import { readTimingClock } from './timingClock';

const RAMP_SECONDS = 0.01;
const FADE_OUT_SECONDS = 0.06;
const FADE_OUT_WAIT_MS = 70;
/** What the analysis can work at; devices that run at another rate are converted by the platform. */
const FALLBACK_SAMPLE_RATE = 48000;

const isSupportedRate = (rate: number) => PCM_INPUT_SAMPLE_RATES.some((supported) => supported === rate);

function readContextConstructor(): typeof AudioContext | undefined {
  const page = globalThis as typeof globalThis & { webkitAudioContext?: typeof AudioContext };
  return page.AudioContext ?? page.webkitAudioContext;
}

function createContext(): AudioContext {
  const Context = readContextConstructor();
  if (!Context) throw new Error('Web Audio API not supported');
  const context = new Context();
  if (isSupportedRate(context.sampleRate)) return context;
  void context.close().catch(() => {});
  return new Context({ sampleRate: FALLBACK_SAMPLE_RATE });
}

/**
 * The page's audio context, made when it is first needed, and the one gain between everything that plays and
 * the speakers. Every change of volume is a short ramp, never a jump.
 */
export function createAudioOutput({
  onStateChange,
  onResumeAttempt,
}: {
  readonly onStateChange: (change: ContextStateTransition) => void;
  /** Called when an attempt begins, and again with how it went. */
  readonly onResumeAttempt: (attempt: ResumeAttempt) => void;
}) {
  let context: AudioContext | null = null;
  let state: AudioContextStateName = 'uninitialized';
  let gain: GainNode | null = null;
  let ramp: { readonly from: number; readonly to: number; readonly startedAt: number } | null = null;
  let volume = 1;
  let muted = false;

  const effectiveVolume = () => (muted ? 0 : volume);
  const readState = (): AudioContextStateName => context?.state ?? 'unknown';

  function followState(): void {
    const next = readState();
    if (next === state) return;
    const change = {
      from: state,
      to: next,
      atContextTimeSeconds: context?.currentTime ?? 0,
      atWallTimeMs: readTimingClock(),
    };
    state = next;
    onStateChange(change);
  }

  /** A page that is going away, or into the browser's cache, falls silent at once. */
  function silencePage(): void {
    if (context && gain) {
      gain.gain.cancelScheduledValues(0);
      gain.gain.setValueAtTime(0, context.currentTime);
      ramp = { from: 0, to: 0, startedAt: context.currentTime };
    }
    void context?.suspend().catch(() => {});
  }

  function ensureContext(): AudioContext {
    if (context) return context;
    context = createContext();
    addEventListener('pagehide', silencePage);
    state = readState();
    context.addEventListener('statechange', followState);
    keepRunning(context);
    return context;
  }

  function ensureGain(): GainNode {
    const owner = ensureContext();
    if (!gain) {
      gain = new GainNode(owner, { gain: effectiveVolume() });
      gain.connect(owner.destination);
      ramp = null;
    }
    return gain;
  }

  function applyVolume(): void {
    if (!context || !gain) return;
    const now = context.currentTime;
    const progress = ramp ? clamp01((now - ramp.startedAt) / RAMP_SECONDS) : 0;
    const from = ramp ? ramp.from + (ramp.to - ramp.from) * progress : gain.gain.value;
    const to = effectiveVolume();
    gain.gain.cancelScheduledValues(now);
    gain.gain.setValueAtTime(from, now);
    gain.gain.linearRampToValueAtTime(to, now + RAMP_SECONDS);
    ramp = { from, to, startedAt: now };
  }

  async function resume(reason: string): Promise<boolean> {
    const owner = context;
    if (!owner || owner.state === 'running') return false;
    const attempt: ResumeAttempt = {
      reason,
      attemptedAtContextTimeSeconds: owner.currentTime,
      attemptedAtWallTimeMs: readTimingClock(),
      previousAudioContextState: readState(),
    };
    onResumeAttempt(attempt);
    try {
      await owner.resume();
    } catch (error) {
      const errorMessage = readErrorMessage(error);
      onResumeAttempt({ ...attempt, succeeded: false, nextAudioContextState: readState(), errorMessage });
      throw error;
    }
    followState();
    const succeeded = readState() === 'running';
    onResumeAttempt({ ...attempt, succeeded, nextAudioContextState: readState() });
    return succeeded;
  }

  function createCaptureStream() {
    if (!readContextConstructor()) return null;
    const source = ensureGain();
    const owner = ensureContext();
    if (typeof owner.createMediaStreamDestination !== 'function') return null;
    const recorder = owner.createMediaStreamDestination();
    source.connect(recorder);
    return {
      stream: recorder.stream,
      stop() {
        disconnectNode(source, recorder);
        stopStream(recorder.stream);
      },
    };
  }

  /** Fades out what is heard, so that stopping it makes no click. */
  async function fadeOut(): Promise<void> {
    removeEventListener('pagehide', silencePage);
    if (!context || !gain || context.state !== 'running') return;
    const now = context.currentTime;
    gain.gain.cancelScheduledValues(now);
    gain.gain.setValueAtTime(gain.gain.value, now);
    gain.gain.linearRampToValueAtTime(0, now + FADE_OUT_SECONDS);
    await new Promise((resolve) => setTimeout(resolve, FADE_OUT_WAIT_MS));
  }

  /** Lets go of the context, which the next use makes anew; volume and mute stay. Answers how to close it. */
  function release(): () => Promise<void> {
    const released = context;
    disconnectNode(gain);
    released?.removeEventListener('statechange', followState);
    gain = null;
    ramp = null;
    context = null;
    state = 'closed';
    return async () => {
      try {
        await released?.close();
      } catch {
        // It is closed already.
      }
    };
  }

  return {
    readContext: () => context,
    /** The state last heard of; "closed" between one context and the next. */
    readState: () => state,
    readTime: () => context?.currentTime ?? 0,
    isRunning: () => context?.state === 'running',
    readVolume: () => volume,
    isMuted: () => muted,
    ensureContext,
    ensureGain,
    applyVolume,
    setVolume(value: unknown): number {
      volume = clamp01(Number(value));
      applyVolume();
      return volume;
    },
    setMuted(value: unknown): boolean {
      muted = Boolean(value);
      applyVolume();
      return muted;
    },
    resume,
    createCaptureStream,
    fadeOut,
    release,
  };
}

export type AudioOutput = ReturnType<typeof createAudioOutput>;
