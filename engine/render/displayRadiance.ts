import { table } from '../table';

/** How scene radiance is folded into what a display can show: a soft shoulder above the knee, below a ceiling. */
export const DISPLAY_RADIANCE_DEFAULTS = table({
  displayKneeStart: 0.72,
  displayCeiling: 0.96,
  displayShoulderSoftness: 1.2,
  displayEpsilon: 1e-5,
  displayChannelCeiling: 0.985,
  preShoulderMaxChannel: 2,
});

/** Scales the root of an observation's normalisation energy into the 0 to 1 envelope that the picture follows. */
export const RESPONSE_ENVELOPE_GAIN = 2.5;
