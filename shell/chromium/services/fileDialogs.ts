import { execFile } from 'node:child_process';
import { rm } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { Dialogs, FileFilter } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';
import { completeLocale } from '../completeLocale';
import { onceReleased } from '../onceReleased';

const extensions = (filters: readonly FileFilter[]) =>
  filters.flatMap((filter) => filter.extensions).filter((extension) => extension !== '*');

/** Runs code as if somebody had clicked there, out of reach of page scripts. */
async function runInPage(session: DevToolsSession, frameId: string, expression: string) {
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', { frameId });
  const evaluation = { contextId, expression, userGesture: true, awaitPromise: true };
  return (await session.send('Runtime.evaluate', evaluation)).result;
}

/** The browser's own dialog for opening a file, which the page asks for but hears nothing of. */
export async function pickFile(
  session: DevToolsSession,
  frameId: string,
  filters: readonly FileFilter[],
): Promise<string | null> {
  const accept = extensions(filters).map((extension) => `.${extension}`);
  const file = await runInPage(
    session,
    frameId,
    `new Promise((resolve) => {
      const input = Object.assign(document.createElement('input'), { type: 'file', accept: ${JSON.stringify(accept.join())} });
      input.onchange = () => resolve(input.files[0]);
      input.oncancel = () => resolve(null);
      input.click();
    })`,
  );
  if (!file.objectId) return null;
  const { path } = await session.send('DOM.getFileInfo', { objectId: file.objectId });
  return path;
}

/**
 * The browser's own dialog for saving a file. It belongs to a download, so a download of one byte asks for the path
 * and makes room for the real file.
 */
export async function pickSavePath(
  browser: DevToolsSession,
  session: DevToolsSession,
  frameId: string,
  defaultName: string,
): Promise<string | null> {
  await browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
  let guid: string | null = null;
  let stopListening: (() => void)[] = [];
  const finished = new Promise<string | null>((resolve, reject) => {
    stopListening = [
      browser.on('Browser.downloadWillBegin', (download) => {
        if (download.suggestedFilename === defaultName) guid ??= download.guid;
      }),
      browser.on('Browser.downloadProgress', (download) => {
        if (download.guid !== guid || download.state === 'inProgress') return;
        // Older browsers don't tell.
        const { filePath } = download as { readonly filePath?: string };
        if (download.state === 'canceled') resolve(null);
        else if (filePath) resolve(filePath);
        else reject(new Error('The browser does not say where the file is to be.'));
      }),
    ];
  });
  await runInPage(
    session,
    frameId,
    `{
      const href = URL.createObjectURL(new Blob([' ']));
      Object.assign(document.createElement('a'), { href, download: ${JSON.stringify(defaultName)} }).click();
      setTimeout(() => URL.revokeObjectURL(href), 60000);
    }`,
  );
  const path = await finished.finally(() => {
    for (const stop of stopListening) stop();
  });
  if (path !== null) await onceReleased(() => rm(path, { force: true }));
  return path;
}

type SaveOptions = Parameters<Dialogs['showSaveDialog']>[1];

/** The desktop's dialog program, which knows titles and filters. Undefined where it isn't installed. */
export async function pickSavePathWithProgram(options: SaveOptions): Promise<string | null | undefined> {
  const { title, defaultName, filters } = options;
  const patterns = filters.map(
    ({ name, extensions: endings }) =>
      `--file-filter=${name} | ${endings.map((ending) => `*.${ending}`).join(' ')}`,
  );
  // Older ones replace a file without a question, unless they are told to ask.
  const modes = ['--file-selection', '--save', '--confirm-overwrite'];
  const args = [...modes, `--title=${title}`, `--filename=${defaultName}`, ...patterns];
  try {
    const { stdout } = await promisify(execFile)('zenity', args, {
      env: { ...process.env, ...(await completeLocale()) },
    });
    return stdout.trim() || null;
  } catch (error) {
    return (error as { code: unknown }).code === 1 ? null : undefined;
  }
}
