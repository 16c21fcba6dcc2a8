// A program that has nothing but a shell, to try what the product doesn't use yet.
import { writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { createShell, type Port, type Rectangle, type WindowOptions } from '#shell';

const folder = dirname(fileURLToPath(import.meta.url));
const helper = process.argv.includes('--helper') ? 'helper' : undefined;
const shell = createShell({ pagesFolder: join(folder, '../page'), helper });
const { app, channels } = shell;
shell.sessions.default.setPermissionRequestRule((permission) => permission === 'media');
shell.sessions.default.setPermissionCheckRule((permission) => permission === 'media');
app.setPath('userData', process.env.TESSEL_TEST_USER_DATA_DIR!);
const isPrimary = helper !== undefined || app.requestSingleInstanceLock();
if (!isPrimary) app.quit();

interface PageFacts {
  readonly innerWidth: number;
  readonly innerHeight: number;
  readonly screenX: number;
  readonly screenY: number;
  readonly devicePixelRatio: number;
  readonly localStorage: { getItem(key: string): string | null };
  requestAnimationFrame(callback: (time: number) => void): void;
}

const echo = (port: Port) => {
  port.on('message', ({ data }) => port.postMessage(data));
  port.on('close', () => console.log('a port was closed'));
  port.start();
};

app.once('ready', async () => {
  if (!isPrimary) return;
  if (process.argv.includes('--relaunch')) {
    app.relaunch({ args: ['--relaunched'] });
    return app.quit();
  }
  if (process.argv.includes('--relaunched')) {
    writeFileSync(join(app.getPath('userData'), 'relaunched'), process.argv.slice(2).join());
    return app.exit();
  }
  if (process.argv.includes('--fail')) {
    await shell.dialogs.showErrorBox('The test could not start', 'A reason, and what to do about it.');
    app.exit(3);
  }
  const utility = shell.forkUtility(join(folder, 'utility.js'), { serviceName: 'Echo' });
  utility.stdout.resume();
  utility.on('exit', () => console.log('the utility has ended'));
  utility.on('message', (data) => console.log('the utility says', data));

  channels.handle('describe', (event, ...args: unknown[]) => ({
    args,
    kinds: args.map((value) => Object.prototype.toString.call(value)),
    address: event.senderFrame?.url,
    isMainFrame: event.senderFrame === event.sender.mainFrame,
  }));
  channels.handle('fail', () => {
    throw Object.assign(new TypeError('No such thing.'), { code: 'no-thing' });
  });
  channels.on('port-for-main', (event) => event.ports.forEach(echo));
  channels.on('port-for-utility', (event) => utility.postMessage({ isPcm: true }, event.ports));
  channels.on('port-please', (event) => {
    const [kept, sent] = shell.createPortPair();
    echo(kept);
    event.sender.send('port', 'here it is', [sent]);
  });
  channels.on('kill-utility', () => utility.kill());
  channels.handle('another-window', async () => {
    await open(400, 300).loaded;
    return shell.getAllWindows().length;
  });
  channels.handle('displays', () => shell.displays.getDisplays());
  shell.displays.on('displays-changed', () => console.log('displays', shell.displays.getDisplays().length));
  channels.handle('bounds', () => shell.getAllWindows()[0]!.getBounds());
  /** Fills a screen, follows it if it moves, and gives what its page sees of it. */
  channels.handle('fill-screen', async (_event, fillsScreen: Rectangle, movedTo?: Rectangle) => {
    const { window, loaded } = open(fillsScreen.width, fillsScreen.height, { fillsScreen });
    await loaded;
    if (movedTo && !(await window.followScreen(movedTo))) throw new Error('The window stays where it is.');
    const facts = await window.page.run(() => {
      const { innerWidth, innerHeight, screenX, screenY, devicePixelRatio } =
        globalThis as never as PageFacts;
      return { innerWidth, innerHeight, screenX, screenY, devicePixelRatio };
    });
    if (!process.argv.includes('--keep')) window.close();
    return facts;
  });
  /** A page that nobody sees: how large it is, how fast it runs and what it remembers. */
  channels.handle('hidden-window', async () => {
    const { window, loaded } = open(640, 360, { show: false });
    await loaded;
    const facts = await window.page.run(async () => {
      const { innerWidth, innerHeight, localStorage, requestAnimationFrame } =
        globalThis as never as PageFacts;
      for (let frames = 0; frames < 30; frames += 1) await new Promise(requestAnimationFrame);
      return { size: [innerWidth, innerHeight], kept: localStorage.getItem('kept') };
    });
    return { ...facts, isVisible: window.isVisible() };
  });
  channels.handle('run-in-page', async ({ sender }, value: unknown) => {
    const step = (given: unknown) => {
      const { document, navigator } = globalThis as unknown as {
        document: { title: string };
        navigator: { userActivation: { isActive: boolean } };
      };
      if (given === null) throw Object.assign(new Error('Nothing was given.'), { code: 'nothing' });
      return Promise.resolve({ given, title: document.title, isAsked: navigator.userActivation.isActive });
    };
    return sender.run(step, value);
  });
  /** Opens windows while the oldest one is on its way elsewhere, and greets each as soon as it has loaded. */
  channels.handle('windows-beside', async (_event, disturb: 'reload' | 'close', count: number) => {
    const [oldest] = shell.getAllWindows();
    for (let index = 0; index < count; index += 1) {
      if (disturb === 'reload') oldest!.page.reload();
      else if (index === 0) oldest!.close();
      const { window, loaded } = open(400, 300);
      await loaded;
      window.page.send('greeting', index);
    }
  });
  /** Sends ports to the utility and speaks on them at once; counts those on which the first words came back. */
  channels.handle('quick-ports', async (_event, count: number) => {
    const answers = Array.from({ length: count }, (_, index) => {
      const [kept, sent] = shell.createPortPair();
      const answered = new Promise((resolve) => kept.on('message', ({ data }) => resolve(data === index)));
      kept.start();
      utility.postMessage('a port', [sent]);
      kept.postMessage(index);
      return Promise.race([answered, new Promise((resolve) => setTimeout(resolve, 10_000, false))]);
    });
    return (await Promise.all(answers)).filter(Boolean).length;
  });
  channels.on('hello', (_event, values: { width: number }) => console.log('hello from', values.width));
  channels.on('leaving', ({ sender, senderFrame }) =>
    console.log('last words', senderFrame === sender.mainFrame ? 'of a page' : 'of nobody'),
  );
  channels.handle('processes', () => app.getProcesses());
  channels.handle('pick-file', () =>
    shell.dialogs.showOpenDialog(shell.getAllWindows()[0]!, {
      filters: [{ name: 'Text', extensions: ['txt'] }],
    }),
  );
  channels.handle('pick-save-path', () =>
    shell.dialogs.showSaveDialog(shell.getAllWindows()[0]!, {
      title: 'Save a trace',
      message: 'It stays here.',
      defaultName: 'proposed.pftrace',
      filters: [{ name: 'Perfetto trace', extensions: ['pftrace'] }],
    }),
  );
  channels.handle('trace', async (_event, path: string) => {
    await shell.contentTracing.start({
      recordingMode: 'record-until-full',
      bufferSizeKb: 4096,
      categories: ['blink'],
    });
    await shell.contentTracing.stop(path);
  });

  const { window } = open(640, 480);
  window.on('bounds-changed', () => console.log('moved to', window.getBounds()?.x));
});
app.on('window-all-closed', app.quit);
app.on('child-process-gone', (details) => console.log('gone', JSON.stringify(details)));

function open(width: number, height: number, options: Partial<WindowOptions> = {}) {
  const window = shell.createWindow({
    width,
    height,
    backgroundColor: '#101218',
    ...options,
    bridge: { scriptPath: join(folder, 'bridge.js'), values: { width }, arguments: [`--width=${width}`] },
  });
  window.page.setWindowOpenHandler((address) => {
    shell.openExternal(address).then(
      () => console.log('opened outside'),
      (error) => console.log(error.message),
    );
  });
  const loaded = window.loadURL(pathToFileURL(join(folder, '../page/index.html')).href);
  return { window, loaded };
}
