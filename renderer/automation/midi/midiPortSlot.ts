import { readErrorMessage } from '#engine';
import type { MidiState } from '#shared';

const BUSY_ERROR_NAMES = ['InvalidAccessError', 'NotReadableError'];
const BUSY_ERROR_TEXT = /in use|unavailable|allocated|busy|cannot be opened|could not open/i;

/** The name and the text of a failure, as a status tells them. */
interface MidiError {
  readonly name: string | null;
  readonly message: string;
}

export function describeMidiError(error: unknown): MidiError {
  const name = (error as Error | null)?.name;
  return { name: typeof name === 'string' && name ? name : null, message: readErrorMessage(error) };
}

/** Whether another program probably holds the device. */
function isMidiPortBusyError(error: unknown): boolean {
  const { name, message } = describeMidiError(error);
  return BUSY_ERROR_NAMES.includes(name ?? '') || BUSY_ERROR_TEXT.test(message);
}

/** Holds the selected port of one direction, and never more than that one. */
interface MidiPortSlot<Port extends MIDIPort> {
  /** Null unless the port is open and ours. */
  held(): Port | null;
  connect(ports: ReadonlyMap<string, Port>): Promise<void>;
  release(): Promise<void>;
}

export function createMidiPortSlot<Port extends MIDIPort>({
  readSelectedId,
  stateWithoutSelection,
  tell,
  onHeld,
  onReleased = () => {},
}: {
  /** Null when no port is wanted. It may change while one is being opened. */
  readSelectedId(): string | null;
  stateWithoutSelection: MidiState;
  tell(state: MidiState, port: Port | null, error: MidiError | null): void;
  onHeld(port: Port): void;
  onReleased?(port: Port): void;
}): MidiPortSlot<Port> {
  let held: Port | null = null;

  async function release() {
    const port = held;
    if (!port) return;
    held = null;
    onReleased(port);
    // A device that is gone can't be closed, and needn't be.
    await port.close().catch(() => {});
  }

  return {
    held: () => held,
    release,
    async connect(ports) {
      const id = readSelectedId();
      const port = (id !== null && ports.get(id)) || null;
      if (port === null || port.state === 'disconnected') {
        await release();
        tell(id === null ? stateWithoutSelection : 'device-missing', port, null);
        return;
      }
      if (held !== port) await release();
      if (port.connection !== 'open') {
        tell('opening', port, null);
        try {
          await port.open();
        } catch (error) {
          await release();
          tell(isMidiPortBusyError(error) ? 'unavailable' : 'error', port, describeMidiError(error));
          return;
        }
      }
      held = port;
      if (readSelectedId() !== id) {
        await release();
        return;
      }
      onHeld(port);
      tell('ready', port, null);
    },
  };
}
