// The output-stage page's bridge, as the global `desktopApi`.
import { page } from '#shell/page';
import { createStagePageBridge } from './stagePageBridge';

/** Where the page can't be read from the canvas that it draws on, it shows each finished frame on another one. */
const findProgramCanvas = () =>
  document.querySelector<HTMLCanvasElement>('[data-testid="windows-output-compositor-canvas"]') ??
  document.querySelector('canvas');

page.expose('desktopApi', { ...createStagePageBridge(page, findProgramCanvas) });
