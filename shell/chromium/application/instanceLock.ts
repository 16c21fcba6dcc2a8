import { randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';

/** What a launch tells the application that runs already. */
export interface Launch {
  readonly argv: readonly string[];
  readonly data: Readonly<Record<string, unknown>>;
}

/** What the application that holds the lock does about other launches. */
export interface LockHolder {
  readonly onLaunch: (launch: Launch) => void;
  /** Whether it is about to end: a launch would be welcomed by an application that is gone a moment later. */
  readonly isLeaving: () => boolean;
}

/** The holder's card: who it is, and where it listens for other launches. */
interface Holder {
  readonly pid: number;
  readonly port: number;
  readonly token: string;
}

/** How long a holder may take to answer, or to end. */
const PATIENCE_MS = 8000;

/**
 * Tells the holder of this launch and says whether it lives. Callers need the answer in this very turn, which only a
 * thread can wait for. A process id alone would lie: another program may have got it since.
 */
const ASK_HOLDER = `
  const { workerData: { file, launch, answer, patienceMs } } = require('node:worker_threads');
  const { readFileSync } = require('node:fs');
  const until = Date.now() + patienceMs;
  // The first answer counts: the socket also closes after it has welcomed this launch.
  const finish = (isAlive) => {
    if (Atomics.compareExchange(answer, 0, 0, isAlive ? 1 : 2) === 0) Atomics.notify(answer, 0);
  };
  const ask = () => {
    let holder;
    try { holder = JSON.parse(readFileSync(file, 'utf8')); process.kill(holder.pid, 0); }
    catch (error) { if (error.code !== 'EPERM' && !(error instanceof SyntaxError)) return finish(false); }
    if (!holder?.port) return Date.now() < until ? setTimeout(ask, 20) : finish(false);
    const socket = require('node:net').connect(holder.port, '127.0.0.1');
    let isConnected = false;
    socket.on('connect', () => { isConnected = true; socket.end(JSON.stringify({ token: holder.token, launch })); });
    socket.on('data', () => finish(true));
    socket.on('close', () => finish(false));
    socket.on('error', () => {});
    setTimeout(() => finish(isConnected), patienceMs);
  };
  ask();
`;

function holderAnswers(file: string, launch: Launch): boolean {
  const answer = new Int32Array(new SharedArrayBuffer(4));
  const workerData = { file, launch, answer, patienceMs: PATIENCE_MS };
  const worker = new Worker(ASK_HOLDER, { eval: true, workerData });
  Atomics.wait(answer, 0, 0, 3 * PATIENCE_MS);
  worker.terminate();
  return answer[0] === 1;
}

function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Makes this process the one application of a data folder. Gives null when another one holds the folder, which has
 * then been told of this launch; else the operation that gives the lock back.
 */
export function acquireInstanceLock(
  dataFolder: string,
  launch: Launch,
  { onLaunch, isLeaving }: LockHolder,
): (() => void) | null {
  const file = join(dataFolder, 'instance.json');
  const own = `${file}.${process.pid}`;
  const token = randomBytes(16).toString('hex');
  const card = (port: number) => JSON.stringify({ pid: process.pid, port, token } satisfies Holder);
  mkdirSync(dataFolder, { recursive: true });
  writeFileSync(own, card(0), { mode: 0o600 });

  for (;;) {
    try {
      // A link appears whole and only where nothing is: two launches can't both succeed.
      linkSync(own, file);
      // The card with the port comes as a file of its own, which then takes this one's place whole.
      rmSync(own);
      break;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const seen = readText(file);
    if (holderAnswers(file, launch)) {
      rmSync(own, { force: true });
      return null;
    }
    // Its holder died. Another launch may have found that too and be the new holder: then it gets its card back.
    const taken = `${own}.old`;
    try {
      renameSync(file, taken);
      if (readText(taken) !== seen) linkSync(taken, file);
    } catch {
      // Somebody else was quicker; the next round tells.
    }
    rmSync(taken, { force: true });
  }

  const welcome = (socket: Socket, other: Launch) => {
    // It hears nothing until this process has ended, and then takes the lock itself.
    if (isLeaving()) return void setTimeout(welcome, 50, socket, other);
    socket.end('welcome');
    onLaunch(other);
  };
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = '';
    socket.on('error', () => {});
    socket.setEncoding('utf8').on('data', (chunk) => {
      if ((text += chunk).length > 1_000_000) socket.destroy();
    });
    socket.on('end', () => {
      try {
        const message = JSON.parse(text) as { token: string; launch: Launch };
        if (message.token === token) welcome(socket, message.launch);
        else socket.destroy();
      } catch {
        socket.destroy();
      }
    });
  });
  server.listen(0, '127.0.0.1', () => {
    if (!server.listening) return;
    writeFileSync(own, card((server.address() as AddressInfo).port), { mode: 0o600 });
    renameSync(own, file);
  });
  server.unref();
  return () => {
    server.close();
    rmSync(own, { force: true });
    rmSync(file, { force: true });
  };
}
