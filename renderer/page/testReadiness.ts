declare global {
  /** Development builds only: true when both the controls and the picture answer. */
  var __tesselTestReady: boolean | undefined;
}

const ready = { controls: false, runtime: false };

function mark(part: keyof typeof ready): void {
  if (!DEV_BUILD || ready[part]) return;
  ready[part] = true;
  globalThis.__tesselTestReady = ready.controls && ready.runtime;
}

export const markControlsReady = () => mark('controls');
export const markRuntimeReady = () => mark('runtime');

export function resetTestReadiness(): void {
  ready.controls = ready.runtime = false;
  if (DEV_BUILD) delete globalThis.__tesselTestReady;
}
