import { readErrorMessage } from '#engine';
import { STRUCTURE_EXPORT_OSC_SCHEMA } from '#shared';
import { type FindAddress, followHostAddress } from '../hostAddress';
import { encodeOscStructurePacketBytes, type StructureMessage } from './structureMessages';
import {
  createStructureSendQueue,
  type StructureBatchKind,
  type StructureSendEvents,
  type StructureTarget,
} from './structureSendQueue';
import type { OpenStructureSocket, StructureSocket } from './structureSocket';

interface StructureLinkOptions extends StructureSendEvents {
  /** What arrives after nobody wants the link any more is of no interest. */
  readonly isWanted: () => boolean;
  readonly openSocket: OpenStructureSocket;
  readonly findAddress?: FindAddress;
  readonly onReady: () => void;
  /** The socket has failed and will be opened again. */
  readonly onLost: (error: unknown) => void;
  readonly onAddressUnknown: () => void;
}

const RECOVERY_BACKOFF_MS = [100, 500, 2000];
const { maxDatagramBytes } = STRUCTURE_EXPORT_OSC_SCHEMA;

/** The way to one receiver: an address that is followed, and a socket that comes back when it fails. */
export function createStructureLink({
  isWanted,
  openSocket,
  findAddress,
  onReady,
  onLost,
  onAddressUnknown,
  ...events
}: StructureLinkOptions) {
  let socket: StructureSocket | null = null;
  let isSocketReady = false;
  let target: StructureTarget | null = null;
  let stopFollowing = () => {};
  let lookupError: string | null = null;
  let failures = 0;
  let recoveryTimer: NodeJS.Timeout | undefined;

  const isReady = () => socket !== null && isSocketReady && target !== null;
  const beginWhenReady = () => {
    if (isReady()) onReady();
  };

  const queue = createStructureSendQueue({
    ...events,
    async send(message, { address, port }) {
      if (!socket || !isSocketReady) throw new Error('OSC UDP socket is unavailable');
      const bytes = message.encodedBytes ?? encodeOscStructurePacketBytes(message);
      if (bytes.length > maxDatagramBytes)
        throw new Error(
          `${message.address} encoded to ${bytes.length} bytes and exceeds the ${maxDatagramBytes}-byte limit`,
        );
      await socket.send(bytes, address, port);
    },
  });

  function closeSocket(): void {
    const closing = socket;
    socket = null;
    isSocketReady = false;
    closing?.close();
  }

  function open(): void {
    if (!isWanted() || socket) return;
    const opened: StructureSocket = openSocket({
      onReady() {
        if (socket !== opened) return;
        isSocketReady = true;
        clearTimeout(recoveryTimer);
        failures = 0;
        beginWhenReady();
      },
      onFailed(error) {
        if (socket === opened && isWanted()) recover(error);
      },
    });
    socket = opened;
  }

  function recover(error: unknown): void {
    queue.discard();
    closeSocket();
    onLost(error);
    const delayMs = RECOVERY_BACKOFF_MS[Math.min(failures, RECOVERY_BACKOFF_MS.length - 1)];
    failures += 1;
    clearTimeout(recoveryTimer);
    recoveryTimer = setTimeout(open, delayMs);
  }

  return {
    isReady,
    readLookupError: () => lookupError,
    open,
    /** Until the name has an address, nothing is sent; the output's settings never wait for it. */
    aim(host: string, port: number): void {
      stopFollowing();
      target = lookupError = null;
      stopFollowing = followHostAddress({
        host,
        findAddress,
        onAddress(address) {
          target = { address, port };
          lookupError = null;
          beginWhenReady();
        },
        onUnknown(error) {
          lookupError = readErrorMessage(error);
          onAddressUnknown();
        },
      });
    },
    /** True once everything has left; false when it never will. */
    send: async (kind: StructureBatchKind, messages: readonly StructureMessage[]): Promise<boolean> =>
      target !== null && queue.enqueue(kind, messages, target),
    /** Sends after all that waits already. */
    sendLast: async (kind: StructureBatchKind, messages: readonly StructureMessage[]): Promise<boolean> =>
      target !== null && queue.enqueueLast(kind, messages, target),
    discard: queue.discard,
    readDepth: queue.readDepth,
    readMostHeld: queue.readMostHeld,
    close(): void {
      clearTimeout(recoveryTimer);
      failures = 0;
      stopFollowing();
      lookupError = target = null;
      closeSocket();
    },
  };
}
export type StructureLink = ReturnType<typeof createStructureLink>;
