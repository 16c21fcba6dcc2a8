// Makes the demo track, public/audio/tessel-demo.mp3: run `node tools/assets/makeDemoTrack.mjs` after a change here.
//
// The piece is tuned to the cavity that Tessel shows. A cube of water, 6.25 m wide, resonates at 118.4 Hz times the
// root of every sum of three squares. Whole multiples of 118.4 Hz are among them and make pure, bright harmony: they
// carry the melody. The others lie between the keys of any instrument; the middle part glides through them.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Mp3Encoder } from '@breezystack/lamejs';
import { ROOT } from '../prepare.mjs';

const SAMPLE_RATE = 44100;
const KILOBITS = 160;
const FUNDAMENTAL = 1480 / (2 * 6.25);
const BEAT = 60 / 76;
const BARS = 27;
const LENGTH = Math.ceil((BARS * 4 * BEAT + 3) * SAMPLE_RATE);
const PEAK = 0.84;

const harmonic = (number) => FUNDAMENTAL * number;
const mode = (sumOfSquares) => FUNDAMENTAL * Math.sqrt(sumOfSquares);

/** Sound and the part of it that goes into the room, left and right. */
const dry = [new Float32Array(LENGTH), new Float32Array(LENGTH)];
const room = [new Float32Array(LENGTH), new Float32Array(LENGTH)];

let seed = 7;
const random = () => {
  seed = (seed * 1664525 + 1013904223) % 2 ** 32;
  return seed / 2 ** 32;
};

/**
 * Adds one voice. `shape` gives its loudness at a time in seconds, `pitch` its frequency.
 * @param {{ start: number, length: number, pan?: number, send?: number, pitch: (t: number) => number,
 *   shape: (t: number) => number, partials?: [number, number][] }} voice
 */
function sing({ start, length, pan = 0, send = 0.3, pitch, shape, partials = [[1, 1]] }) {
  const first = Math.round(start * BEAT * SAMPLE_RATE);
  const count = Math.min(Math.round(length * SAMPLE_RATE), LENGTH - first);
  const sides = [Math.cos(((pan + 1) * Math.PI) / 4), Math.sin(((pan + 1) * Math.PI) / 4)];
  const phases = partials.map(() => random());
  for (let index = 0; index < count; index++) {
    const time = index / SAMPLE_RATE;
    const frequency = pitch(time);
    let sound = 0;
    partials.forEach(([ratio, level], partial) => {
      phases[partial] += (frequency * ratio) / SAMPLE_RATE;
      sound += level * Math.sin(2 * Math.PI * phases[partial]);
    });
    sound *= shape(time);
    for (const side of [0, 1]) {
      dry[side][first + index] += sound * sides[side];
      room[side][first + index] += sound * sides[side] * send;
    }
  }
}

const smooth = (x) => {
  const t = Math.min(1, Math.max(0, x));
  return t * t * (3 - 2 * t);
};

/** A glass bowl, struck softly. */
function bowl(beat, frequency, { level = 0.2, ring = 2.6, pan = 0 } = {}) {
  sing({
    start: beat,
    length: ring * 2.4,
    pan,
    send: 0.5,
    pitch: () => frequency,
    shape: (t) => level * smooth(t / 0.012) * Math.exp(-t / (ring / 2.2)),
    partials: [
      [1, 1],
      [2.0007, 0.12],
      [2.756, 0.05 * Math.min(1, 700 / frequency)],
    ],
  });
}

/** A breath of sound that swells and fades; two voices of almost one pitch make it shimmer. */
function swell(beat, beats, frequency, { level = 0.07, pan = 0, to = frequency } = {}) {
  const length = beats * BEAT + 1.2;
  for (const [detune, side] of [
    [0.9991, pan - 0.35],
    [1.0009, pan + 0.35],
  ]) {
    sing({
      start: beat,
      length,
      pan: Math.max(-1, Math.min(1, side)),
      send: 0.35,
      pitch: (t) => frequency * (to / frequency) ** smooth((t - length * 0.2) / (length * 0.55)) * detune,
      shape: (t) => (level / 2) * smooth(t / (length * 0.4)) * smooth((length - t) / (length * 0.45)),
      partials: [
        [1, 1],
        [2, 0.14],
        [3, 0.04],
      ],
    });
  }
}

