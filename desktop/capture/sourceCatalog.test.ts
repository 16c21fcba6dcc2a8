/*
 * Checks that one token follows a Windows program while the process standing for it changes, first
 * from the window's process to its sound helper, then back, twice over.
 */
import { expect, test } from 'vitest';
import type { CaptureApplication } from '#shared';
import { createAudioCaptureSourceCatalog } from './sourceCatalog';

test('on Windows a program whose sound comes from a process of its own is the same one with and without its window', async () => {
  const [program, helper] = [process.pid, process.ppid];
  const describe = (pid: number, parentPid: number, states: object) => ({
    pid,
    parentPid,
    creationTime: BigInt(parentPid + 1),
    executablePath: 'C:\\Programs\\Player.exe',
    bundleId: '',
    ...states,
  });
  let hasWindow = true;
  const context = {
    utilityPid: 2 ** 31,
    discover: async () => ({
      available: true,
      processes: [describe(program, 0, { hasWindow }), describe(helper, program, { runningOutput: true })],
    }),
  };
  // Both owned ids lie far above the two listed processes. An owned process, or one below it,
  // would be dropped from the list.
  const catalog = createAudioCaptureSourceCatalog({
    platform: 'win32',
    mainPid: 2 ** 31 + 1,
    readOwnedProcesses: async () => ({ complete: true, pids: [] }),
  });
  const list = async () => (await catalog.refresh(context)).applications as readonly CaptureApplication[];
  const [{ applicationToken }] = (await list()) as [CaptureApplication];
  for (let time = 0; time < 2; time++) {
    // The helper comes first because the token was given while the window was open, so each turn
    // is a real change of process.
    for (const pid of [helper, program]) {
      hasWindow = pid === program;
      const { selection } = await catalog.resolve({ type: 'application', applicationToken }, context);
      expect(selection.processes.map((found) => found.pid)).toEqual([pid]);
      // Listing again must keep the token too, not only resolving it.
      expect(await list()).toMatchObject([{ applicationToken }]);
    }
  }
});
