/** What the metal looks like: its colours, and how its bands run. */
export interface RingFxPresetMode {
  /** The first five are the stops of the palette. */
  readonly colors: readonly string[];
  /**
   * As many entries as there are colours: seven in `METAL` and in every colour list below.
   */
  readonly alphas: readonly number[];
  /** Where the pattern drifts to, in degrees. */
  readonly direction: number;
  readonly speed: number;
  readonly intensity: number;
  /**
   * 2.5 from `METAL` everywhere except in dark chromatic, which has 1.6.
   */
  readonly scale: number;
  readonly softness: number;
  readonly distortion: number;
  readonly complexity: number;
  readonly shape: number;
  readonly blur: number;
  /**
   * Not in `METAL`, so each mode has to give its own, as with `vigOpacity` and `colors`.
   */
  readonly vignette: number;
  readonly vigOpacity: number;
  /**
   * 1 unless a mode lowers it, as dark silver does to 0.88 and dark gold to 0.92.
   */
  readonly shaderOpacity: number;
}

/**
 * A name added here must also get an entry in `RING_FX_PRESETS`, or the record no longer
 * type-checks.
 */
export type RingFxPresetName = 'chromatic' | 'silver' | 'gold';
export type RingFxThemeMode = 'dark' | 'light';

interface RingFxPreset {
  readonly name: RingFxPresetName;
  readonly modes: Readonly<Record<RingFxThemeMode, RingFxPresetMode>>;
}

/**
 * What the modes have in common. It is spread first, so a value written after it in a mode wins.
 * The `alphas` array is not copied by the spread: all six modes hold the same one, and a change to
 * it would reach them all.
 */
const METAL = {
  alphas: [1, 1, 1, 1, 1, 1, 1],
  direction: 80,
  speed: 1.2,
  intensity: 2,
  scale: 2.5,
  softness: 0.18,
  distortion: 0.3,
  complexity: 0.68,
  shape: 1,
  blur: 1,
  shaderOpacity: 1,
};

/**
 * Each `name` repeats its key. The types accept any preset name there, so the two have to be kept
 * in step by hand.
 */
export const RING_FX_PRESETS: Readonly<Record<RingFxPresetName, RingFxPreset>> = {
  chromatic: {
    name: 'chromatic',
    modes: {
      dark: {
        ...METAL,
        colors: ['#000000', '#aae8ff', '#c5fe9e', '#f7888d', '#0d0d0d', '#fffdc3', '#007cff'],
        scale: 1.6,
        vignette: 0.26,
        vigOpacity: 0.6,
      },
      light: {
        ...METAL,
        colors: ['#ffffff', '#ffffff', '#ffffff', '#ffb3b3', '#adadad', '#f5ff70', '#007cff'],
        vignette: 0.24,
        vigOpacity: 0.16,
      },
    },
  },
  silver: {
    name: 'silver',
    modes: {
      dark: {
        ...METAL,
        colors: ['#000000', '#dedede', '#747270', '#e5e5e5', '#0d0d0d', '#ffffff', '#e6e6e6'],
        vignette: 0.26,
        vigOpacity: 0.6,
        shaderOpacity: 0.88,
      },
      light: {
        ...METAL,
        colors: ['#f6f6f6', '#ffffff', '#ffffff', '#f7f7f7', '#c9c9c9', '#d0d0d0', '#d1d1d1'],
        vignette: 0.2,
        vigOpacity: 0.26,
      },
    },
  },
  gold: {
    name: 'gold',
    modes: {
      dark: {
        ...METAL,
        colors: ['#000000', '#ffffff', '#ffffff', '#f7d488', '#0d0d0d', '#fffdc3', '#ffffff'],
        speed: 1,
        vignette: 0.26,
        vigOpacity: 0.6,
        shaderOpacity: 0.92,
      },
      light: {
        ...METAL,
        colors: ['#fff8e1', '#fffbe0', '#ffffff', '#fff6d6', '#d2c7a7', '#dcd2bc', '#f9f7e5'],
        vignette: 0.22,
        vigOpacity: 0.24,
      },
    },
  },
};
