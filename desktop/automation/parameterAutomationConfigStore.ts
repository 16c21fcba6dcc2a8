import { mkdir, open, readFile, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  DEFAULT_PARAMETER_AUTOMATION_CONFIG,
  normalizeParameterAutomationConfig,
  type ParameterAutomationConfig,
} from '#shared';

/** The file in which the automation settings outlive the application. */
export interface ParameterAutomationConfigStore {
  /** A missing or damaged file counts as the defaults; one that can't be read is a failure. */
  load(): Promise<ParameterAutomationConfig>;
  save(next: unknown): Promise<ParameterAutomationConfig>;
  getConfig(): ParameterAutomationConfig;
}

/** Whoever reads the file finds the old text or the new one, whatever happens meanwhile. */
async function replaceText(path: string, text: string): Promise<void> {
  const draft = `${path}.new`;
  const file = await open(draft, 'w');
  try {
    await file.writeFile(text);
    await file.sync();
  } finally {
    await file.close();
  }
  await rename(draft, path);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

export function createParameterAutomationConfigStore({
  filePath,
  readText = (path) => readFile(path, 'utf8'),
  writeText = replaceText,
  ensureDir = (folder) => mkdir(folder, { recursive: true }),
}: {
  filePath: string;
  readText?(path: string): Promise<string>;
  writeText?(path: string, text: string): Promise<unknown>;
  ensureDir?(folder: string): Promise<unknown>;
}): ParameterAutomationConfigStore {
  let config = DEFAULT_PARAMETER_AUTOMATION_CONFIG;
  return {
    async load() {
      const text = await readText(filePath).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return '';
        throw error;
      });
      config = normalizeParameterAutomationConfig(parseJson(text));
      return config;
    },
    async save(next) {
      config = normalizeParameterAutomationConfig(next, config);
      const text = `${JSON.stringify(config, null, 2)}\n`;
      await ensureDir(dirname(filePath));
      await writeText(filePath, text);
      return config;
    },
    getConfig: () => config,
  };
}
