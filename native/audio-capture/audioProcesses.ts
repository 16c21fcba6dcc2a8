import { readFileSync, readlinkSync } from 'node:fs';
import { basename } from 'node:path';
import type { AudioProcessRecord } from './contract';
import type { SoundServerState } from './soundServer';

/** A replaced program still runs from its old file. */
const DELETED = / \(deleted\)$/;

/**
 * As if each program lay in a macOS application of its own, by which a browser's many processes are known as one, and
 * whatever plays as an application.
 */
const describeAsBundle = (path: string) => `${path}.app/Contents/MacOS/${basename(path)}`;

function readProcess(pid: number) {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The program's name stands in brackets, and may hold any character.
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ');
    return {
      pid,
      parentPid: Number(fields[1]),
      creationTime: BigInt(fields[19]!),
      executablePath: describeAsBundle(readlinkSync(`/proc/${pid}/exe`).replace(DELETED, '')),
    };
  } catch {
    // It has ended, or belongs to somebody else.
    return null;
  }
}

/** The processes that have a line to the sound server, with all those above them. */
export function listAudioProcesses({ clients, streams }: SoundServerState): AudioProcessRecord[] {
  const records = new Map<number, AudioProcessRecord>();
  // What plays names its process better than its other lines do.
  const names = new Map([...clients, ...streams].map(({ pid, name }) => [pid, name]));
  const playing = new Set(streams.filter(({ isHeld }) => !isHeld).map(({ pid }) => pid));
  for (const client of names.keys()) {
    for (let pid = client; pid > 0 && !records.has(pid); ) {
      const found = readProcess(pid);
      if (!found) break;
      const name = names.get(pid);
      records.set(pid, {
        ...found,
        bundleId: '',
        audioObjectId: names.has(pid) ? pid : 0,
        ...(name && { name }),
        runningOutput: playing.has(pid),
        hasWindow: false,
      });
      pid = found.parentPid;
    }
  }
  return [...records.values()];
}
