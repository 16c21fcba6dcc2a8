import { execFile, spawn } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { endWithThisProcess } from '../endWithThisProcess';
import { findSoundServer, openLine } from './soundServer';

/** An input that was away for longer has been missed by its pages, too, which then say so. */
const BLINK_MS = 2000;
/** A server that was stopped takes its time until it is there again. */
const RETURN_MS = 5000;
const run = promisify(execFile);

interface Input {
  readonly index: number;
  readonly name: string;
}
/** What a program hears. */
interface HeardStream {
  readonly index: number;
  readonly source: number;
  readonly properties: Readonly<Record<string, string>>;
}

const list = async (kind: string) =>
  JSON.parse((await run('pactl', ['-f', 'json', 'list', kind], { maxBuffer: 2 ** 26 })).stdout);

/** Of this process's own browsers, or of its helper's. */
async function isOurs(pid: number): Promise<boolean> {
  if (!(pid > 1) || pid === process.pid) return pid === process.pid;
  const parent = /.*\) \S+ (\d+)/s.exec(await readFile(`/proc/${pid}/stat`, 'utf8'))?.[1];
  return isOurs(Number(parent));
}

/**
 * A sound server on Linux lets programs hear another input, without a word, as soon as theirs is gone, and leaves it at
 * that when only a plug was loose; also when the input that the system prefers is there again. The browser's audio
 * process then begins anew: its pages hear that their input is gone, and open the right one.
 */
export async function keepInputs(): Promise<void> {
  /** By the stream that hears it, and since when it has been gone. */
  const own = new Map<number, Input & { readonly goneAtMs?: number }>();
  /** Since when each input has been there; always, for those of the beginning. */
  let plugged = new Map<number, number>();
  async function look() {
    const streams: HeardStream[] = await list('source-outputs');
    const inputs: Input[] = await list('sources');
    const nowMs = performance.now();
    const sinceMs = plugged.size === 0 ? Number.NEGATIVE_INFINITY : nowMs;
    plugged = new Map(inputs.map(({ index }) => [index, plugged.get(index) ?? sinceMs]));
    const isRecent = (atMs: number) => nowMs - atMs <= BLINK_MS;
    for (const { index, source, properties } of streams) {
      const input = own.get(index);
      const heard = inputs.find((one) => one.index === source);
      const isGone = input !== undefined && !plugged.has(input.index);
      const goneAtMs = input?.goneAtMs ?? nowMs;
      const isBack = isGone && isRecent(goneAtMs) && inputs.some(({ name }) => name === input.name);
      // People may also choose another one in the system's own settings, but not as soon as it is there.
      const isLuredAway =
        input && !isGone && heard && heard.index !== input.index && isRecent(plugged.get(source)!);
      if (isBack || isLuredAway) {
        own.delete(index);
        const pid = Number(properties['application.process.id']);
        if (await isOurs(pid)) process.kill(pid, 'SIGHUP');
      } else if (isGone && isRecent(goneAtMs)) own.set(index, { ...input, goneAtMs });
      else if (heard) own.set(index, heard);
    }
  }

  /** Ends when the server does. */
  async function follow() {
    own.clear();
    plugged.clear();
    const env = { ...process.env, LC_ALL: 'C' };
    const news = spawn('pactl', ['subscribe'], { stdio: ['ignore', 'pipe', 'ignore'], env });
    news.on('error', () => {});
    endWithThisProcess(news);
    // The server may be on its way out, or the process.
    for await (const text of news.stdout.setEncoding('utf8'))
      if (/source-output|'new' on source/.test(text)) await look().catch(() => {});
  }

  const path = findSoundServer(process.env);
  if (path === null) return;
  // Many systems have it. Without it, nobody can ask the server.
  await run('pactl', ['--version']);
  for (; ; await sleep(RETURN_MS)) {
    // Asked while there is none, it would start one.
    const line = await openLine(path);
    if (!line) continue;
    line.destroy();
    // There may be no room for another program right now.
    await follow().catch(() => {});
  }
}
