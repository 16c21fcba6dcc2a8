import type { PageShell } from '#shell/page';

/**
 * Gives out what the page shows on its topmost canvas, in the size in which it shows it: a machine without a GPU may
 * draw fewer pixels, and whoever receives the program must not notice by its size.
 */
export function createShownFrame(page: Pick<PageShell, 'giveFrame'>): () => void {
  let stretched: HTMLCanvasElement | null = null;
  return () => {
    const drawn = [...document.querySelectorAll('canvas')].at(-1);
    if (!drawn) return;
    const width = Math.round(innerWidth * devicePixelRatio);
    const height = Math.round(innerHeight * devicePixelRatio);
    if (drawn.width === width && drawn.height === height) return page.giveFrame(drawn);
    stretched ??= document.createElement('canvas');
    if (stretched.width !== width) stretched.width = width;
    if (stretched.height !== height) stretched.height = height;
    stretched.getContext('2d', { alpha: false })?.drawImage(drawn, 0, 0, width, height);
    page.giveFrame(stretched);
  };
}
