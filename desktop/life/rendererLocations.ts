import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Where the built pages and what ships with them lie, beside the main program's folder. */
interface DesktopRendererLocations {
  readonly folder: string;
  /** The main window's page, as a file address. */
  readonly main: string;
  /** The page that renders the program, in the output helper. */
  readonly outputStage: string;
  /** The page that fills a screen with it. */
  readonly displayOutput: string;
  readonly demoAudioPath: string;
}

export function resolveDesktopRendererLocations(programFolder: string): DesktopRendererLocations {
  const folder = join(programFolder, '..', 'renderer');
  return Object.freeze({
    folder,
    main: pathToFileURL(join(folder, 'index.html')).href,
    outputStage: pathToFileURL(join(folder, 'output-stage.html')).href,
    displayOutput: pathToFileURL(join(folder, 'display-output.html')).href,
    demoAudioPath: join(folder, 'audio', 'tessel-demo.mp3'),
  });
}
