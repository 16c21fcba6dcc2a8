// Colour bars in place of the show: a helper holds the program session and fills a window with it, this process shows
// the preview, and whoever likes receives the program.
import { fork } from 'node:child_process';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { createMonitorCapabilityTransport } from '@tessel/vexan';
import { OUTPUT_HELPER_MESSAGE_TYPES, PROGRAM_MONITOR_CHANNELS } from '#shared';
import { createShell } from '#shell';
import { createProgramMonitorHost } from '../../desktop/output/monitor/programMonitorHost';
import { serveMonitorHost } from '../../desktop/output/monitor/serveMonitorHost';
import { pushTo } from '../../desktop/rules/serveContract';
import { COUNT_FRAMES, type FromHelper, type ToHelper } from './messages';

const folder = dirname(fileURLToPath(import.meta.url));
const shell = createShell({ pagesFolder: join(folder, '../page') });
shell.app.setPath('userData', process.env.TESSEL_TEST_USER_DATA_DIR!);

shell.app.once('ready', () => {
  const window = shell.createWindow({
    width: 1400,
    height: 760,
    backgroundColor: '#101218',
    bridge: { scriptPath: join(folder, 'bridge.js') },
  });
  const helper = fork(join(folder, 'helper.js'));
  const asked = new Map<number, (answer: Extract<FromHelper, { answer: number }>) => void>();
  const ask = (command: string, payload?: unknown) =>
    new Promise((resolve, reject) => {
      asked.set(asked.size, ({ result, error }) => (error ? reject(new Error(error)) : resolve(result)));
      helper.send({ ask: asked.size - 1, command, payload } satisfies ToHelper);
    });
  shell.channels.handle(COUNT_FRAMES, () => ask(COUNT_FRAMES));
  const host = createProgramMonitorHost<typeof helper>({
    getMainWindow: () => (window.isDestroyed() ? null : window),
    sharedTextureApi: shell.sharedTextures,
    openTransport: createMonitorCapabilityTransport,
    invokeProducer: (_child, command, payload) => ask(command, payload),
    notifyProducer: (child, message) => void (child.connected && child.send(message)),
    onState: (state) => pushTo(window.page, PROGRAM_MONITOR_CHANNELS, 'subscribeState', state),
  });
  serveMonitorHost(shell.channels, PROGRAM_MONITOR_CHANNELS, () => host);

  const types = OUTPUT_HELPER_MESSAGE_TYPES;
  helper.on('message', (message: FromHelper) => {
    if ('answer' in message) asked.get(message.answer)?.(message);
    else if (message.type === types.programMonitorReady) host.producerReady(helper, message.program);
    else if (message.type === types.programMonitorFrame) host.receiveFrame(helper, message.frame);
    else if (message.type === types.programMonitorError) host.producerError(helper, message.failure);
    else host.producerStopped(helper, message.identity);
  });
  helper.on('exit', () => host.producerExited(helper));
  let still = false;
  process.on('SIGUSR2', () => {
    still = !still;
    helper.send({ still } satisfies ToHelper);
  });
  // The helper ends first: its browsers write into the same data folder.
  shell.app.on('before-quit', (event) => {
    if (!helper.connected) return;
    event.preventDefault();
    host.dispose();
    helper.once('exit', () => shell.app.quit());
    helper.disconnect();
  });
  window.on('closed', () => shell.app.quit());
  window.loadURL(pathToFileURL(join(folder, '../page/index.html')).href);
});
