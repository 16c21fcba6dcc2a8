import { writeFileSync } from 'node:fs';
import type { Page } from 'playwright';
import { openStructureReceiver } from '../desktop/automation/structureExport/structureReceiver.fixture';
import { createWaveFile } from '../renderer/audio/testing/waveFile';
import { analyseSound } from './sounds/analyseSound';
import { tone } from './sounds/generatedSounds';
import { until } from './tesselApp';

/** A crowded machine falls behind the sound, rests, and begins anew. */
const PATIENCE_MS = 90_000;
const RATE = 48000;

/** A sound file that goes on without a gap when it is repeated. */
export async function writeTone(path: string, frequency: number): Promise<void> {
  const samples = Float32Array.from({ length: RATE }, (_, at) => tone(frequency)(at / RATE, 0));
  writeFileSync(path, Buffer.from(await createWaveFile([samples], RATE).arrayBuffer()));
}

interface Moments {
  readonly pressureMoments: ArrayLike<number>;
  readonly velocityMoments: ArrayLike<number>;
}
/** How much each shell moves. */
const readShells = ({ pressureMoments, velocityMoments }: Moments, shellCount: number) =>
  Array.from({ length: shellCount }, (_, shell) => {
    const diagonal = shell * (shellCount + 1);
    return Math.sqrt(pressureMoments[diagonal]! + velocityMoments[diagonal]!);
  });

function expectShells(frequencies: readonly number[]): number[] {
  const mix = (timeSeconds: number) =>
    frequencies.reduce((sum, frequency) => sum + tone(frequency)(timeSeconds, 0), 0);
  for (const { observation, topology } of analyseSound(mix))
    if (observation.endSample > RATE) return readShells(observation, topology.shellCount);
  return [];
}

/** 1 for the same shells, however loud. */
function compare(ours: readonly number[], theirs: readonly number[]): number {
  const multiply = (a: readonly number[], b: readonly number[]) =>
    a.reduce((sum, value, at) => sum + value * b[at]!, 0);
  return multiply(ours, theirs) / Math.sqrt(multiply(ours, ours) * multiply(theirs, theirs));
}

/** Follows what the picture is made of, by the structure that Tessel sends to other programs. */
export async function openToneWatch(page: Page) {
  const receiver = await openStructureReceiver();
  const { port: targetPort } = receiver;
  const structureExport = {
    enabled: true,
    protocol: 'osc',
    targetHost: '127.0.0.1',
    targetPort,
    updateRateHz: 30,
  } as const;
  await page.evaluate((config) => desktopApi!.output.configureOutput(config), { structureExport });

  return {
    /** Waits until the picture is made of these tones, and of nothing else. */
    async seeTones(...frequencies: readonly number[]): Promise<void> {
      const expected = expectShells(frequencies);
      receiver.states.length = 0;
      await until(
        `the picture shows ${frequencies.join(' and ')} Hz`,
        () => {
          const state = receiver.states.at(-1);
          if (!state) return false;
          return compare(readShells(state.arrays as unknown as Moments, expected.length), expected) > 0.98;
        },
        PATIENCE_MS,
      );
    },
    close: receiver.close,
  };
}

export type ToneWatch = Awaited<ReturnType<typeof openToneWatch>>;
