import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { ID_SPACE } from '@tessel/pictures';
import { isAlive } from '../isAlive';
import { onceReleasedSync } from '../onceReleased';
import { removeSync } from '../removeSync.mjs';
import { readIfThere } from '../storedFile';

/** What a launch tells the application that runs already. */
interface Launch {
  readonly argv: readonly string[];
  readonly data: Readonly<Record<string, unknown>>;
}

/** What the application that holds the lock does about other launches. */
export interface LockHolder {
  readonly onLaunch: (launch: Launch) => void;
  /** Whether it is about to end: a launch would be welcomed by an application that is gone a moment later. */
  readonly isLeaving: () => boolean;
  /** No launch will ever find it: there was no room left to say where it listens. */
  readonly failed: (error: unknown) => void;
}

/** The holder's card: who it is, and where it listens for other launches. */
interface Holder {
  readonly pid: number;
  readonly idSpace: number;
  /** Its process ids may belong to another program by now, which began at another time. */
  readonly startedAt: string;
  /** 0 until it listens. */
  readonly port: number;
  /** What a launch says to it, and what it alone can answer. */
  readonly token: string;
  readonly proof: string;
}

/** How long a holder may take to answer, or to end. */
const PATIENCE_MS = 8000;

/** What a thread finds out about a holder whose process lives. */
const ANSWERS = ['silent', 'welcome', 'gone'] as const;

/**
 * Tells the holder of this launch and hears what it says. Callers need the answer in this very turn, which only a
 * thread can wait for.
 */
const ASK_HOLDER = `
  const { workerData: { file, launch, answer } } = require('node:worker_threads');
  // The first answer counts: the socket also closes after it has welcomed this launch.
  const finish = (kind) => {
    if (Atomics.compareExchange(answer, 0, 0, kind) === 0) Atomics.notify(answer, 0);
  };
  const ask = () => {
    let holder;
    try {
      holder = JSON.parse(require('node:fs').readFileSync(file, 'utf8'));
    } catch (error) {
      if (error.code === 'ENOENT') return finish(2);
      // Another program looks at it.
    }
    if (!holder?.port) return setTimeout(ask, 20);
    const socket = require('node:net').connect(holder.port, '127.0.0.1');
    let text = '';
    socket.on('connect', () => socket.end(JSON.stringify({ token: holder.token, launch })));
    socket.on('data', (chunk) => { if ((text += chunk) === holder.proof) finish(1); });
    socket.on('close', () => finish(2));
    socket.on('error', () => {});
  };
  ask();
`;

/** When a process began, in whatever way this system tells it; empty when there is none. */
function startOf(pid: number): string {
  if (process.platform !== 'linux') {
    // A date, written the same whatever language and time zone a launch has been given.
    const env = { ...process.env, LC_ALL: 'C', TZ: 'UTC' };
    return (
      spawnSync('ps', ['-o', 'lstart=', '-p', String(pid)], { env, encoding: 'utf8' }).stdout?.trim() ?? ''
    );
  }
  // The name comes second and may hold anything; the time is the twentieth after it.
  try {
    return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')[19]!;
  } catch {
    return '';
  }
}

function askHolder(file: string, launch: Launch): { kind: (typeof ANSWERS)[number]; pid: number } {
  let holder: Partial<Holder> | null = null;
  try {
    holder = JSON.parse(readText(file));
  } catch {
    // Nobody writes half a card; a full disk or a crash of the machine leaves one.
  }
  const pid = Number(holder?.pid);
  // Of a process in another container only its port tells. Earlier versions said nothing of that.
  const isElsewhere = (holder?.idSpace ?? ID_SPACE) !== ID_SPACE;
  if (!isElsewhere && (!isAlive(pid) || holder?.startedAt !== startOf(pid))) return { kind: 'gone', pid };
  const answer = new Int32Array(new SharedArrayBuffer(4));
  const worker = new Worker(ASK_HOLDER, { eval: true, workerData: { file, launch, answer } });
  Atomics.wait(answer, 0, 0, PATIENCE_MS);
  worker.terminate();
  return { kind: ANSWERS[answer[0]!]!, pid };
}

