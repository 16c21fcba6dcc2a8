/*
 * Keeps the newest packet for each OSC address and sends the controller those that are news to it.
 * Values may be reported before there is a receiver: they wait in the packets map and go out once
 * followHostAddress finds an address. The receiver object also identifies a connection, so results
 * of sends to an earlier one are ignored. Results of sends and lookups both end up in one status,
 * whose changes of state or error message are announced.
 */
import { readErrorMessage } from '#engine';
import {
  createControllerFeedback,
  createPerformerAutomationOscOutputPacket,
  normalizeArgs,
  type OscMessage,
  type OscPacket,
  type OscState,
  type ParameterAutomationControllerValues,
  readArgValue,
  type Timers,
} from '#shared';
import { type FindAddress, followHostAddress } from './hostAddress';

/** Numbers this close are the same number after a trip as 32-bit floats. */
const OSC_OUTPUT_NUMBER_EPSILON = 0.00001;

const readValues = (args: unknown): readonly unknown[] => normalizeArgs(args).map(readArgValue);

/**
 * Compares by value after unwrapping, with tolerance for numbers only: 0.3 and 0.30000001 are the
 * same, 1 and true are not.
 */
function areSameArgs(leftArgs: unknown, rightArgs: unknown): boolean {
  const [left, right] = [readValues(leftArgs), readValues(rightArgs)];
  return (
    left.length === right.length &&
    left.every((value, index) => {
      const other = right[index];
      return typeof value === 'number' && typeof other === 'number'
        ? Math.abs(value - other) <= OSC_OUTPUT_NUMBER_EPSILON
        : value === other;
    })
  );
}

/** The way back to an OSC controller, which hears where the controls stand. */
interface OscControllerOutput {
  /** Whoever is there hears everything first; so does one that comes later, or moves to another address. */
  open(controller: { readonly host: string; readonly port: number }): void;
  close(nextState: OscState, lastErrorMessage?: string | null): void;
  /** Returns how many messages that took. */
  reportValues(values: ParameterAutomationControllerValues): number;
  isEcho(message: OscMessage): boolean;
  noteInput(message: OscMessage): void;
  getStatus(): {
    readonly state: OscState;
    readonly sentMessageCount: number;
    readonly lastErrorMessage: string | null;
  };
}

export function createOscControllerOutput({
  send,
  findAddress,
  onStatusChange,
  ...clock
}: Timers & {
  now(): number;
  /** Calls back with null once the message is out. */
  send(packet: OscPacket, address: string, port: number, onSent: (error: unknown) => void): void;
  findAddress?: FindAddress;
  onStatusChange(): void;
}): OscControllerOutput {
  const packets = new Map<string, OscPacket>();
  let status: ReturnType<OscControllerOutput['getStatus']> = {
    state: 'disabled',
    sentMessageCount: 0,
    lastErrorMessage: null,
  };
  let receiver: { readonly address: string; readonly port: number } | null = null;
  let stopFollowing = () => {};

  const feedback = createControllerFeedback<OscPacket>({
    ...clock,
    // Without a receiver there is nothing to tell, which also guarantees send below a receiver.
    readStates: () => (receiver ? packets : []),
    send(packet, path) {
      // Remembered for the callback, which may come after the receiver has changed. The check is
      // by identity, so even the same address opened again counts as another.
      const own = receiver!;
      send(packet, own.address, own.port, (error) => {
        // It was for a controller that has been replaced meanwhile.
        if (own !== receiver) return;
        // What failed to go out must not count as told, or the same value would not be sent again.
        if (error) feedback.forgetTold(path);
        else status = { ...status, sentMessageCount: status.sentMessageCount + 1 };
        enter(error ? 'error' : 'ready', error ? readErrorMessage(error) : null);
      });
    },
  });

  function enter(state: OscState, lastErrorMessage: string | null) {
    // A repeated success or an identical error announces nothing, so sentMessageCount can grow
    // without a call to onStatusChange.
    if (state === status.state && lastErrorMessage === status.lastErrorMessage) return;
    status = { ...status, state, lastErrorMessage };
    onStatusChange();
  }

  // Packets are kept, so the next receiver can be told the whole state.
  function close(nextState: OscState, lastErrorMessage: string | null = null) {
    stopFollowing();
    receiver = null;
    enter(nextState, lastErrorMessage);
  }

  return {
    close,
    open({ host, port }) {
      // Must come before followHostAddress, which calls onAddress at once for an IPv4 host;
      // closing later would remove the new receiver.
      close('ready');
      stopFollowing = followHostAddress({
        host,
        findAddress,
        // The order matters: tellNews reads the receiver, and what the former address was told
        // must be forgotten first for this one to hear everything.
        onAddress(address) {
          receiver = { address, port };
          enter('ready', null);
          feedback.forgetTold();
          feedback.tellNews();
        },
        onUnknown: (error) => enter('error', readErrorMessage(error)),
      });
    },
    // Values that yield no packet are skipped. The rest are stored even with no receiver.
    reportValues(values) {
      for (const [key, value] of Object.entries(values)) {
        const packet = createPerformerAutomationOscOutputPacket(key, value);
        if (packet) packets.set(packet.address, packet);
      }
      return feedback.tellNews();
    },
    isEcho: ({ address, args }) => feedback.isEcho(address, (packet) => areSameArgs(packet.args, args)),
    noteInput: ({ address }) => feedback.noteInput(address),
    getStatus: () => status,
  };
}
