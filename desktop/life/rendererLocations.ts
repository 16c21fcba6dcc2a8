import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Where the pages and what ships with them lie. */
interface DesktopRendererLocations {
  /** The built ones, beside the main program's folder. */
  readonly pagesFolder: string;
  /** The server that pages come from instead while they are worked on. */
  readonly devServerUrl: string | undefined;
  /** The main window's page, as an address in either. */
  readonly main: string;
  /** The page that renders the program, in the output helper. */
  readonly outputStage: string;
  /** The page that fills a screen with it. */
  readonly displayOutput: string;
  readonly demoAudioPath: string;
}

export function resolveDesktopRendererLocations(
  programFolder: string,
  givenServer = DEV_BUILD ? process.env.TESSEL_DEV_SERVER_URL : undefined,
): DesktopRendererLocations {
  const pagesFolder = join(programFolder, '..', 'renderer');
  const devServerUrl = givenServer ? readLoopbackAddress(givenServer) : undefined;
  const locate = (page: string) => new URL(page, devServerUrl ?? `${pathToFileURL(pagesFolder)}/`).href;
  return Object.freeze({
    pagesFolder,
    devServerUrl,
    main: locate('index.html'),
    outputStage: locate('output-stage.html'),
    displayOutput: locate('display-output.html'),
    demoAudioPath: join(pagesFolder, 'audio', 'tessel-demo.mp3'),
  });
}

/** Pages may do what Tessel may: whoever serves them must be at work on this machine. */
function readLoopbackAddress(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : null;
  const isLoopback =
    url?.protocol === 'http:' &&
    ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname) &&
    url.username === '' &&
    url.password === '';
  if (!isLoopback) throw new Error('Desktop development renderer must use loopback HTTP.');
  return url.href;
}
