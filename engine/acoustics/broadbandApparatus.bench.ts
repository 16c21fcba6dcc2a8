import { test } from 'vitest';
import { CAVITY_ACOUSTIC_DEFAULTS, createBroadbandApparatus } from '#engine';

test('the default basis', () => {
  // A new linewidth each time: equal apparatus would come from the cache.
  const times = Array.from({ length: 20 }, (_, run) => {
    const cavityAcousticScale = { ...CAVITY_ACOUSTIC_DEFAULTS, modalLoadLinewidthHz: 7 + run };
    const start = performance.now();
    createBroadbandApparatus({
      boundaryMode: 'neumann',
      cavityAcousticScale,
      sampleRate: 48000,
      channelCount: 2,
    });
    return performance.now() - start;
  });
  const median = times.toSorted((left, right) => left - right)[times.length / 2]!;
  console.log(`basis of 59 shells: first ${times[0]!.toFixed(1)} ms, median ${median.toFixed(1)} ms`);
});
