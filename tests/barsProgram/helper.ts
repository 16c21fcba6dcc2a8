import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { createMonitorCapabilityTransport, createProgramSession } from '@tessel/vexan';
import { OUTPUT_HELPER_COMMANDS, OUTPUT_HELPER_MESSAGE_TYPES } from '#shared';
import { createShell } from '#shell';
import { createDisplayOutputRuntime } from '../../desktop/output/monitor/displayOutputRuntime';
import { createSessionImageRouter } from '../../desktop/output/monitor/sessionImageRouter';
import { BARS, drawColourBars } from './colourBars';
import type { FromHelper, ToHelper } from './messages';

const folder = dirname(fileURLToPath(import.meta.url));
const dist = join(folder, '../..');
const pagesFolder = join(dist, 'renderer');
const shell = createShell({ pagesFolder, helper: 'helper' });
shell.app.setPath('userData', process.env.TESSEL_TEST_USER_DATA_DIR!);

const tell = (message: FromHelper) => process.connected && process.send!(message);

async function run() {
  const types = OUTPUT_HELPER_MESSAGE_TYPES;
  const routerOf = (role: 'monitor' | 'display') =>
    createSessionImageRouter({ role, getSession: () => session, getRetiringSessions: () => [] });
  const display = createDisplayOutputRuntime({
    resolveTarget: ({ displayId }) =>
      displayId === null
        ? null
        : { displayId, displayName: 'Bars', windowBounds: { x: 0, y: 0, ...BARS }, frameSize: BARS },
    subscribeDisplays: () => () => {},
    createWindow: ({ windowBounds }) =>
      shell.createWindow({
        ...BARS,
        backgroundColor: '#000000',
        fillsScreen: windowBounds,
        bridge: { scriptPath: join(dist, 'desktop/bridges/display.js') },
      }),
    channels: shell.channels,
    sharedTextureApi: shell.sharedTextures,
    openTransport: createMonitorCapabilityTransport,
    getStageUrl: () => pathToFileURL(join(pagesFolder, 'output-stage.html')).href,
    producer: routerOf('display'),
    onPresented() {},
    onFocusTaken() {},
    onStatusChange() {},
    onGeometryChanged() {},
  });
  const monitor = routerOf('monitor');
  const session = await createProgramSession({
    consumers: {
      monitor: {
        onReady: (program) => tell({ type: types.programMonitorReady, program }),
        onFrame: (frame) => Boolean(tell({ type: types.programMonitorFrame, frame })),
        onError: (failure) => tell({ type: types.programMonitorError, failure }),
        onStopped: (identity) => tell({ type: types.programMonitorStopped, identity }),
      },
      display: {
        onReady: display.producerReady,
        onFrame: display.receiveFrame,
        onError: display.producerError,
        onStopped: display.producerStopped,
      },
    },
    runPublicationWork: (work) => work(),
    onPublicationSettled() {},
    onProgramCompleted() {},
  });
  session.setPublication({ destination: 'syphon', serverName: 'Bars' });
  display.setSourceBootstrapped(true);
  await display.syncConfig({ enabled: true, displayId: 1 });

  let isStill = false;
  process.on('message', async (message: ToHelper) => {
    if ('still' in message) isStill = message.still;
    else if ('type' in message) monitor.release(message.lease as never);
    else {
      const { ask, command, payload } = message;
      const run = {
        [OUTPUT_HELPER_COMMANDS.configureProgramMonitor]: monitor.configure,
        [OUTPUT_HELPER_COMMANDS.activateProgramMonitor]: monitor.activate,
        [OUTPUT_HELPER_COMMANDS.deactivateProgramMonitor]: monitor.deactivate,
      }[command] as (payload: unknown) => unknown;
      tell({ answer: ask, result: await run(payload) });
    }
  });
  const textures = mkdtempSync('/dev/shm/tessel-bars-');
  const path = join(textures, 'bars');
  const { width, height } = BARS;
  for (let number = 0; process.connected; number++) {
    await new Promise((resolve) => setTimeout(resolve, 30));
    if (isStill) continue;
    writeFileSync(path, drawColourBars(number));
    await session.submitFrame({
      submissionId: String(number + 1),
      handleKind: 'io-surface',
      handle: Buffer.from(path),
      region: { x: 0, y: 0, width, height },
      size: { width, height },
      flipped: true,
      outputMode: 'opaque',
      captureTimeNs: '0',
    });
  }
  display.dispose();
  await session.dispose();
  rmSync(textures, { recursive: true });
  shell.app.quit();
}

shell.app.once('ready', run);
