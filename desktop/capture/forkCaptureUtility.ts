import { join } from 'node:path';
import type { Shell, UtilityProcess } from '#shell';

/** Starts a process that can hear other programs. What it prints about failures shows in this one's. */
export function forkCaptureUtility(shell: Pick<Shell, 'forkUtility'>, programFolder: string): UtilityProcess {
  const utility = shell.forkUtility(join(programFolder, 'audioCaptureUtility.js'), {
    serviceName: 'Tessel Audio Capture',
  });
  utility.stdout.resume();
  utility.stderr.pipe(process.stderr, { end: false });
  return utility;
}
