/** A sound as a function of time, the same wherever and however often it is played. Channel 0 is left. */
export type GeneratedSound = (timeSeconds: number, channel: number) => number;

const wave = (frequencyHz: number, timeSeconds: number, turns = 0) =>
  Math.sin(2 * Math.PI * (frequencyHz * timeSeconds + turns));

/** Noise that repeats itself exactly: a scrambled number for each 1/48000 s. */
function noise(timeSeconds: number, channel: number): number {
  const place = Math.round(timeSeconds * 48000) * 2 + channel;
  const scrambled = Math.imul(place ^ (place >>> 15), 0x2c1b3c6d);
  return (Math.imul(scrambled ^ (scrambled >>> 12), 0x297a2d39) >>> 8) / 2 ** 23 - 1;
}

export function tone(frequencyHz: number, amplitude = 0.5): GeneratedSound {
  return (timeSeconds) => amplitude * wave(frequencyHz, timeSeconds);
}

const silence: GeneratedSound = () => 0;

/** Four held notes with overtones, spread over both channels. */
const chord: GeneratedSound = (timeSeconds, channel) => {
  let sum = 0;
  for (const [note, frequencyHz] of [261.63, 329.63, 392, 523.25].entries())
    for (const overtone of [1, 2, 3])
      sum += wave(frequencyHz * overtone, timeSeconds, 0.13 * note * channel) / overtone ** 1.5;
  return 0.12 * sum;
};

/** Two beats a second: a falling drum on each, a burst of noise between them. */
const beat: GeneratedSound = (timeSeconds, channel) => {
  const sinceDrum = timeSeconds % 0.5;
  const sinceBurst = (timeSeconds + 0.25) % 0.5;
  const drumTurns = 60 * sinceDrum + 9 * (1 - Math.exp(-sinceDrum * 25));
  return (
    0.8 * Math.exp(-sinceDrum * 9) * Math.sin(2 * Math.PI * drumTurns) +
    0.3 * Math.exp(-sinceBurst * 30) * noise(timeSeconds, channel)
  );
};

/** A vowel that glides up and down: overtones of one voice, lifted around three resonances of a throat. */
const voice: GeneratedSound = (timeSeconds, channel) => {
  const pitchHz = 210 + 60 * wave(0.7, timeSeconds);
  const turns =
    210 * timeSeconds + (60 / (2 * Math.PI * 0.7)) * (1 - Math.cos(2 * Math.PI * 0.7 * timeSeconds));
  let sum = 0;
  for (let overtone = 1; overtone * pitchHz < 4000; overtone++) {
    const lift = [700, 1220, 2600].reduce(
      (total, resonanceHz) => total + Math.exp(-(((overtone * pitchHz - resonanceHz) / 180) ** 2)),
      0.15,
    );
    sum += (lift / Math.sqrt(overtone)) * Math.sin(2 * Math.PI * overtone * turns + 0.4 * channel);
  }
  return 0.18 * sum;
};

export const GENERATED_SOUNDS = { chord, beat, voice, silence } as const satisfies Record<
  string,
  GeneratedSound
>;
export type GeneratedSoundName = keyof typeof GENERATED_SOUNDS;
