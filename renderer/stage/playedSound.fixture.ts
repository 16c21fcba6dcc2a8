import type { AudioSession } from '../audio/session/audioSession';

export type PlayedSource = 'mic' | 'line' | 'system';

/** The sources of a computer, as they fare just now. */
export interface PlayedDevices {
  isFailing: boolean;
  slownessMs: number;
  /** A source has refused, or gone away by itself. */
  onFailure(): void;
  /** A stage opens a source, which it may have opened already. */
  onOpening(source: PlayedSource, isTwice: boolean): void;
}

/** The sound of a stage's page, without any. */
export function createPlayedSound(devices: PlayedDevices, wait: (longestMs: number) => Promise<void>) {
  let isGone = false;
  let latest = 0;
  let open: PlayedSource | null = null;
  /** It is open, or on its way. */
  let wanted: PlayedSource | null = null;
  let phase = 'ready';
  let terminalReason: string | null = null;
  let analysis = { analysisClass: 'auto', acousticIntent: 'ambient' };
  const listeners = new Set<() => void>();
  const change = (next: string, source: PlayedSource | null, reason: string | null = null) => {
    phase = next;
    open = source;
    terminalReason = reason;
    if (next !== 'starting') wanted = source;
    for (const listener of [...listeners]) listener();
  };
  async function start(source: PlayedSource) {
    if (isGone) return false;
    const own = ++latest;
    devices.onOpening(source, wanted === source);
    wanted = source;
    change('starting', null);
    await wait(devices.slownessMs);
    if (own !== latest) return false;
    if (devices.isFailing) {
      devices.onFailure();
      change('error', null, 'device-unavailable');
      throw new Error('In use elsewhere');
    }
    change('active', source);
    return true;
  }
  const session = {
    featureRuntime: { subscribeObservations: () => () => {}, readLatestFeatureModel: () => null },
    subscribeSource(listener: () => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    getStatus: () => ({
      sourceSession: { kind: 'live', phase, terminalReason },
      isLiveInputActive: open !== null,
      isPlaying: false,
      isPlaybackPaused: false,
      liveInputWaiting: false,
      selectedLiveInputDeviceId: null,
      selectedLiveInputDeviceLabel: '',
      liveInputDeviceKind: null,
    }),
    getTransportState: () => ({}),
    getLiveInputAnalysisSettings: () => analysis,
    setLiveInputAnalysisSettings: (settings: object) => (analysis = { ...analysis, ...settings }),
    setLiveInputSettings: () => wait(3),
    startLiveInput: () => start('system'),
    startLiveInputStream: (deviceId: PlayedSource) => start(deviceId),
    async stopLiveInputStream() {
      latest += 1;
      const wasNative = open === 'system';
      change('stopped', null);
      await wait(wasNative ? devices.slownessMs * 4 : 2);
    },
  } as unknown as AudioSession;
  return {
    session,
    readOpen: () => open,
    readAnalysis: () => analysis,
    /** The page has ended, whatever it still had in mind. */
    end: () => (isGone = true),
    lose() {
      if (!open) return;
      // A device comes back, another program's sound doesn't.
      if (open === 'system') devices.onFailure();
      change('error', null, 'track-ended');
    },
  };
}
