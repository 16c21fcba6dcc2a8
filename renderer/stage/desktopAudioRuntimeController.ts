/*
 * Keeps the chosen device and the renderer's runtime status beside an audio session, and turns
 * requests into calls on that session. Starts, stops and device changes draw numbers from one
 * counter; a start that finds the counter moved on after an await resolves to null and tells
 * nobody. Changes of capture settings have a counter of their own. Snapshots are built afresh from
 * the session's state, with the choice laid over it, and go to the listeners.
 */
import {
  type LiveInputAnalysisSettings,
  type LiveInputCaptureSettings,
  type LiveInputDeviceKind,
  type LiveInputRuntimeStatus,
  type NativeLiveInputSelection,
  normalizeLiveInputRuntimeStatus,
} from '#engine';
import { createCaptureError } from '#shared';
import { getAudioSession } from '../audio/getAudioSession';
import type { AudioSession } from '../audio/session/audioSession';
import type { AudioSessionStatus, AudioTransportState } from '../audio/session/audioSessionStatus';

/** The stage's live input at one moment: what was chosen, and how it runs. */
export interface AudioRuntimeSnapshot {
  readonly selectedDeviceId: string | null;
  readonly selectedDeviceLabel: string;
  readonly liveInputKind: LiveInputDeviceKind;
  /** The session's own status, but with the device under the name by which it was chosen. */
  readonly status: AudioSessionStatus;
  readonly transportState: AudioTransportState;
  readonly liveInputAnalysisSettings: LiveInputAnalysisSettings;
  readonly liveInputRuntimeStatus: LiveInputRuntimeStatus;
}

/** A live source with the settings to hear it with; what is left out stays as it is. */
export interface LiveInputRequest {
  /** An application, or the whole system; everything else is a device. */
  readonly selection?: NativeLiveInputSelection | null;
  readonly deviceId?: string | null;
  readonly deviceLabel?: string | null;
  readonly liveInputKind?: string | null;
  readonly liveInputSettings?: Partial<LiveInputCaptureSettings> | null;
  readonly liveInputAnalysisSettings?: Partial<LiveInputAnalysisSettings> | null;
}

/**
 * Carries out what the stage is told about its live input. Of several requests the latest wins: one that was overtaken
 * resolves to null, whatever became of it.
 */
export interface DesktopAudioRuntimeController {
  /** Null as well when the session refused the source. */
  startLiveInput(request?: LiveInputRequest): Promise<AudioRuntimeSnapshot | null>;
  stopLiveInput(): Promise<AudioRuntimeSnapshot>;
  /** Restarts what runs, unless told not to. */
  setLiveInputDevice(
    request: LiveInputRequest & { readonly restartActive?: boolean },
  ): Promise<AudioRuntimeSnapshot | null>;
  setLiveInputAnalysisSettings(settings?: Partial<LiveInputAnalysisSettings>): AudioRuntimeSnapshot;
  setLiveInputSettings(settings?: Partial<LiveInputCaptureSettings>): Promise<AudioRuntimeSnapshot | null>;
  getSnapshot(): AudioRuntimeSnapshot;
  /** Calls the listener at once, and with every change. */
  subscribe(listener: (snapshot: AudioRuntimeSnapshot) => void): () => void;
  /** What the stage's renderer sees of the live input. */
  setLiveInputRuntimeStatus(status?: Partial<LiveInputRuntimeStatus> | null): AudioRuntimeSnapshot;
  dispose(): void;
}

/**
 * An empty id becomes null, so that getSnapshot can fall back with ?? to the device that the
 * session reports.
 */
const normalizeSelectedDeviceId = (id: unknown) => (typeof id === 'string' && id !== '' ? id : null);
const normalizeSelectedDeviceLabel = (label: unknown) => (typeof label === 'string' ? label.trim() : '');
const normalizeLiveInputKind = (kind: unknown): LiveInputDeviceKind => (kind === 'live' ? kind : 'system');

