// People have any Node that `package.json` allows. With each of them the built application starts day after day, and a
// show gets its stage back. `TESSEL_NODES` says which to fetch and try: `24.12.0 26`, or the `newest` of every line.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { DesktopApi, OutputStatus } from '#shared';
import { processesOf } from './ownProcesses';
import { BUILD, openTessel, removeFolder, until } from './tesselApp';

declare const desktopApi: DesktopApi;
declare const newest: OutputStatus | null;

const PATIENCE_MS = 120_000;
const NODE_PACKAGE = `node-${process.platform}-${process.arch}`;

/** Null without an answer: that the registry is away is no fault of this tree. */
function askNpm(...args: string[]): string | null {
  try {
    return execFileSync('npm', args, { encoding: 'utf8', timeout: PATIENCE_MS }).trim();
  } catch {
    return null;
  }
}

/** Also of lines that have ended: people keep what they once installed. */
function findNewest(): string[] {
  const { engines } = JSON.parse(readFileSync('package.json', 'utf8'));
  const answer = askNpm('view', `${NODE_PACKAGE}@${engines.node}`, 'version', '--json');
  if (!answer) return ['latest'];
  const versions: string[] = JSON.parse(answer);
  versions.sort(new Intl.Collator('en', { numeric: true }).compare);
  return [...new Map(versions.map((version) => [Number.parseInt(version, 10), version])).values()];
}

const wanted = process.env.TESSEL_NODES!;

test.for(wanted === 'newest' ? findNewest() : wanted.split(' '))(
  'Node %s starts Tessel every day, and gives a show its stage back',
  { timeout: 600_000 },
  async (version, { skip }) => {
    const path = ['--', 'node', '-p', 'process.execPath'];
    const node = askNpm('exec', '--yes', `--package=${NODE_PACKAGE}@${version}`, ...path);
    if (!node) {
      console.warn(`Not tried: Node ${version} could not be fetched.`);
      return skip();
    }
    const dataFolder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
    onTestFinished(() => removeFolder(dataFolder));
    const open = () =>
      openTessel({
        program: node,
        args: [join(BUILD, 'desktop/main.js')],
        dataFolder,
        env: { TESSEL_PLATFORM: 'darwin' },
        browserFlags: ['--use-fake-device-for-media-stream'],
      });
    for (let day = 1; day < 3; day++) expect(await (await open()).quit()).toBe(0);

    const tessel = await open();
    onTestFinished(async () => void (await tessel.quit()));
    const { page } = tessel;
    await page.evaluate(() =>
      desktopApi.output.subscribeStatus((status) => Object.assign(globalThis, { newest: status })),
    );
    const readShow = () =>
      page.evaluate(() => {
        const { orchestrationPhase, surfaceRecoveryCount } = newest?.diagnostics?.runtime ?? {};
        return { isLive: orchestrationPhase === 'live', recoveries: Number(surfaceRecoveryCount) };
      });
    await page.getByRole('button', { name: 'Perform', exact: true }).click();
    await page.evaluate(() =>
      desktopApi.output.configureOutput({ programOutput: { destination: 'syphon' } }),
    );
    await page.getByTestId('source-live-button').click({ timeout: PATIENCE_MS });
    await until('the show is live', async () => (await readShow()).isLive, PATIENCE_MS);

    const before = await readShow();
    for (const { pid, command } of processesOf(tessel))
      if (/--type=renderer/.test(command) && /\/offscreen-browser/.test(command))
        process.kill(pid, 'SIGKILL');
    await until(
      'another stage is live',
      async () => {
        const { isLive, recoveries } = await readShow();
        return isLive && recoveries > before.recoveries;
      },
      PATIENCE_MS,
    );
  },
);
