import type { ProgramMonitorRenderer } from './programMonitorPresenter';

/** Puts pixels on a 2d canvas: where everything is drawn in software, nothing is quicker. */
export function createProgramMonitorCanvasRenderer(canvas: HTMLCanvasElement): ProgramMonitorRenderer {
  const context = canvas.getContext('2d', { alpha: false });
  if (!context) throw new Error('Preview canvas is unavailable.');
  return {
    async draw({ image }, { width, height }) {
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
      context.putImageData(image as ImageData, 0, 0);
    },
    dispose: () => context.clearRect(0, 0, canvas.width, canvas.height),
  };
}
