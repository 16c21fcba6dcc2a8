import {
  createEchoMemory,
  createPerformerAutomationOscOutputPacket,
  normalizeArgs,
  type OscMessage,
  type OscPacket,
  type ParameterAutomationControllerValues,
  readArgValue,
} from '#shared';

/** Numbers this close are the same number after a trip as 32-bit floats. */
export const OSC_OUTPUT_NUMBER_EPSILON = 0.00001;

type ArgValues = readonly unknown[];

const readValues = (args: unknown): ArgValues => normalizeArgs(args).map(readArgValue);

function areSameValues(left: ArgValues, right: ArgValues): boolean {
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

/** What an OSC controller has been told of the controls, so that it hears only news and its echoes move nothing. */
export function createControllerFeedback({
  now,
  send,
}: {
  now(): number;
  /** Calls back with null once the message is out. */
  send(packet: OscPacket, onSent: (error: unknown) => void): void;
}) {
  const packetByKey = new Map<string, OscPacket>();
  const echoes = createEchoMemory<ArgValues>({ now, isSame: areSameValues });
  let lastSentByAddress = new Map<string, string>();

  return {
    remember(values: ParameterAutomationControllerValues): void {
      for (const [key, value] of Object.entries(values)) {
        const packet = createPerformerAutomationOscOutputPacket(key, value);
        if (packet) packetByKey.set(key, packet);
      }
    },

    /** Sends what the controller doesn't know yet, and tells how much that was; each message reports how it went. */
    sendNews(onSent: (error: unknown) => void): number {
      const told = lastSentByAddress;
      let count = 0;
      for (const packet of packetByKey.values()) {
        const { address } = packet;
        const values = readValues(packet.args);
        const text = JSON.stringify(values);
        if (told.get(address) === text) continue;
        told.set(address, text);
        echoes.noteSent(address, values);
        count++;
        send(packet, (error) => {
          // It was for a controller that has been replaced meanwhile.
          if (told !== lastSentByAddress) return;
          if (error && told.get(address) === text) told.delete(address);
          onSent(error);
        });
      }
      return count;
    },

    /** The next controller knows nothing. */
    forgetSent(): void {
      lastSentByAddress = new Map();
    },

    isEcho: ({ address, args }: OscMessage): boolean => echoes.isEcho(address, readValues(args)),
    noteInput: ({ address }: OscMessage): void => echoes.noteInput(address),
  };
}
