/** The pitch that the circle begins with. */
const SPECTRAL_PHASE_REFERENCE_HZ = 440;

/** Where a frequency lies within its octave, 0 … 1; 0 for what is no frequency. */
export function spectralOctavePhase(frequencyHz: number, { phase = 0 } = {}): number {
  if (!(Number.isFinite(frequencyHz) && frequencyHz > 0)) return 0;
  const turns = Math.log2(frequencyHz / SPECTRAL_PHASE_REFERENCE_HZ) + (Number.isFinite(phase) ? phase : 0);
  return turns - Math.floor(turns);
}

/** That place on the pitch circle as its first and second harmonic: cos θ, sin θ, cos 2θ, sin 2θ. */
export function spectralPhaseHarmonics({
  frequencyHz = 0,
  phase = 0,
} = {}): [number, number, number, number] {
  const angle = 2 * Math.PI * spectralOctavePhase(frequencyHz, { phase });
  return [Math.cos(angle), Math.sin(angle), Math.cos(2 * angle), Math.sin(2 * angle)];
}

/** The pitch direction of the lowest of some modes: where an observer of them may start from. */
export function lowestModeSpectralDirection(
  modes: readonly { readonly responseFrequencyHz?: number; readonly naturalFrequencyHz?: number }[],
): [number, number] {
  const isFrequency = (value: number | undefined): value is number =>
    value !== undefined && Number.isFinite(value) && value > 0;
  const frequencies = modes
    .map(({ responseFrequencyHz, naturalFrequencyHz }) =>
      isFrequency(responseFrequencyHz) ? responseFrequencyHz : naturalFrequencyHz,
    )
    .filter(isFrequency);
  if (frequencies.length === 0) return [1, 0];
  const [x, y] = spectralPhaseHarmonics({ frequencyHz: Math.min(...frequencies) });
  return [x, y];
}
