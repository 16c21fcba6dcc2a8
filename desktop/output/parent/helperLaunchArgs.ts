import { posix, win32 } from 'node:path';
import { OUTPUT_HELPER_MODE_ARG } from '#shared';

type Environment = Readonly<Record<string, string | undefined>>;

interface OutputHelperLaunch {
  readonly isPackaged: boolean;
  readonly platform: string;
  /** The main program, which an unpackaged run has to name. */
  readonly appEntryPath?: string | null;
  readonly env: Environment;
}

/** The helper's command line: this program again, with the switch that tells it what it is. */
export function buildOutputHelperLaunchArgs({
  isPackaged,
  platform,
  appEntryPath,
  env,
}: OutputHelperLaunch): string[] {
  return [
    // Without it, macOS would bring back windows that a crashed helper had.
    ...(isPackaged && platform === 'darwin' ? ['-ApplePersistenceIgnoreState', 'YES'] : []),
    ...(!isPackaged && appEntryPath ? [appEntryPath] : []),
    OUTPUT_HELPER_MODE_ARG,
    ...readTestAudioSwitches(env, platform),
  ];
}

/** Tests play a file where a microphone would be. */
function readTestAudioSwitches(env: Environment, platform: string): string[] {
  const path = env.TESSEL_OUTPUT_TEST_AUDIO_FILE ?? '';
  const { isAbsolute } = platform === 'win32' ? win32 : posix;
  if (env.TESSEL_OUTPUT_TEST_API !== '1' || !isAbsolute(path)) return [];
  return [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    `--use-file-for-fake-audio-capture=${path}`,
  ];
}
