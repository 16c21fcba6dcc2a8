import { connect } from 'node:net';
import { type BusCall, type BusValue, decodeBusMessage, encodeBusCall } from './busMessage';

/** A connection to one of the desktop's buses. What is asked for on it lasts as long as it does. */
interface DesktopBus {
  /** Gives the reply's values, or rejects with the name of the desktop's error. */
  call(call: BusCall): Promise<readonly BusValue[]>;
  /** Hears a signal from now on. */
  onSignal(interfaceName: string, member: string, listener: (values: readonly BusValue[]) => void): void;
  close(): void;
}

const BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
} as const;

/** `unix:path=/run/user/1000/bus,guid=…`, or the same with `abstract=`. */
function socketPath(address: string): string {
  const [, kind, name = ''] = /unix:(path|abstract)=([^,;]*)/.exec(address) ?? [];
  return kind === 'abstract' ? `\0${name}` : name;
}

/** Rejects where there is no such bus. */
export async function connectToBus(address: string): Promise<DesktopBus> {
  const socket = connect(socketPath(address));
  const waiting = new Map<
    number,
    { resolve(values: readonly BusValue[]): void; reject(error: Error): void }
  >();
  const listeners = new Map<string, (values: readonly BusValue[]) => void>();
  let lastSerial = 0;

  const end = () => {
    for (const { reject } of waiting.values()) reject(new Error('The desktop no longer answers.'));
    waiting.clear();
  };
  const greeting = new Promise<void>((resolve, reject) => {
    socket.once('data', (line) => {
      if (line.toString('latin1').startsWith('OK')) resolve();
      else reject(new Error('The desktop does not know this user.'));
    });
    socket.once('error', reject);
  });
  const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex');
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
  await greeting;
  socket.write('BEGIN\r\n');
  // The application's life doesn't depend on it.
  socket.unref();
  socket.on('error', end).on('close', end);

  let bytes = Buffer.alloc(0);
  socket.on('data', (chunk) => {
    bytes = Buffer.concat([bytes, chunk]);
    for (let message = decodeBusMessage(bytes); message; message = decodeBusMessage(bytes)) {
      bytes = bytes.subarray(message.size);
      const { type, replyTo = 0, values } = message;
      if (type === 'signal') listeners.get(`${message.interface}.${message.member}`)?.(values);
      if (type === 'reply') waiting.get(replyTo)?.resolve(values);
      if (type === 'error') waiting.get(replyTo)?.reject(new Error(message.errorName));
      if (type !== 'signal') waiting.delete(replyTo);
    }
  });

  const bus: DesktopBus = {
    call(call) {
      const serial = ++lastSerial;
      return new Promise((resolve, reject) => {
        waiting.set(serial, { resolve, reject });
        socket.write(encodeBusCall(serial, call));
      });
    },
    onSignal(interfaceName, member, listener) {
      listeners.set(`${interfaceName}.${member}`, listener);
      const rule = `type='signal',interface='${interfaceName}',member='${member}'`;
      bus.call({ ...BUS, member: 'AddMatch', args: [rule] }).catch(() => {});
    },
    close: () => socket.destroy(),
  };
  await bus.call({ ...BUS, member: 'Hello' });
  return bus;
}
