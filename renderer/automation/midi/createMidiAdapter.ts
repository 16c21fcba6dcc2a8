/*
 * Turns messages from the selected MIDI input into automation commands, and tells the selected
 * output where the controls stand. A control change passes the echo test, learning, mapping
 * lookup, pickup and normalization in that order, and each step may end its journey; a program
 * change goes straight to a preset recall. The settings, the status and the MIDI access are shared
 * by all the inner functions, which read them at the moment they run. Port work is queued, so
 * `configure`, `retry`, device events and `dispose` can't open and close ports at the same time.
 */
import { type ControlValue, clamp, type HsbColor } from '#engine';
import {
  createControllerFeedback,
  DEFAULT_PARAMETER_AUTOMATION_CONFIG,
  type MidiPortInfo,
  type MidiState,
  type ParameterAutomationCommand,
  type ParameterAutomationConfig,
  type ParameterAutomationControllerValues,
  type ParameterAutomationLearnTarget,
  type ParameterAutomationMidiMapping,
  type ParameterAutomationMidiStatus,
} from '#shared';
import { createMidiLearn, isMappedTo } from './midiLearn';
import { type MidiControlChange, type MidiProgramChange, parseMidiMessage } from './midiMessages';
import { createMidiPickup } from './midiPickup';
import { createMidiPortSlot, describeMidiError } from './midiPortSlot';
import {
  buildPresetRecallCommand,
  isPerformerActionKey,
  normalizePerformerMidiAutomationCommand,
  readMappedMidiValue,
} from './performerMidiCommands';

/** How the page's MIDI stands, with what only the page itself asks for. */
interface MidiRuntimeStatus extends ParameterAutomationMidiStatus {
  readonly lastAcceptedKey: string | null;
  /**
   * Stays until the next accepted command clears it. A knob that waits for pickup isn't a
   * rejection and leaves it alone.
   */
  readonly lastRejectionReason: string | null;
}

/** Plays the controls from MIDI devices, and tells the devices where the controls stand. */
export interface MidiAdapter {
  /** Resolves once the ports are as the settings want them. */
  configure(config: ParameterAutomationConfig): Promise<void>;
  /** Tries again to open what couldn't be opened. */
  retry(): Promise<void>;
  /** Takes a control change as if the selected input had sent it. */
  receiveMidi(message: {
    /**
     * Left out, it becomes the selected input. An explicit null stays null.
     */
    inputId?: string | null;
    /**
     * Left out, it is 1. Otherwise it is rounded and held within 1 to 16, so 0 becomes 1.
     */
    channel?: number;
    controller: number;
    value: number;
  }): void;
  /** Returns how many messages told the devices of it. */
  syncControllerValues(values: ParameterAutomationControllerValues): number;
  getStatus(): MidiRuntimeStatus;
  dispose(): Promise<void>;
}

export interface MidiAdapterOptions {
  /**
   * Asked when ports are first needed, and again after a failure. Once granted, the access is kept
   * for the adapter's life.
   */
  requestAccess?(): Promise<MIDIAccess>;
  publishCommand?(command: ParameterAutomationCommand): void;
  /** Called after every change, a thousand times a second while a knob turns. */
  publishStatus?(status: MidiRuntimeStatus): void;
  /**
   * The learned target is already off the adapter's own list when this is called. The mapping
   * isn't added here: it works only once `configure` brings it back.
   */
  publishLearnedMapping?(
    mapping: ParameterAutomationMidiMapping,
    context: { remainingLearnTargets: readonly ParameterAutomationLearnTarget[] },
  ): void;
  readControlValue?(key: string): ControlValue | undefined;
  now?(): number;
}

/**
 * Status byte for channel 1. The low four bits hold the channel minus 1, so channel 3 is sent as
 * 0xb2.
 */
const CONTROL_CHANGE = 0xb0;

/**
 * Shared by all adapters as their first status, so it must not be written to; `setStatus` builds a
 * new object instead.
 */
const DEFAULT_STATUS: MidiRuntimeStatus = {
  state: 'disabled',
  selectedInputId: null,
  portState: null,
  connection: null,
  inputCount: 0,
  inputs: [],
  outputState: 'disabled',
  selectedOutputId: null,
  outputCount: 0,
  outputs: [],
  mappingCount: 0,
  acceptedCommandCount: 0,
  rejectedCommandCount: 0,
  lastAcceptedKey: null,
  lastRejectionReason: null,
  lastErrorName: null,
  lastErrorMessage: null,
  outputErrorName: null,
  outputErrorMessage: null,
  pickupPendingKey: null,
};

/**
 * Throws instead of returning null, so that `connectPorts` reports a window without MIDI as an
 * error like any other.
 */