export function createDesktopAudioRuntimeController({
  audioSession = getAudioSession(),
}: {
  readonly audioSession?: AudioSession;
} = {}): DesktopAudioRuntimeController {
  const listeners = new Set<(snapshot: AudioRuntimeSnapshot) => void>();
  const initial = audioSession.getStatus();
  let deviceId = normalizeSelectedDeviceId(initial.selectedLiveInputDeviceId);
  let deviceLabel = normalizeSelectedDeviceLabel(initial.selectedLiveInputDeviceLabel);
  let kind = normalizeLiveInputKind(initial.liveInputDeviceKind);
  let runtimeStatus = normalizeLiveInputRuntimeStatus();
  // The number of the latest start. Stops, device changes and dispose raise it too, which is how
  // they overtake a start that is still waiting.
  let starts = 0;
  // The number of the start that is still under way, or null. It covers the time in which the
  // session may not yet report an active input.
  let startInProgress: number | null = null;
  // Numbers the changes of capture settings, including those that come with a start, so that just
  // the latest one reports its outcome.
  let settingsCalls = 0;

  function getSnapshot(): AudioRuntimeSnapshot {
    const status = audioSession.getStatus();
    const selectedDeviceId = deviceId ?? status.selectedLiveInputDeviceId;
    const selectedDeviceLabel = deviceLabel || status.selectedLiveInputDeviceLabel;
    return {
      selectedDeviceId,
      selectedDeviceLabel,
      liveInputKind: kind,
      status: {
        ...status,
        selectedLiveInputDeviceId: selectedDeviceId,
        selectedLiveInputDeviceLabel: selectedDeviceLabel,
      },
      transportState: audioSession.getTransportState(),
      liveInputAnalysisSettings: audioSession.getLiveInputAnalysisSettings(),
      liveInputRuntimeStatus: {
        ...runtimeStatus,
        selectedDeviceId: runtimeStatus.selectedDeviceId ?? selectedDeviceId,
        selectedDeviceLabel: runtimeStatus.selectedDeviceLabel || selectedDeviceLabel,
      },
    };
  }

  function notify(): AudioRuntimeSnapshot {
    const snapshot = getSnapshot();
    // The copy keeps this round stable when a listener subscribes or unsubscribes while it is
    // being told.
    for (const listener of [...listeners]) listener(snapshot);
    return snapshot;
  }

  // Overwrites all three values together: a missing id becomes null, a missing label empty and a
  // missing kind 'system'. Whoever wants to keep a value has to pass it in.
  function choose(device: Pick<LiveInputRequest, 'deviceId' | 'deviceLabel' | 'liveInputKind'>) {
    deviceId = normalizeSelectedDeviceId(device.deviceId);
    deviceLabel = normalizeSelectedDeviceLabel(device.deviceLabel);
    kind = normalizeLiveInputKind(device.liveInputKind);
  }

  function supersedeStart(): number {
    startInProgress = null;
    return ++starts;
  }

  async function startLiveInput({
    selection = null,
    liveInputSettings,
    liveInputAnalysisSettings,
    ...device
  }: LiveInputRequest = {}): Promise<AudioRuntimeSnapshot | null> {
    const start = supersedeStart();
    startInProgress = start;
    // The present choice comes first and the request over it: a field absent from the request
    // keeps its value, while one that is there but null or undefined clears it.
    choose({ deviceId, deviceLabel, liveInputKind: kind, ...device });
    try {
      // The default device has an id of its own. Without any nothing is chosen, and a session would take the default one.
      if (!selection && deviceId === null) throw createCaptureError('device-missing');
      if (liveInputAnalysisSettings) audioSession.setLiveInputAnalysisSettings(liveInputAnalysisSettings);
      if (liveInputSettings) {
        // Raising the count makes a setLiveInputSettings call that is still waiting resolve to
        // null, since these settings come after its own.
        settingsCalls += 1;
        await audioSession.setLiveInputSettings(liveInputSettings);
        // A stop may have come during the await. Without this check the source would be opened
        // after it.
        if (start !== starts) return null;
      }
      const started = selection
        ? await audioSession.startLiveInput(selection)
        : await audioSession.startLiveInputStream(deviceId, kind, deviceLabel);
      return started && start === starts ? notify() : null;
    } catch (error) {
      // An overtaken start keeps its failure to itself, as the caller's later request has replaced
      // it.
      if (start !== starts) return null;
      throw error;
    } finally {
      // A start clears its own number alone. If start 1 ends after start 2 has begun, the 2 must
      // stay, or setLiveInputDevice would take the input for idle.
      if (startInProgress === start) startInProgress = null;
    }
  }

  return {
    startLiveInput,
    async stopLiveInput() {
      supersedeStart();
      // The session is told to stop before the snapshot is taken, but listeners hear of it without
      // waiting for the stop to finish. The caller gets that same snapshot afterwards, or the
      // session's error.
      const stopping = audioSession.stopLiveInputStream();
      const snapshot = notify();
      await stopping;
      return snapshot;
    },
    async setLiveInputDevice({ restartActive = true, ...request }) {
      // Must be read before anything supersedes the start, which sets startInProgress to null. A
      // device chosen while another is still opening therefore counts as a change of a running
      // input and restarts it.
      const isRunning = audioSession.getStatus().isLiveInputActive || startInProgress !== null;
      choose({ liveInputKind: kind, ...request });
      if (restartActive && isRunning) {
        return startLiveInput({ ...request, deviceId, deviceLabel, liveInputKind: kind });
      }
      // A start still under way was meant for the former choice, so it is overtaken here even
      // though no new one follows.
      supersedeStart();
      const { liveInputAnalysisSettings } = request;
      if (liveInputAnalysisSettings) audioSession.setLiveInputAnalysisSettings(liveInputAnalysisSettings);
      return notify();
    },
    setLiveInputAnalysisSettings(settings = {}) {
      audioSession.setLiveInputAnalysisSettings(settings);
      return notify();
    },
    async setLiveInputSettings(settings = {}) {
      const call = ++settingsCalls;
      try {
        await audioSession.setLiveInputSettings(settings);
      } catch (error) {
        // Of two overlapping calls, the first resolves to null even if it failed; the second one
        // notifies or throws.
        if (call === settingsCalls) throw error;
      }
      return call === settingsCalls ? notify() : null;
    },
    getSnapshot,
    subscribe(listener) {
      if (typeof listener !== 'function') return () => {};
      listeners.add(listener);
      listener(getSnapshot());
      return () => {
        listeners.delete(listener);
      };
    },
    setLiveInputRuntimeStatus(status) {
      runtimeStatus = normalizeLiveInputRuntimeStatus(status);
      return notify();
    },
    dispose() {
      // Raising both counters makes starts and settings changes that are still waiting resolve to
      // null. The stop isn't awaited, so its failure is swallowed here rather than left as an
      // unhandled rejection.
      supersedeStart();
      settingsCalls += 1;
      listeners.clear();
      runtimeStatus = normalizeLiveInputRuntimeStatus();
      void audioSession.stopLiveInputStream().catch(() => {});
    },
  };
}
