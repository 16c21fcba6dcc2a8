import { until } from './tesselApp';
import type { VirtualDisplay } from './virtualDisplay';

/** Pictures come seconds late where a crowded processor draws them. */
const PATIENCE_MS = 60_000;

const readShare = (ring: readonly number[], test: (brightness: number, index: number) => boolean) =>
  ring.filter(test).length / ring.length;

/** Sees on the screen whether the picture shows a sound. */
export function openSoundWatch(display: VirtualDisplay) {
  /** How bright a ring around the window's middle is: the sound's volume fills it, the idle logo doesn't. */
  function readRing(): number[] {
    const { width, height, bytes } = display.readPixels();
    const ring: number[] = [];
    for (let y = 0; y < height; y += 2)
      for (let x = 0; x < width; x += 2) {
        const distance = Math.hypot(x - width / 2, y - height / 2) / height;
        const at = (y * width + x) * 4;
        if (distance > 0.12 && distance < 0.18)
          ring.push(Math.max(bytes[at]!, bytes[at + 1]!, bytes[at + 2]!));
      }
    return ring;
  }

  return {
    readVolume: () => readShare(readRing(), (brightness) => brightness > 60),
    /** What an earlier sound has left stands still. */
    async seeSound(): Promise<void> {
      const before = readRing();
      await until(
        'the volume moves with the sound',
        () => {
          const ring = readRing();
          const moved = readShare(ring, (brightness, index) => Math.abs(brightness - before[index]!) > 30);
          return moved > 0.1 && readShare(ring, (brightness) => brightness > 60) > 0.2;
        },
        PATIENCE_MS,
      );
    },
  };
}

export type SoundWatch = ReturnType<typeof openSoundWatch>;
