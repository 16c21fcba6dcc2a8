import { isAbsolute, join } from 'node:path';
import { readErrorMessage } from '#engine';
import type { Application } from '#shell';

const DESKTOP_TEST_USER_DATA_DIR_ENV = 'TESSEL_TEST_USER_DATA_DIR';

const DESKTOP_RUNTIME_PROFILE_NAMES = {
  test: 'Tessel Test',
  development: 'Tessel Development',
  production: 'Tessel',
} as const;

/** Under which name a run keeps its data, and where, so that tests and development never touch a user's settings. */
interface DesktopRuntimeProfile {
  readonly kind: keyof typeof DESKTOP_RUNTIME_PROFILE_NAMES;
  readonly appName: string;
  /** Null leaves the folder to the platform. */
  readonly userDataDir: string | null;
}

type Environment = Readonly<Record<string, string | undefined>>;

function readTestUserDataDir(env: Environment): string | null {
  const folder = env[DESKTOP_TEST_USER_DATA_DIR_ENV]?.trim();
  if (!folder) return null;
  if (!isAbsolute(folder)) throw new Error(`${DESKTOP_TEST_USER_DATA_DIR_ENV} must be an absolute path.`);
  return folder;
}

export function resolveDesktopRuntimeProfile({
  dev = false,
  isPackaged = true,
  env = process.env,
  appDataDir = null,
}: {
  dev?: boolean;
  isPackaged?: boolean;
  env?: Environment;
  appDataDir?: string | null;
} = {}): DesktopRuntimeProfile {
  const profile = (kind: DesktopRuntimeProfile['kind'], userDataDir: string | null) => ({
    kind,
    appName: DESKTOP_RUNTIME_PROFILE_NAMES[kind],
    userDataDir,
  });
  const testUserDataDir = readTestUserDataDir(env);
  if (testUserDataDir) return profile('test', testUserDataDir);
  if (!dev || isPackaged) return profile('production', null);
  if (!appDataDir || !isAbsolute(appDataDir))
    throw new Error('Desktop development requires an absolute appData directory.');
  return profile('development', join(appDataDir, DESKTOP_RUNTIME_PROFILE_NAMES.development));
}

/** Has to run before anything reads the application's name or its data folder. */
export function applyDesktopRuntimeProfile(
  app: Pick<Application, 'exit' | 'getPath' | 'isPackaged' | 'setName' | 'setPath'>,
  { dev = false, env = process.env }: { dev?: boolean; env?: Environment } = {},
): DesktopRuntimeProfile {
  const { isPackaged } = app;
  const appDataDir = dev && !isPackaged ? app.getPath('appData') : null;
  let profile: DesktopRuntimeProfile;
  try {
    profile = resolveDesktopRuntimeProfile({ dev, isPackaged, env, appDataDir });
  } catch (error) {
    // Whoever has set the variable wrongly reads one sentence, not where it was thrown.
    console.error(readErrorMessage(error));
    app.exit(1);
    throw error;
  }
  if (profile.userDataDir) {
    app.setName(profile.appName);
    app.setPath('userData', profile.userDataDir);
  }
  return profile;
}
