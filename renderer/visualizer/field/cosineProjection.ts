import type { BasisFamily, BoundaryMode } from '#engine';
import type { SlicedWork } from '../gpu/slicedWork';
import { triplePlace } from './sortedPlaces';

/**
 * How the energies of all shell pairs add up to a field of cosines, one for each axis. Products of two modes
 * are sums of such cosines, and swapping axes changes nothing: sorted frequencies kx ≤ ky ≤ kz say everything.
 */
export interface CosineProjection {
  /** Cosine frequencies along each axis. */
  readonly width: number;
  /** Where the entries of each sorted triple begin, in the order of `triplePlace`, and where the last one ends. */
  readonly offsets: Uint32Array;
  /** Four numbers each: two shells, low then high, and the weights of their pressure and velocity. */
  readonly entries: Float64Array;
}

/** One standing wave: a permutation of its family's indices. */
interface ProjectionTerm {
  /** The indices halved: sums and differences of two modes' are whole. */
  readonly order: readonly number[];
  readonly direction: readonly number[];
  readonly amplitude: number;
}

function validateBroadbandReflection(families: readonly BasisFamily[], boundaryMode: BoundaryMode) {
  if (boundaryMode !== 'neumann' && boundaryMode !== 'dirichlet') {
    throw new RangeError('unsupported broadband boundary');
  }
  const parity = boundaryMode === 'neumann' ? 0 : 1;
  const fits = ({ u, v, w }: BasisFamily) =>
    [u, v, w].every((index) => Number.isSafeInteger(index) && index >= parity && index % 2 === parity) &&
    u + v + w > 0;
  if (families.length === 0 || !families.every(fits)) {
    throw new RangeError(
      parity
        ? 'reflection requires positive odd Dirichlet families'
        : 'reflection requires even nonuniform Neumann families',
    );
  }
}

function listTerms({ u, v, w, sourceAmplitudeOverlap }: BasisFamily): ProjectionTerm[] {
  const permutations = [
    [u, v, w],
    [u, w, v],
    [v, u, w],
    [v, w, u],
    [w, u, v],
    [w, v, u],
  ];
  const distinct = [...new Map(permutations.map((indices) => [indices.join(), indices])).values()];
  const active = permutations[0]!.filter((index) => index > 0).length;
  const amplitude = sourceAmplitudeOverlap * Math.sqrt(2 ** active / distinct.length);
  const length = Math.hypot(u, v, w);
  return distinct.map((indices) => ({
    order: indices.map((index) => index / 2),
    direction: indices.map((index) => index / length),
    amplitude,
  }));
}

function groupTermsByShell(families: readonly BasisFamily[], shellCount: number) {
  const shells: ProjectionTerm[][] = Array.from({ length: shellCount }, () => []);
  const seen = new Set<string>();
  for (const family of families) {
    const terms = shells[family.shellIndex];
    if (!terms || !Number.isFinite(family.sourceAmplitudeOverlap)) {
      throw new RangeError('cosine projection requires valid shell mapping and overlap');
    }
    const name = [family.u, family.v, family.w].sort((a, b) => a - b).join();
    if (seen.has(name)) throw new RangeError('duplicate cosine family');
    seen.add(name);
    terms.push(...listTerms(family));
  }
  return shells;
}

/** Multiplies out all pairs of standing waves; pauses after each shell. */
export function* buildCosineProjection({
  families,
  shellCount,
  boundaryMode,
}: {
  readonly families: readonly BasisFamily[];
  readonly shellCount: number;
  readonly boundaryMode: BoundaryMode;
}): SlicedWork<CosineProjection> {
  validateBroadbandReflection(families, boundaryMode);
  if (!Number.isSafeInteger(shellCount) || shellCount < 1) {
    throw new RangeError('cosine projection requires a finite topology');
  }
  const shells = groupTermsByShell(families, shellCount);
  const width = 1 + Math.max(...families.flatMap(({ u, v, w }) => [u, v, w]));
  const tripleCount = triplePlace(width - 1, width - 1, width - 1) + 1;

  // One shell pair at a time, added up in a small dense table; what it holds is then listed by pair.
  const weights = new Float64Array(2 * tripleCount);
  const counts = new Uint32Array(tripleCount);
  const found: number[] = []; // triple, low shell, high shell, pressure weight, velocity weight
  for (let high = 0; high < shellCount; high++) {
    for (let low = 0; low <= high; low++) {
      addPair(shells[low]!, shells[high]!, low === high, boundaryMode, weights);
      for (let triple = 0; triple < tripleCount; triple++) {
        const pressure = weights[2 * triple]!;
        const velocity = weights[2 * triple + 1]!;
        if (pressure === 0 && velocity === 0) continue;
        found.push(triple, low, high, pressure, velocity);
        counts[triple]!++;
        weights[2 * triple] = weights[2 * triple + 1] = 0;
      }
    }
    yield;
  }

  const offsets = new Uint32Array(tripleCount + 1);
  for (let triple = 0; triple < tripleCount; triple++)
    offsets[triple + 1] = offsets[triple]! + counts[triple]!;
  const next = offsets.slice();
  const entries = new Float64Array((4 * found.length) / 5);
  for (let at = 0; at < found.length; at += 5) {
    const entry = 4 * next[found[at]!]!++;
    for (let part = 0; part < 4; part++) entries[entry + part] = found[at + 1 + part]!;
  }
  return { width, offsets, entries };
}

/**
 * Adds the products of two shells' waves. Each splits into eight: along every axis the sum and the difference
 * of the two frequencies, and motion along that axis changes sign with the sum.
 */
function addPair(
  first: readonly ProjectionTerm[],
  second: readonly ProjectionTerm[],
  sameShell: boolean,
  boundaryMode: BoundaryMode,
  weights: Float64Array,
) {
  const sumSign = boundaryMode === 'dirichlet' ? -1 : 1;
  first.forEach((a, position) => {
    for (let other = sameShell ? position : 0; other < second.length; other++) {
      const b = second[other]!;
      const factor = (a.amplitude * b.amplitude * (sameShell && other === position ? 1 : 2)) / 8;
      const [ax, ay, az] = a.order as [number, number, number];
      const [bx, by, bz] = b.order as [number, number, number];
      const dx = a.direction[0]! * b.direction[0]!;
      const dy = a.direction[1]! * b.direction[1]!;
      const dz = a.direction[2]! * b.direction[2]!;
      for (let pattern = 0; pattern < 8; pattern++) {
        const sumX = pattern & 1;
        const sumY = pattern & 2;
        const sumZ = pattern & 4;
        const kx = sumX ? ax + bx : Math.abs(ax - bx);
        const ky = sumY ? ay + by : Math.abs(ay - by);
        if (kx > ky) continue;
        const kz = sumZ ? az + bz : Math.abs(az - bz);
        if (ky > kz) continue;
        const sign = (sumX ? sumSign : 1) * (sumY ? sumSign : 1) * (sumZ ? sumSign : 1);
        const motion = (sumX ? -dx : dx) + (sumY ? -dy : dy) + (sumZ ? -dz : dz);
        const at = 2 * triplePlace(kx, ky, kz);
        weights[at]! += factor * sign;
        weights[at + 1]! += factor * sign * motion;
      }
    }
  });
}
