import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { createMonitorCapabilityTransport, createProgramSession } from '@tessel/vexan';
import { OUTPUT_HELPER_COMMANDS, OUTPUT_HELPER_MESSAGE_TYPES } from '#shared';
import { createShell, type SharedTexture } from '#shell';
import { createDisplayOutputRuntime } from '../../desktop/output/helper/display/displayOutputRuntime';
import { createSessionImageRouter } from '../../desktop/output/helper/program/sessionImageRouter';
import { BARS } from './colourBars';
import { COUNT_FRAMES, type FromHelper, type ToHelper } from './messages';

const folder = dirname(fileURLToPath(import.meta.url));
const dist = join(folder, '../..');
const shell = createShell({ pagesFolder: dist, helper: 'helper' });
shell.app.setPath('userData', process.env.TESSEL_TEST_USER_DATA_DIR!);

const [width = BARS.width, height = BARS.height] = process.env.TESSEL_BARS_SIZE?.split('x').map(Number) ?? [];
const size = { width, height };
const tell = (message: FromHelper) => process.connected && process.send!(message);

async function run() {
  const types = OUTPUT_HELPER_MESSAGE_TYPES;
  const routerOf = (role: 'monitor' | 'display') =>
    createSessionImageRouter({ role, getSession: () => session, getRetiringSessions: () => [] });
  const display = createDisplayOutputRuntime({
    resolveTarget: ({ displayId }) =>
      displayId === null
        ? null
        : { displayId, displayName: 'Bars', windowBounds: { x: 0, y: 0, ...size }, frameSize: size },
    subscribeDisplays: () => () => {},
    createWindow: ({ windowBounds }) =>
      shell.createWindow({
        ...size,
        backgroundColor: '#000000',
        fillsScreen: windowBounds,
        bridge: { scriptPath: join(dist, 'desktop/bridges/display.js') },
      }),
    channels: shell.channels,
    sharedTextureApi: shell.sharedTextures,
    openTransport: createMonitorCapabilityTransport,
    getStageUrl: () => pathToFileURL(join(dist, 'renderer/output-stage.html')).href,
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
  let painted = 0;
  let frames = 0;
  process.on('message', async (message: ToHelper) => {
    if ('still' in message) isStill = message.still;
    else if ('type' in message) monitor.release(message.lease as never);
    else {
      const { ask, command, payload } = message;
      const run = {
        [OUTPUT_HELPER_COMMANDS.configureProgramMonitor]: monitor.configure,
        [OUTPUT_HELPER_COMMANDS.activateProgramMonitor]: monitor.activate,
        [OUTPUT_HELPER_COMMANDS.deactivateProgramMonitor]: monitor.deactivate,
        [COUNT_FRAMES]: () => ({ painted, frames, onScreen: display.getStatus().presentedFrameCount }),
      }[command] as (payload: unknown) => unknown;
      try {
        tell({ answer: ask, result: await run(payload) });
      } catch (error) {
        tell({ answer: ask, error: (error as Error).message });
      }
    }
  });

  const stage = shell.createOffscreenWindow({
    ...size,
    partition: 'stage',
    bridge: { scriptPath: join(folder, 'bridge.js') },
  });
  /** One frame is on its way, and the newest waits. */
  let isSubmitting = false;
  let waiting: SharedTexture | null = null;
  async function submit(texture: SharedTexture) {
    isSubmitting = true;
    const { codedSize, visibleRect, handle } = texture.textureInfo;
    await session.submitFrame({
      submissionId: String(++frames),
      handleKind: 'io-surface',
      handle: handle.ioSurface!,
      region: visibleRect,
      size: codedSize,
      flipped: true,
      outputMode: 'opaque',
      captureTimeNs: '0',
    });
    texture.release();
    isSubmitting = false;
    const next = waiting;
    waiting = null;
    if (next) submit(next);
  }
  stage.on('paint', (texture) => {
    painted += 1;
    if (isStill) return texture!.release();
    if (!isSubmitting) return submit(texture!);
    waiting?.release();
    waiting = texture;
  });
  stage.startPainting();
  await stage.loadURL(pathToFileURL(join(folder, '../page/stage.html')).href);
}

shell.app.once('ready', run);
process.once('disconnect', shell.app.quit);
