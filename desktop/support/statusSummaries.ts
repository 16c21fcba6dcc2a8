/*
 * Reduces the statuses of the output, the updater and the parameter automation to short, plain
 * values for a report. Small readers check a value's type at run time and turn what doesn't fit
 * into null, so an odd value costs its own field and not the whole summary. Texts are cut to a
 * length here but not redacted, which is left to whoever sends or shows the result.
 */
import { isRecord } from '#engine';
import type {
  DesktopUpdateStatus,
  OutputHistorySample,
  OutputStatus,
  ParameterAutomationStatus,
  SupportOutputSummary,
} from '#shared';

// Of each status only what helps to understand a report, in the names that servers know.

/** A text of at most so many characters; null when there is none. */
export function safeText(value: unknown, mostCharacters = 180): string | null {
  // An empty text counts as none, so callers can fall back with `??`. A longer one is cut:
  // 'abcdef' with a limit of 4 gives 'abcd'.
  return typeof value === 'string' && value ? value.slice(0, mostCharacters) : null;
}

function safeNumber(value: unknown): number | null {
  // Number.isFinite converts nothing, so the text '60' becomes null just as NaN and Infinity do,
  // while 0 stays 0.
  return Number.isFinite(value) ? (value as number) : null;
}

/**
 * Null keeps "not known" apart from false.
 */
const safeBoolean = (value: unknown) => (typeof value === 'boolean' ? value : null);
/**
 * An empty record in place of anything else lets fields be read without a check; they are
 * undefined then and end as null.
 */
const recordOf = (value: unknown) => (isRecord(value) ? value : {});

function safeFrameSize(value: unknown) {
  // A missing side counts as 0, and both have to be above zero: 1920 by 0 gives null, and so does
  // a width alone.
  const { width, height } = recordOf(value);
  const [w, h] = [safeNumber(width) ?? 0, safeNumber(height) ?? 0];
  return w > 0 && h > 0 ? { width: w, height: h } : null;
}

/**
 * Frame size and error have several sources, and the first usable one wins, the status itself
 * before its runtime diagnostics. With an empty error, the failureReason 'timeout' and a runtime
 * error 'crash', recentError is 'timeout'.
 */
export function summarizeOutputStatus(status: OutputStatus | null): SupportOutputSummary | null {
  if (!status) return null;
  const runtime = recordOf(status.diagnostics?.runtime);
  const renderProfile = recordOf(runtime.renderProfile);
  return {
    phase: safeText(runtime.orchestrationPhase, 80),
    sink: safeText(status.enabledSinks?.[0], 80),
    profile: safeText(renderProfile.qualityPreset, 80),
    targetFps: safeNumber(renderProfile.targetFps),
    resolution: {
      preset: safeText(status.resolutionPreset, 80),
      frameSize: safeFrameSize(status.frameSize) ?? safeFrameSize(runtime.frameSize),
    },
    publishActive: status.publishActive === true,
    helper: {
      running: safeBoolean(status.helperRunning),
      connected: safeBoolean(status.runtimeConnected),
      status: safeText(runtime.runtimeKind, 80),
    },
    recentError:
      [status.error, status.failureReason, runtime.error, runtime.failureReason]
        .map((reason) => safeText(reason, 240))
        .find(Boolean) ?? null,
  };
}

/**
 * One entry of the output history. Spreading a null summary adds nothing, so without a status the
 * sample still has its time, its counters are null, and fields such as phase are absent.
 */
export function sampleOutputStatus(status: OutputStatus | null, at: number): OutputHistorySample {
  const runtime = recordOf(status?.diagnostics?.runtime);
  return {
    at,
    ...summarizeOutputStatus(status),
    sinkSessionId: safeText(runtime.sinkSessionId, 80),
    programCompletedCount: safeNumber(runtime.programCompletedCount),
    publishCount: safeNumber(runtime.publishCount),
    publishFps: safeNumber(runtime.publishFps),
    droppedPublishCount: safeNumber(runtime.droppedPublishCount),
  };
}

export function summarizeUpdateStatus(status: DesktopUpdateStatus | null) {
  return (
    status && {
      phase: safeText(status.phase, 80),
      configured: status.configured,
      provider: safeText(status.provider, 80),
      checkedAt: safeText(status.checkedAt, 80),
      lastStatus: safeText(status.phase, 80),
      availableVersion: safeText(status.update?.version, 80),
      lastError: safeText(status.error, 240),
    }
  );
}

/**
 * Takes the enabled flags from the configuration and the states and counts from the running parts.
 * Where both know something, advertising counts as on if either says so, and the running MIDI
 * input goes before the configured one. The nested osc and midi parts have to be there: reading a
 * status without them throws, which the support runtime turns into a null section.
 */
export function summarizeParameterAutomationStatus(status: ParameterAutomationStatus | null) {
  if (!status) return null;
  const { config, osc, midi } = status;
  const { query } = osc;
  const { advertise } = query;
  return {
    enabled: config.enabled,
    persistMode: safeText(config.persistMode, 40),
    maxDispatchHz: safeNumber(config.maxDispatchHz),
    osc: {
      enabled: config.osc.enabled,
      state: safeText(osc.state, 80),
      listenHost: safeText(osc.listenHost, 120),
      listenPort: safeNumber(osc.listenPort),
      publicHost: safeText(osc.publicHost, 120),
      advertiseOnLocalNetwork: osc.advertiseOnLocalNetwork || config.osc.advertiseOnLocalNetwork,
      query: {
        state: safeText(query.state, 80),
        listenHost: safeText(query.listenHost, 120),
        listenPort: safeNumber(query.listenPort),
        publicHost: safeText(query.publicHost, 120),
        lastError: safeText(query.lastErrorMessage, 240),
        advertise: {
          state: safeText(advertise.state, 80),
          serviceName: safeText(advertise.serviceName, 120),
          serviceType: safeText(advertise.serviceType, 80),
          fqdn: safeText(advertise.fqdn),
          lastError: safeText(advertise.lastErrorMessage, 240),
        },
      },
    },
    midi: {
      enabled: config.midi.enabled,
      state: safeText(midi.state, 80),
      selectedInputId: safeText(midi.selectedInputId ?? config.midi.selectedInputId, 120),
      portState: safeText(midi.portState, 80),
      connection: safeText(midi.connection, 80),
      inputCount: safeNumber(midi.inputCount),
      mappingCount: safeNumber(midi.mappingCount),
      lastErrorName: safeText(midi.lastErrorName, 120),
      lastError: safeText(midi.lastErrorMessage, 240),
    },
    acceptedCommandCount: safeNumber(status.acceptedCommandCount),
    rejectedCommandCount: safeNumber(status.rejectedCommandCount),
    lastRejectionReason: safeText(status.lastRejectionReason, 120),
    lastError: safeText(status.lastErrorMessage, 240),
  };
}