/** The pulse: a soft drum that falls onto the cavity's lowest strong tone and rings there. */
function pulse(beat, level = 0.5) {
  sing({
    start: beat,
    length: 0.5,
    send: 0.06,
    pitch: (t) => FUNDAMENTAL / 2 + 150 * Math.exp(-t / 0.022),
    shape: (t) => level * smooth(t / 0.003) * Math.exp(-t / 0.12),
  });
  sing({
    start: beat,
    length: 0.35,
    send: 0.1,
    pitch: () => harmonic(2),
    shape: (t) => level * 0.32 * smooth(t / 0.004) * Math.exp(-t / 0.07),
  });
}

/** A grain of sand, for the off-beats. */
function grain(beat, level, pan) {
  const frequency = mode(112 + Math.floor(random() * 40));
  sing({
    start: beat,
    length: 0.12,
    pan,
    send: 0.4,
    pitch: () => frequency,
    shape: (t) => level * smooth(t / 0.002) * Math.exp(-t / 0.022),
  });
}

/** Notes as [beat in the bar, number of the harmonic]. */
const ARPEGGIOS = [
  [
    [0, 4],
    [0.5, 6],
    [1, 8],
    [1.5, 10],
    [2, 9],
    [2.5, 6],
    [3, 8],
    [3.5, 5],
  ],
  [
    [0, 4],
    [0.5, 5],
    [1, 7],
    [1.5, 10],
    [2, 12],
    [2.5, 7],
    [3, 9],
    [3.5, 6],
  ],
  [
    [0, 3],
    [0.5, 6],
    [1, 9],
    [1.5, 12],
    [2, 10],
    [2.5, 9],
    [3, 6],
    [3.5, 8],
  ],
  [
    [0, 4],
    [0.5, 6],
    [1, 8],
    [1.5, 9],
    [2, 8],
    [2.5, 6],
    [3, 5],
    [3.5, 4],
  ],
];
const CHORDS = [
  [2, 3, 5],
  [2, 3.5, 5],
  [3, 4.5, 6],
  [2, 4, 6],
];

// Bars 0 to 4: single tones in the dark, each left to ring until the next one answers.
[
  [0, 2],
  [4, 3],
  [7, 4],
  [8, 2.5],
  [11, 5],
  [12, 3],
  [14, 6],
  [15, 5],
  [16, 4],
  [17.5, 8],
  [18.5, 6],
].forEach(([beat, number], index) => {
  bowl(beat, harmonic(number), { level: 0.05 + 0.005 * index, ring: 4, pan: index % 2 ? 0.4 : -0.4 });
});
swell(4, 8, harmonic(2), { level: 0.025 });
swell(12, 8, harmonic(3), { level: 0.04 });

// Bars 5 to 10: the pulse, and a figure that turns above it.
for (let bar = 5; bar < 11; bar++) {
  const strength = (bar - 5) / 5;
  pulse(4 * bar, 0.26 + 0.1 * strength);
  pulse(4 * bar + 2.5, 0.16 + 0.1 * strength);
  ARPEGGIOS[(bar - 5) % 4].forEach(([beat, number], index) => {
    if (bar < 7 && index % 2) return;
    bowl(4 * bar + beat, harmonic(number), {
      level: 0.06 + 0.04 * strength,
      ring: 1.1,
      pan: 0.7 * Math.sin(index * 1.9),
    });
  });
  CHORDS[(bar - 5) % 4].forEach((number, index) => {
    swell(4 * bar, 4, harmonic(number), { level: 0.035 + 0.03 * strength, pan: (index - 1) * 0.5 });
  });
}

// Bars 11 to 15: everything stops, and two slow tones wander through the modes between the harmonics.
const WANDER = [4, 6, 5, 11, 9, 18, 14, 29, 22, 36];
for (let step = 0; step < 9; step++) {
  swell(44 + 2.1 * step, 3, mode(WANDER[step]), {
    level: 0.11,
    to: mode(WANDER[step + 1]),
    pan: step % 2 ? 0.25 : -0.25,
  });
  if (step % 2) bowl(44 + 2.1 * step, mode(WANDER[step] * 4), { level: 0.05, ring: 3, pan: -0.5 });
}
for (let beat = 58; beat < 64; beat += 0.5) grain(beat, 0.02 + (beat - 58) * 0.014, Math.sin(beat * 3));