async function requestMidiAccess(): Promise<MIDIAccess> {
  if (typeof navigator.requestMIDIAccess !== 'function') {
    throw new Error('Web MIDI is unavailable in this window');
  }
  return navigator.requestMIDIAccess({ sysex: false });
}

const listPorts = (ports: ReadonlyMap<string, MIDIPort>): MidiPortInfo[] =>
  [...ports.values()].map(({ id, name, manufacturer }) => ({
    id,
    name: name || id,
    manufacturer: manufacturer || null,
  }));

/** What one knob is known by: pickup and feedback go by it, whichever input it came in at. */
const buildControlKey = ({ channel, controller }: { channel: number; controller: number }) =>
  `${channel}:${controller}`;

/**
 * Creating an adapter opens no port and asks for no permission. That begins with the first port
 * work.
 */
export function createMidiAdapter({
  requestAccess = requestMidiAccess,
  publishCommand = () => {},
  publishStatus = () => {},
  publishLearnedMapping = () => {},
  readControlValue = () => undefined,
  now = () => performance.now(),
}: MidiAdapterOptions = {}): MidiAdapter {
  let config = DEFAULT_PARAMETER_AUTOMATION_CONFIG;
  let status = DEFAULT_STATUS;
  let access: MIDIAccess | null = null;
  // Also counts up for messages that end up rejected, so the published numbers rise but may have
  // gaps.
  let sequence = 0;
  let disposed = false;
  /** Ports are opened and closed one after the other. */
  let portWork: Promise<void> = Promise.resolve();

  // The last known value for each control key, as `syncControllerValues` brought it. Feedback is
  // built from these, not from `readControlValue`.
  const controlValues = new Map<string, unknown>();
  const heldActions = new Set<string>();
  /** The colours that knobs have made, for as long as nobody else changes them. */
  const turnedColors = new Map<string, { readonly value: ControlValue; readonly parts: HsbColor }>();
  // The callbacks use `output`, which is declared further down, so they may run only after the
  // adapter is built.
  const feedback = createControllerFeedback({
    now,
    readStates: () => (output.held()?.connection === 'open' ? readMidiStates() : []),
    send: (bytes) => output.held()?.send(bytes),
  });
  const pickup = createMidiPickup({ now });
  const learn = createMidiLearn({ now });

  // Gates both directions, despite the name. Once it is false the selected ids read as null, and a
  // port that is still being opened is closed again by its slot.
  const ownsInput = () => !disposed && config.midi.enabled;
  const readInputId = () => (ownsInput() ? config.midi.selectedInputId : null);
  const readOutputId = () => (ownsInput() ? config.midi.selectedOutputId : null);

  // Selection and mapping count are taken from the settings each time, so an empty change is
  // enough to publish new settings. After disposal nothing is published.
  function setStatus(change: Partial<MidiRuntimeStatus>) {
    if (disposed) return;
    const { selectedInputId, selectedOutputId, mappings } = config.midi;
    status = { ...status, selectedInputId, selectedOutputId, mappingCount: mappings.length, ...change };
    publishStatus(status);
  }

  // ------------------------------------------------------------------------------------------- to the devices

  /** The control change for each knob, as if it stood where its control does. */
  function readMidiStates() {
    const states = new Map<string, number[]>();
    for (const mapping of config.midi.mappings) {
      const value = readMappedMidiValue(mapping, controlValues.get(mapping.key));
      if (value === null) continue;
      // Channel 3, controller 21 and value 64 give [0xb2, 21, 64] under "3:21". If two mappings
      // share a knob, the later one wins.
      states.set(buildControlKey(mapping), [CONTROL_CHANGE + mapping.channel - 1, mapping.controller, value]);
    }
    return states;
  }

  function tellEverything() {
    feedback.forgetTold();
    feedback.tellNews();
  }

  // ----------------------------------------------------------------------------------------- from the devices

  function accept(command: ParameterAutomationCommand) {
    // Published before it is counted: if the receiver throws, the status doesn't claim the
    // command.
    publishCommand(command);
    setStatus({
      acceptedCommandCount: status.acceptedCommandCount + 1,
      lastAcceptedKey: command.key,
      lastRejectionReason: null,
      pickupPendingKey: null,
    });
  }

  const nextCommandOptions = () => ({
    sequence: ++sequence,
    persistMode: config.persistMode,
    receivedAtMs: now(),
  });

  function handleProgramChange({ program }: MidiProgramChange) {
    // Devices count programs from 0, people count slots from 1.
    if (config.midi.presetProgramChange) accept(buildPresetRecallCommand(program + 1, nextCommandOptions()));
  }

  /** Whether the message is for learning, and for nothing else. */
  function isLearning(message: MidiControlChange): boolean {
    const { learnTargets, mappings } = config.midi;
    // Has to be called without targets too, because it remembers where each controller stands, and
    // movement is later measured against that.
    const outcome = learn.receive(message, learnTargets, mappings);
    if (outcome.kind !== 'learned') return outcome.kind === 'waiting';
    const remainingLearnTargets = learnTargets.slice(1);
    // Shortened at once, without waiting for the next `configure`, so the very next message
    // already counts for the next target.
    config = { ...config, midi: { ...config.midi, learnTargets: remainingLearnTargets } };
    publishLearnedMapping(outcome.mapping, { remainingLearnTargets });
    return true;
  }

  function mayTurn(mapping: ParameterAutomationMidiMapping, { value }: MidiControlChange): boolean {
    if (config.midi.takeoverMode !== 'pickup' || mapping.mode !== 'scalar') return true;
    // With the control at 64, a knob at 10 and then 30 is refused. At 70 it has crossed the value
    // (-34 before, 6 now) and takes over. Without a target there is nothing to meet, and the knob
    // may turn.
    const target = readMappedMidiValue(mapping, readControlValue(mapping.key));
    return target === null || pickup.accept(buildControlKey(mapping), value, target);
  }

  /** A button counts when it goes down, however often it says that it is. */
  function isPressed(source: string, value: unknown): boolean {
    // For true, true, false, true only the first and the last count. Anything but true releases
    // the button, so releases have to pass through here as well.
    const wasDown = heldActions.has(source);
    if (value === true) heldActions.add(source);
    else heldActions.delete(source);
    return value === true && !wasDown;
  }

  function handleControlChange(message: MidiControlChange) {
    const controlKey = buildControlKey(message);
    // A device may send back what it was just told. This comes first, so that an echo is neither
    // learned nor taken for a hand on the knob.
    if (feedback.isEcho(controlKey, ([, , value]) => value === message.value)) return;
    feedback.noteInput(controlKey);
    if (isLearning(message)) return;
    // The first match wins. Without a match, null goes on to normalization, which decides what
    // becomes of the message.
    const mapping = config.midi.mappings.find((candidate) => isMappedTo(candidate, message)) ?? null;
    if (mapping && !mayTurn(mapping, message)) {
      setStatus({ pickupPendingKey: mapping.key });
      return;
    }
    const currentValue = mapping?.mode === 'color' ? readControlValue(mapping.key) : undefined;
    const turned = mapping && turnedColors.get(mapping.key);
    // The remembered colour parts go along only while the live value is still the one they
    // produced. After a change from elsewhere they are left out.
    const result = normalizePerformerMidiAutomationCommand(mapping, message, {
      ...nextCommandOptions(),
      currentValue,
      ...(turned?.value === currentValue && { currentParts: turned?.parts }),
    });
    if (!result.ok) {
      setStatus({
        rejectedCommandCount: status.rejectedCommandCount + 1,
        lastRejectionReason: result.reason,
      });
      return;
    }
    const { command, parts } = result;
    if (parts) turnedColors.set(command.key, { value: command.value as ControlValue, parts });
    // Unlike the control key this includes the input, so the same button number on two devices is
    // held separately.
    const source = `${message.inputId}:${controlKey}`;
    if (!isPerformerActionKey(command.key) || isPressed(source, command.value)) accept(command);
  }

  // ------------------------------------------------------------------------------------------------ the ports

  function readPortLists() {
    const inputs = access ? listPorts(access.inputs) : [];
    const outputs = access ? listPorts(access.outputs) : [];
    return { inputs, inputCount: inputs.length, outputs, outputCount: outputs.length };
  }

  const input = createMidiPortSlot<MIDIInput>({
    readSelectedId: readInputId,
    stateWithoutSelection: 'permission-needed',
    tell(state, port, error) {
      setStatus({
        ...readPortLists(),
        state,
        portState: port?.state ?? null,
        connection: port?.connection ?? null,
        lastErrorName: error?.name ?? null,
        lastErrorMessage: error?.message ?? null,
      });
    },
    onHeld(port) {
      // Attached only once the slot holds the port, and taken off before the port is closed.
      port.onmidimessage = ({ data }) => {
        const message = data && parseMidiMessage(data, port.id);
        if (message?.type === 'controlchange') handleControlChange(message);
        else if (message) handleProgramChange(message);
      };
    },
    onReleased(port) {
      port.onmidimessage = null;
    },
  });

  // The slot already counts the port as held when `onHeld` runs, so the full state can be sent
  // right then, before 'ready' is told.
  const output = createMidiPortSlot<MIDIOutput>({
    readSelectedId: readOutputId,
    stateWithoutSelection: 'disabled',
    tell(state, _, error) {
      setStatus({
        ...readPortLists(),
        outputState: state,
        outputErrorName: error?.name ?? null,
        outputErrorMessage: error?.message ?? null,
      });
    },
    onHeld: tellEverything,
  });

  const releasePorts = () => Promise.all([input.release(), output.release()]);

  async function connectPorts() {
    if (disposed) return;
    const noError = { lastErrorName: null, lastErrorMessage: null };
    // The settings are read when the work's turn comes, not when it was queued, so an older
    // request also ends at the newest selection.
    if (!ownsInput()) {
      await releasePorts();
      setStatus({
        state: 'disabled',
        outputState: 'disabled',
        portState: null,
        connection: 'closed',
        ...noError,
      });
      return;
    }
    try {
      if (!access) {
        access = await requestAccess();
        access.onstatechange = handlePortChange;
      }
      // Whoever has switched MIDI off meanwhile has also asked for the ports to be closed.
      if (ownsInput()) await output.connect(access.outputs);
      // A port that fails to open is reported by its own slot without throwing, so a busy output
      // doesn't keep the input from connecting.
      if (ownsInput()) await input.connect(access.inputs);
    } catch (error) {
      await releasePorts();
      const { name, message } = describeMidiError(error);
      setStatus({
        state: 'error',
        outputState: readOutputId() === null ? 'disabled' : 'error',
        portState: null,
        connection: null,
        lastErrorName: name,
        lastErrorMessage: message,
      });
    }
  }

  function queuePortWork(work: () => Promise<unknown>): Promise<void> {
    portWork = portWork.then(async () => {
      await work();
    });
    return portWork;
  }

  /** Devices come and go. What already is as it should be stays untouched. */
  function handlePortChange({ port }: MIDIConnectionEvent) {
    if (!port || !ownsInput()) return;
    setStatus(readPortLists());
    const isOutput = port.type === 'output';
    const selectedId = isOutput ? readOutputId() : readInputId();
    const state: MidiState = isOutput ? status.outputState : status.state;
    // Events of other ports only refresh the lists. The exception is an input event while no input
    // is selected, which runs the connection again.
    if (selectedId !== port.id && (isOutput || selectedId !== null)) return;
    const hasGone = port.state === 'disconnected';
    const isBack = !hasGone && state === 'device-missing';
    // Opening a port raises an event too. Its connection is then 'open', so it doesn't match here
    // and can't start an endless round of reconnecting.
    const wasClosed = port.connection !== 'open' && state === 'ready';
    if (selectedId === null || hasGone || isBack || wasClosed) queuePortWork(connectPorts);
  }

  const readPortSignature = () => JSON.stringify([ownsInput(), readInputId(), readOutputId()]);
  const readMappingSignature = () => JSON.stringify([config.midi.mappings, config.midi.takeoverMode]);

  return {
    async configure(next) {
      // Has to be read before the settings are replaced. The signatures compare contents, so an
      // equal copy of the settings changes nothing.
      const before = {
        ports: readPortSignature(),
        mappings: readMappingSignature(),
        isLearning: config.midi.learnTargets.length > 0,
      };
      config = next;
      const willLearn = config.midi.learnTargets.length > 0;
      // Kept while one learning run goes from target to target, so a controller taken by movement
      // can't be taken again for the next.
      if (!willLearn || !before.isLearning) learn.reset();
      const mappingsChanged = before.mappings !== readMappingSignature();
      if (mappingsChanged) {
        pickup.reset();
        heldActions.clear();
      }
      // Nothing more is needed on this path: connecting publishes the status, and an output that
      // is held gets everything told again.
      if (before.ports !== readPortSignature()) return queuePortWork(connectPorts);
      setStatus({});
      if (mappingsChanged) tellEverything();
    },
    retry: () => queuePortWork(connectPorts),
    receiveMidi({ inputId = config.midi.selectedInputId, channel = 1, controller, value }) {
      const heldChannel = clamp(Math.round(channel), 1, 16);
      handleControlChange({ type: 'controlchange', inputId, channel: heldChannel, controller, value });
    },
    syncControllerValues(values) {
      for (const [key, value] of Object.entries(values)) {
        // A missing value doesn't erase the last known one.
        if (value !== undefined && value !== null) controlValues.set(key, value);
      }
      if (config.midi.takeoverMode === 'pickup') {
        for (const mapping of config.midi.mappings) {
          const target = readMappedMidiValue(mapping, controlValues.get(mapping.key));
          // A knob resting at 64 loses its control when the value goes to 90. One that moved
          // within the hold time keeps it, so the knob's own change coming back doesn't take it
          // away.
          if (target !== null) pickup.follow(buildControlKey(mapping), target);
        }
      }
      return feedback.tellNews();
    },
    getStatus: () => status,
    dispose() {
      // Set before the release is queued, so that port work already under way stops wanting its
      // ports.
      disposed = true;
      if (access) access.onstatechange = null;
      return queuePortWork(releasePorts);
    },
  };
}
