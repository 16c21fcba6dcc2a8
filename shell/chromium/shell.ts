import type { Shell, ShellOptions } from '../api';

export function createShell(_options: ShellOptions): Shell {
  throw new Error('The shell opens no windows yet.');
}
