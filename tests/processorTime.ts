import { readFileSync } from 'node:fs';
import { processesOf } from './ownProcesses';
import type { TesselApp } from './tesselApp';

/** Processor time of a process and its threads so far; nothing once it has ended. */
function readProcessorMs(pid: number): number {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
    return (Number(fields[11]) + Number(fields[12])) * 10;
  } catch {
    return 0;
  }
}

const childrenOf = (pid: number) =>
  readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean).map(Number);

/**
 * What each part of an application has computed so far, in milliseconds: "main", "helper", and every browser under the
 * name of its profile's folder, such as "screen-browser". Only Linux tells.
 */
export function readProcessorTimes({
  process: main,
  dataFolder,
}: TesselApp): Readonly<Record<string, number>> {
  if (process.platform !== 'linux') return {};
  const times: Record<string, number> = { main: readProcessorMs(main.pid!), helper: 0 };
  const browsers = processesOf({ dataFolder });
  const known = new Set(browsers.map(({ pid }) => pid));
  for (const pid of childrenOf(main.pid!)) if (!known.has(pid)) times.helper! += readProcessorMs(pid);
  for (const { pid, command } of browsers) {
    const [, profile] = /--user-data-dir=\S*?([\w-]+)(?= |$)/.exec(command) ?? [];
    if (profile) times[profile] = (times[profile] ?? 0) + readProcessorMs(pid);
  }
  return times;
}
