import { execFile, execFileSync } from 'node:child_process';
import { promisify } from 'node:util';
import { startTiedProcess } from './tiedProcess';

/** One program's line to the sound server. */
interface SoundClient {
  readonly pid: number;
  readonly name: string;
}

/** One stream that a program plays; it may be held. */
interface PlayedStream extends SoundClient {
  readonly index: number;
  readonly isHeld: boolean;
}

export interface SoundServerState {
  readonly clients: readonly SoundClient[];
  readonly streams: readonly PlayedStream[];
}

const LISTS = [
  ['-f', 'json', 'list', 'clients'],
  ['-f', 'json', 'list', 'sink-inputs'],
] as const;
const OPTIONS = { encoding: 'utf8', timeout: 3000, maxBuffer: 2 ** 26, killSignal: 'SIGKILL' } as const;

interface Entry {
  readonly index: number;
  readonly client?: string;
  readonly corked?: boolean;
  readonly properties: Readonly<Record<string, string>>;
}

function readState(clientList: string, streamList: string): SoundServerState {
  const clients = new Map<string, SoundClient>();
  const describe = ({ properties }: Entry): SoundClient => ({
    pid: Number(properties['application.process.id']) || 0,
    name: properties['application.name'] ?? '',
  });
  for (const entry of JSON.parse(clientList) as Entry[]) clients.set(String(entry.index), describe(entry));
  const streams = (JSON.parse(streamList) as Entry[]).map((entry) => ({
    ...(clients.get(entry.client ?? '') ?? describe(entry)),
    index: entry.index,
    isHeld: entry.corked === true,
  }));
  return { clients: [...clients.values()], streams };
}

/** Throws when there is no sound server, or nothing to ask it with. */
export function askSoundServer(): SoundServerState {
  const [clients, streams] = LISTS.map((list) =>
    execFileSync('pactl', list, { ...OPTIONS, stdio: ['ignore', 'pipe', 'ignore'] }),
  );
  return readState(clients!, streams!);
}

const run = promisify(execFile);

/** Follows what is played. Listing makes news of its own, of clients, so only news of streams count. */
export function watchSoundServer({
  onState,
  onLost,
}: {
  onState(state: SoundServerState): void;
  onLost(): void;
}) {
  let isAsking = false;
  let isOutdated = false;
  let ended = false;
  const news = startTiedProcess('pactl', ['subscribe']);
  void news.gone.then(() => {
    if (!ended) onLost();
    ended = true;
  });
  news.stdout.setEncoding('utf8').on('data', (text: string) => {
    if (text.includes('sink-input')) void refresh();
  });

  async function refresh(): Promise<void> {
    isOutdated = true;
    if (isAsking) return;
    isAsking = true;
    while (isOutdated && !ended) {
      isOutdated = false;
      try {
        const [clients, streams] = await Promise.all(LISTS.map((list) => run('pactl', list, OPTIONS)));
        if (!ended) onState(readState(clients!.stdout, streams!.stdout));
      } catch {
        // A server that is gone ends the news as well; one that was only busy is asked again.
        await new Promise((resolve) => setTimeout(resolve, 250));
        isOutdated = true;
      }
    }
    isAsking = false;
  }

  return {
    refresh,
    close(): Promise<void> {
      ended = true;
      return news.end();
    },
  };
}
