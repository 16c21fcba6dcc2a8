const SIDES = ['width', 'height'] as const;

/**
 * Setting the size of a canvas empties it at once, and until something is drawn again the window shows a hole.
 * This holds a new size back until `apply`, to be called in the same task as the drawing.
 */
export function deferCanvasSize(canvas: HTMLCanvasElement): { apply: () => void } {
  const wanted = { width: canvas.width, height: canvas.height };
  const native = SIDES.map((side) => Object.getOwnPropertyDescriptor(HTMLCanvasElement.prototype, side)!);
  for (const side of SIDES) {
    Object.defineProperty(canvas, side, {
      configurable: true,
      get: () => wanted[side],
      set: (value: number) => {
        wanted[side] = value;
      },
    });
  }
  return {
    apply() {
      SIDES.forEach((side, index) => {
        const { get, set } = native[index]!;
        if (get!.call(canvas) !== wanted[side]) set!.call(canvas, wanted[side]);
      });
    },
  };
}
