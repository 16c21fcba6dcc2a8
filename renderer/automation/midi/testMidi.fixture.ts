/**
 * MIDI devices for tests, each with an input and an output of its name. It stands alone, so that its text can also be put
 * into the real window's page, before the page's own code:
 * `addInitScript(`testMidi = (${createTestMidi})(); navigator.requestMIDIAccess = testMidi.requestAccess`)`.
 */
export function createTestMidi(names: readonly string[] = ['Pads', 'Keys']) {
  type Direction = 'input' | 'output';
  class TestPort {
    state = 'connected';
    connection = 'closed';
    /** Another program holds it. */
    isTaken = false;
    onmidimessage: ((event: { data: Uint8Array }) => void) | null = null;
    readonly received: number[][] = [];
    readonly manufacturer = 'Test';
    readonly id: string;
    readonly name: string;
    readonly type: Direction;
    constructor(name: string, type: Direction) {
      this.name = name;
      this.type = type;
      this.id = `${name}-${type}`;
    }
    async open() {
      if (this.isTaken) throw new DOMException('The port is taken.', 'InvalidAccessError');
      this.set({ connection: 'open' });
    }
    async close() {
      this.set({ connection: 'closed' });
    }
    send(bytes: number[]) {
      if (this.connection !== 'open') throw new DOMException('The port is closed.', 'InvalidStateError');
      this.received.push(bytes);
    }
    set(change: { state?: string; connection?: string }) {
      if (!Object.entries(change).some(([name, value]) => this[name as 'state'] !== value)) return;
      Object.assign(this, change);
      access.onstatechange?.({ port: this });
    }
  }
  const list = (type: Direction) =>
    new Map(
      names.map((name) => {
        const port = new TestPort(name, type);
        return [port.id, port];
      }),
    );
  const access = {
    inputs: list('input'),
    outputs: list('output'),
    onstatechange: null as ((event: { port: TestPort }) => void) | null,
  };
  const midi = {
    /** The user, or the system, says no. */
    isRefused: false,
    requestAccess: async () => {
      if (midi.isRefused) throw new DOMException('Permission denied.', 'SecurityError');
      return access as unknown as MIDIAccess;
    },
    input: (name: string) => access.inputs.get(`${name}-input`)!,
    output: (name: string) => access.outputs.get(`${name}-output`)!,
    /** A knob of the device moves, on channel 1. */
    turn(name: string, controller: number, value: number) {
      midi.input(name).onmidimessage?.({ data: Uint8Array.of(0xb0, controller, value) });
    },
    unplug(name: string) {
      for (const port of [midi.input(name), midi.output(name)]) {
        port.set({ state: 'disconnected', connection: 'closed' });
      }
    },
    plug(name: string) {
      for (const port of [midi.input(name), midi.output(name)]) port.set({ state: 'connected' });
    },
  };
  return midi;
}