const readText = (file: string) => readIfThere(file)?.toString() ?? '';

/**
 * Makes this process the one application of a data folder. Gives null when another one holds the folder, which has
 * then been told of this launch, if it still answers; else the operation that gives the lock back.
 */
export function acquireInstanceLock(
  dataFolder: string,
  launch: Launch,
  { onLaunch, isLeaving, failed }: LockHolder,
): (() => void) | null {
  const file = join(dataFolder, 'instance.json');
  const own = `${file}.${process.pid}`;
  const [token, proof] = [0, 1].map(() => randomBytes(16).toString('hex')) as [string, string];
  const { pid } = process;
  const startedAt = startOf(pid);
  const card = (port: number) =>
    JSON.stringify({ pid, idSpace: ID_SPACE, startedAt, port, token, proof } satisfies Holder);
  mkdirSync(dataFolder, { recursive: true });
  writeFileSync(own, card(0), { mode: 0o600 });

  for (;;) {
    try {
      // A link appears whole and only where nothing is: two launches can't both succeed.
      linkSync(own, file);
      // The card with the port comes as a file of its own, which then takes this one's place whole.
      onceReleasedSync(() => removeSync(own));
      break;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const seen = readText(file);
    const holder = askHolder(file, launch);
    if (holder.kind !== 'gone') {
      onceReleasedSync(() => removeSync(own));
      // It may be on a display that nobody looks at, and an update hasn't changed it.
      console.error(
        holder.kind === 'welcome'
          ? 'Tessel is open already, in the version that it was started with. For a newer one, or on another display, close it first.'
          : `Tessel is running already and does not answer: end its process ${holder.pid}, then start again.`,
      );
      return null;
    }
    // Its holder died. Another launch may have found that too and be the new holder: then it gets its card back.
    const taken = `${own}.old`;
    try {
      onceReleasedSync(() => renameSync(file, taken));
      if (readText(taken) !== seen) linkSync(taken, file);
    } catch {
      // Somebody else was quicker; the next round tells.
    }
    onceReleasedSync(() => removeSync(taken));
  }

  const welcome = (socket: Socket, other: Launch) => {
    // It hears nothing until this process has ended, and then takes the lock itself.
    if (isLeaving()) return void setTimeout(welcome, 50, socket, other);
    socket.end(proof);
    onLaunch(other);
  };
  /** How everything begins that a launch says. */
  const greeting = JSON.stringify({ token }).slice(0, -1);
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    // Every user of the computer can connect. A launch speaks at once, and has given up after this time.
    const limit = setTimeout(() => socket.destroy(), PATIENCE_MS);
    let text = '';
    socket.on('error', () => {});
    socket.on('close', () => clearTimeout(limit));
    socket.setEncoding('utf8').on('data', (chunk) => {
      text += chunk;
      // Only whole greetings are judged, so that nobody finds the token out letter by letter.
      if (text.length >= greeting.length && !text.startsWith(greeting)) socket.destroy();
    });
    socket.on('end', () => {
      try {
        if (!text.startsWith(greeting)) return void socket.destroy();
        const message = JSON.parse(text) as { launch: Launch };
        clearTimeout(limit);
        welcome(socket, message.launch);
      } catch {
        socket.destroy();
      }
    });
  });
  server.listen(0, '127.0.0.1', () => {
    if (!server.listening) return;
    try {
      writeFileSync(own, card((server.address() as AddressInfo).port), { mode: 0o600 });
      onceReleasedSync(() => renameSync(own, file));
    } catch (error) {
      failed(error);
    }
  });
  server.unref();
  return () => {
    server.close();
    for (const path of [own, file]) onceReleasedSync(() => removeSync(path));
  };
}
