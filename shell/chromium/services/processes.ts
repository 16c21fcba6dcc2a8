import { readFile } from 'node:fs/promises';
import type { ProcessMetrics } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';

/** What Linux tells of a process's memory, in kilobytes; elsewhere, or when it is gone, nothing. */
async function readMemory(pid: number): Promise<ProcessMetrics['memory']> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
  const kilobytes = (name: string) => Number(new RegExp(`^${name}:\\s*(\\d+) kB`, 'm').exec(status)?.[1]);
  const workingSetSize = kilobytes('VmRSS');
  if (!workingSetSize) return null;
  return { workingSetSize, peakWorkingSetSize: kilobytes('VmHWM'), privateBytes: kilobytes('RssAnon') };
}

/** Every process of the application: this one, the browser's and the utilities. */
export async function listProcesses(
  browsers: readonly DevToolsSession[],
  utilities: readonly (number | undefined)[],
): Promise<ProcessMetrics[]> {
  const answers = browsers.map((browser) => browser.send('SystemInfo.getProcessInfo').catch(() => null));
  const ofBrowsers = (await Promise.all(answers)).flatMap((answer) => answer?.processInfo ?? []);
  const processes = [
    { pid: process.pid, type: 'main' },
    ...ofBrowsers.map(({ id, type, cpuTime }) => ({ pid: id, type, cpuSeconds: cpuTime })),
    ...utilities.filter((pid) => pid !== undefined).map((pid) => ({ pid, type: 'utility' })),
  ];
  return Promise.all(
    processes.map(async (entry) => ({ cpuSeconds: null, ...entry, memory: await readMemory(entry.pid) })),
  );
}
