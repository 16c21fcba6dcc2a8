import {
  createPerformerAutomationOscOutputPacket,
  normalizeArgs,
  type OscMessage,
  type OscPacket,
  type ParameterAutomationControllerValues,
  readArgValue,
} from '#shared';

/** An incoming message that says what was sent to its address within this time is the controller's echo. */
export const OSC_OUTPUT_ECHO_WINDOW_MS = 100;
/** Numbers this close are the same number after a trip as 32-bit floats. */
export const OSC_OUTPUT_NUMBER_EPSILON = 0.00001;

type ArgValues = readonly unknown[];

interface SentValues {
  readonly values: ArgValues;
  readonly sentAtMs: number;
}

const readValues = (args: unknown): ArgValues => normalizeArgs(args).map(readArgValue);

function areSameValues(left: ArgValues, right: ArgValues): boolean {
  const isSame = (value: unknown, index: number) => {
    const other = right[index];
    return typeof value === 'number' && typeof other === 'number'
      ? Math.abs(value - other) <= OSC_OUTPUT_NUMBER_EPSILON
      : value === other;
  };
  return left.length === right.length && left.every(isSame);
}

/** What an OSC controller has been told of the controls, so that it hears only news and its echoes move nothing. */
export function createControllerFeedback({
  now,
  send,
}: {
  now(): number;
  send(packet: OscPacket, onSent: (error: unknown) => void): void;
}) {
  const packetByKey = new Map<string, OscPacket>();
  const recentByAddress = new Map<string, readonly SentValues[]>();
  const lastInputByAddress = new Map<string, ArgValues>();
  let lastSentByAddress = new Map<string, string>();

  const readRecent = (address: string) =>
    (recentByAddress.get(address) ?? []).filter(
      ({ sentAtMs }) => now() - sentAtMs <= OSC_OUTPUT_ECHO_WINDOW_MS,
    );

  function rememberSent(address: string, values: ArgValues) {
    // What the controller itself has just said it may say again at once, and mean it: only the last answer to that
    // counts. Everything else may still come back late, after newer values, and would pull the control back.
    const isAnswer = areSameValues(lastInputByAddress.get(address) ?? [], values);
    lastInputByAddress.delete(address);
    recentByAddress.set(address, [...(isAnswer ? [] : readRecent(address)), { values, sentAtMs: now() }]);
  }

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
        rememberSent(address, values);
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

    isEcho({ address, args }: OscMessage): boolean {
      const recent = readRecent(address);
      if (recent.length === 0) recentByAddress.delete(address);
      const values = readValues(args);
      return recent.some((sent) => areSameValues(sent.values, values));
    },

    noteInput({ address, args }: OscMessage): void {
      lastInputByAddress.set(address, readValues(args));
    },
  };
}
