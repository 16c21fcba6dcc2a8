/*
 * Installs an in-memory desktop bridge on the global object and returns its operations together
 * with a handle for steering it. Config, counts and MIDI status live on that handle, and each
 * status is built afresh from them. Configuring or reporting MIDI status ends in `tell`, which
 * hands every status listener its own snapshot. A test that writes to the handle directly has to
 * call `tell` itself before subscribers hear of it.
 */
import { vi } from 'vitest';
import {
  type DesktopApi,
  normalizeParameterAutomationConfig,
  type ParameterAutomationCommand,
  type ParameterAutomationConfigPatch,
  type ParameterAutomationMidiStatus,
  type ParameterAutomationOperations,
  type ParameterAutomationStatus,
} from '#shared';

type ClipboardReply = Awaited<ReturnType<DesktopApi['clipboard']['writeText']>>;

/** A main process behind the test's page that merges, stores and tells as the real one does, and opens nothing. */
export function installTestAutomation(settings: ParameterAutomationConfigPatch = {}, answerMs = 0) {
  const listeners = {
    commands: new Set<(commands: readonly ParameterAutomationCommand[]) => void>(),
    status: new Set<(status: ParameterAutomationStatus) => void>(),
  };
  const subscribeTo =
    <Listener>(set: Set<Listener>) =>
    (listener: Listener) => {
      set.add(listener);
      // Takes exactly this listener out again. A Set holds a function once, so subscribing the
      // same one twice still means one call per message.
      return () => void set.delete(listener);
    };
  const automation = {
    config: normalizeParameterAutomationConfig(settings),
    /** What a real one would find out: laid over the status. */
    state: {} as Record<string, Record<string, unknown>>,
    counts: { acceptedCommandCount: 0, rejectedCommandCount: 0, lastRejectionReason: null as string | null },
    midi: null as ParameterAutomationMidiStatus | null,
    clipboard: vi.fn(async (_text: string): Promise<ClipboardReply> => ({ ok: true })),
    readStatus(): ParameterAutomationStatus {
      const { config, state, midi, counts } = automation;
      const { enabled, listenPort } = config.osc;
      // Later spreads win: a listen port of 9000 gives a query port of 9001, but a `query` in
      // `state.osc` replaces that whole object, not just its port.
      const osc = {
        state: enabled ? 'ready' : 'disabled',
        publicHost: '',
        output: {},
        query: { listenPort: listenPort + 1, advertise: {} },
        ...state.osc,
      };
      // The clone cuts the snapshot off from the live config, so a caller that changes its copy
      // cannot alter later answers.
      return structuredClone({
        config,
        ...counts,
        osc,
        midi: { state: 'disabled', inputCount: 0, inputs: [], outputs: [], ...midi, ...state.midi },
      }) as unknown as ParameterAutomationStatus;
    },
    tell() {
      for (const listener of listeners.status) listener(automation.readStatus());
    },
    send(...commands: ParameterAutomationCommand[]) {
      for (const listener of listeners.commands) listener(commands);
    },
  };
  const operations = {
    getStatus: async () => automation.readStatus(),
    getConfig: async () => structuredClone(automation.config),
    configure: vi.fn(async (change: ParameterAutomationConfigPatch) => {
      // Even 0 ms means a later timer task. The config is read after the wait, so overlapping
      // changes build on one another.
      await new Promise((resolve) => setTimeout(resolve, answerMs));
      automation.config = normalizeParameterAutomationConfig(change, automation.config);
      automation.tell();
      return automation.readStatus();
    }),
    subscribeCommands: subscribeTo(listeners.commands),
    subscribeStatus: subscribeTo(listeners.status),
    reportMidiStatus(status: ParameterAutomationMidiStatus) {
      automation.midi = structuredClone(status);
      automation.tell();
    },
    reportControllerValues: vi.fn(),
  } satisfies ParameterAutomationOperations;
  globalThis.desktopApi = {
    parameterAutomation: operations,
    clipboard: { writeText: automation.clipboard },
  } as unknown as DesktopApi;
  return { ...operations, automation };
}