// Bars 16 to 23: full.
for (let bar = 16; bar < 24; bar++) {
  for (const [beat, level] of [
    [0, 0.58],
    [1.5, 0.3],
    [2, 0.48],
    [3.25, bar % 2 ? 0.3 : 0],
  ]) {
    if (level > 0) pulse(4 * bar + beat, level);
  }
  ARPEGGIOS[(bar + 1) % 4].forEach(([beat, number], index) => {
    bowl(4 * bar + beat, harmonic(number), {
      level: 0.15,
      ring: 0.9,
      pan: 0.8 * Math.sin(index * 2.3 + bar),
    });
    if (bar >= 20)
      bowl(4 * bar + beat + 0.25, harmonic(Math.min(12, number + 2)), { level: 0.07, ring: 0.6, pan: -0.6 });
    grain(4 * bar + beat + 0.25, 0.07, Math.sin(index * 5 + bar));
  });
  CHORDS[(bar + 1) % 4].forEach((number, index) => {
    swell(4 * bar, 4, harmonic(number), { level: 0.14, pan: (index - 1) * 0.6 });
  });
}

// Bars 24 to 26: the first tones again, and the room.
[
  [96, 2],
  [96, 4],
  [97, 3],
  [98.5, 5],
  [100, 6],
  [102, 4],
  [104, 2],
].forEach(([beat, number], index) => {
  bowl(beat, harmonic(number), { level: 0.11 - 0.01 * index, ring: 5, pan: index % 2 ? 0.3 : -0.3 });
});
swell(96, 10, harmonic(2), { level: 0.04 });

/** A hall: eight echoes that feed each other, each a little duller every time round. */
function reverberate([left, right]) {
  const lengths = [1427, 1789, 2137, 2551, 2903, 3299, 3709, 4127];
  const lines = lengths.map((length) => new Float32Array(length));
  const dull = lengths.map(() => 0);
  const decay = lengths.map((length) => 10 ** ((-3 * length) / SAMPLE_RATE / 3.4));
  const output = [new Float32Array(LENGTH), new Float32Array(LENGTH)];
  for (let index = 0; index < LENGTH; index++) {
    const taps = lines.map((line, which) => line[index % lengths[which]]);
    const sum = taps.reduce((total, tap) => total + tap, 0) / 4;
    taps.forEach((tap, which) => {
      dull[which] += 0.62 * (tap - sum - dull[which]);
      lines[which][index % lengths[which]] = decay[which] * dull[which] + (which % 2 ? right : left)[index];
      output[which % 2][index] += tap * 0.35;
    });
  }
  return output;
}

const hall = reverberate(room);
const channels = dry.map((channel, side) => channel.map((sound, index) => sound + hall[side][index]));
// Peaks bend softly before they reach the top, so the full passages may be loud beside the quiet ones.
const loudest = channels.reduce(
  (most, channel) => channel.reduce((peak, sound) => Math.max(peak, Math.abs(sound)), most),
  0,
);
const drive = 1.6 / loudest;
const samples = channels.map((channel) =>
  Int16Array.from(channel, (sound, index) => {
    const ending = smooth((LENGTH - index) / (2.5 * SAMPLE_RATE));
    return Math.round((32767 * PEAK * ending * Math.tanh(drive * sound)) / Math.tanh(1.6));
  }),
);

const encoder = new Mp3Encoder(2, SAMPLE_RATE, KILOBITS);
const frames = [];
for (let start = 0; start < LENGTH; start += 1152) {
  frames.push(
    encoder.encodeBuffer(samples[0].subarray(start, start + 1152), samples[1].subarray(start, start + 1152)),
  );
}
frames.push(encoder.flush());
const track = Buffer.concat(
  frames.map((frame) => Buffer.from(frame.buffer, frame.byteOffset, frame.byteLength)),
);
writeFileSync(join(ROOT, 'public/audio/tessel-demo.mp3'), track);
console.log(`${(LENGTH / SAMPLE_RATE).toFixed(1)} s, ${(track.length / 1024).toFixed(0)} KB`);
