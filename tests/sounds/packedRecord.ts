const ARRAY_KINDS = { Float64Array, Float32Array, Uint16Array };
type ArrayKind = keyof typeof ARRAY_KINDS;
type NumberArray = Float64Array | Float32Array | Uint16Array;

/** An array as text. Symmetric matrices keep one triangle only, and spectra need no more than 32 bits. */
interface PackedArray {
  readonly kind: ArrayKind;
  readonly packing?: 'triangle' | 'single';
  readonly base64: string;
}

/** An array in which nothing stands. */
interface PackedZeros {
  readonly kind: ArrayKind;
  readonly zeros: number;
}

const PACKINGS: Record<string, PackedArray['packing']> = {
  pressureMoments: 'triangle',
  velocityMoments: 'triangle',
  inputSpectrum: 'single',
};

function toBase64(array: NumberArray): string {
  const bytes = new Uint8Array(array.buffer, array.byteOffset, array.byteLength);
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}

function packTriangle(matrix: NumberArray): Float64Array {
  const size = Math.sqrt(matrix.length);
  return Float64Array.from(matrix.filter((_, index) => index % size <= Math.floor(index / size)));
}

function unpackTriangle(triangle: ArrayLike<number>): Float64Array {
  const size = (Math.sqrt(8 * triangle.length + 1) - 1) / 2;
  return Float64Array.from({ length: size * size }, (_, index) => {
    const [column, row] = [index % size, Math.floor(index / size)].sort((left, right) => left - right);
    return triangle[(row! * (row! + 1)) / 2 + column!]!;
  });
}

/** Turns a record with typed arrays, at any depth, into plain JSON. */
export function packRecord(record: object): object {
  return Object.fromEntries(
    Object.entries(record).map(([key, value]) => {
      if (!ArrayBuffer.isView(value))
        return [key, typeof value === 'object' && value !== null ? packRecord(value) : value];
      const array = value as NumberArray;
      const kind = array.constructor.name as ArrayKind;
      if (array.every((element) => element === 0))
        return [key, { kind, zeros: array.length } satisfies PackedZeros];
      const packing = PACKINGS[key];
      const slim =
        packing === 'triangle'
          ? packTriangle(array)
          : packing === 'single'
            ? Float32Array.from(array)
            : array;
      return [key, { kind, packing, base64: toBase64(slim) } satisfies PackedArray];
    }),
  );
}

export function unpackRecord<T>(packed: object): T {
  return Object.fromEntries(
    Object.entries(packed).map(([key, value]) => {
      if (typeof value !== 'object' || value === null) return [key, value];
      if ('zeros' in value) return [key, new ARRAY_KINDS[(value as PackedZeros).kind](value.zeros)];
      if (!('base64' in value)) return [key, unpackRecord(value)];
      const { kind, packing, base64 } = value as PackedArray;
      const { buffer } = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
      if (packing === 'triangle') return [key, unpackTriangle(new Float64Array(buffer))];
      if (packing === 'single') return [key, Float64Array.from(new Float32Array(buffer))];
      return [key, new ARRAY_KINDS[kind](buffer)];
    }),
  ) as T;
}
