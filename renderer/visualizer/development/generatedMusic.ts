import { createWaveFile } from '../../audio/testing/waveFile';

/** Four bars, each a root and the chord over it, in half tones above 110 Hz. */
const BARS = [
  { root: 0, chord: [12, 19, 24, 28] },
  { root: -4, chord: [8, 15, 24, 27] },
  { root: -9, chord: [15, 19, 22, 27] },
  { root: -2, chord: [10, 17, 22, 26] },
];
const BEAT_SECONDS = 0.5;

const pitch = (halfTones: number) => 110 * 2 ** (halfTones / 12);
const wave = (frequencyHz: number, seconds: number) => Math.sin(2 * Math.PI * frequencyHz * seconds);

/** A piece with a pulse, held chords and a wandering voice: enough for a picture to have something to follow. */
function playNote(seconds: number, channel: number): number {
  const beat = Math.floor(seconds / BEAT_SECONDS);
  const sinceBeat = seconds % BEAT_SECONDS;
  const { root, chord } = BARS[Math.floor(beat / 4) % BARS.length]!;
  const drum = 0.5 * Math.exp(-9 * sinceBeat) * wave(55 + 40 * Math.exp(-25 * sinceBeat), sinceBeat);
  const bass = 0.2 * Math.exp(-2 * sinceBeat) * wave(pitch(root), seconds);
  const pad = chord.reduce((sum, note, index) => sum + wave(pitch(note) + 0.3 * index * channel, seconds), 0);
  const melody = Math.exp(-5 * sinceBeat) * wave(pitch(chord[(beat * 3) % chord.length]! + 12), seconds);
  return drum + bass + 0.06 * pad + 0.15 * melody;
}

export function createGeneratedMusic(seconds = 32, sampleRate = 44100): File {
  const channels = [0, 1].map((channel) =>
    Float32Array.from({ length: seconds * sampleRate }, (_, frame) => playNote(frame / sampleRate, channel)),
  );
  return createWaveFile(channels, sampleRate, 'generated.wav');
}
