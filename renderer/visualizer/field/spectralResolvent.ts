import { If, int, uniform, vec4 } from 'three/tsl';
import type { Node, UniformNode, WebGPURenderer } from 'three/webgpu';
import type { AudioFeatureObservationSpectrum } from '#engine';
import { createKernelTable, type StoreEntry } from '../gpu/gpuKernel';
import { createUploadTable, type GpuTable } from '../gpu/gpuTable';
import {
  foldBin,
  type ResponseFrame,
  type ResponseGains,
  WINDOW_REACH,
  WINDOW_TAPS,
  windowInputStride,
  windowScale,
} from './responseGains';
import { findSignificantBinCount } from './significantBins';
import { createSteepResponse } from './steepResponse';

/** Bins that one run of the shader computes on WebGPU: neighbours share most of what they read. */
const BINS_TOGETHER = 4;

/** The response spectrum of every shell, as later shaders read it. */
export interface ResponseSpectrum {
  /** Entry `shell` · N / 2 + bin - 1 holds (left re, im; right re, im): plane 0 the pressure, plane 1 the velocity. */
  readonly table: GpuTable;
  /** Bins 1 … `binCount` were computed; what lies beyond is below the rounding of a 32-bit sum. */
  readonly binCount: UniformNode<'int', number>;
}

/**
 * Recovers how every shell answered the last frame of input, seen through a Blackman window, as a one-sided
 * spectrum whose summed squares are the response's mean square.
 */
export function createSpectralResolvent({
  frame,
  hopSize,
  resonantBinCount,
  gains,
  useWebGL,
}: {
  readonly frame: ResponseFrame;
  readonly hopSize: number;
  /** Bins in which shells ring on when the input is silent. */
  readonly resonantBinCount: number;
  readonly gains: ResponseGains;
  readonly useWebGL: boolean;
}) {
  const { shellCount, channelCount, frameSize } = frame;
  const half = frameSize / 2;
  const stride = windowInputStride(frameSize);
  const share = useWebGL ? 1 : Math.min(BINS_TOGETHER, half);
  const steep = createSteepResponse(gains.steepBins, frame);

  const input = createUploadTable({ length: stride, useWebGL });
  const inputGains = createUploadTable({ length: stride * shellCount, useWebGL });
  inputGains.data.set(gains.inputGains);
  const boundaryGains = createUploadTable({ length: 2 * half * shellCount, useWebGL });
  boundaryGains.data.set(gains.boundaryGains);
  // For each shell (Δ pressure, Δ velocity of the left channel; of the right), then for each its steep run.
  const shells = createUploadTable({ length: 2 * shellCount, useWebGL });
  steep.runs.forEach(({ firstBin, binCount, place }, shell) => {
    shells.data.set([firstBin, binCount, 2 * place], 4 * (shellCount + shell));
  });
  const steepResponses = createUploadTable({ length: Math.max(1, steep.valueCount / 4), useWebGL });
  const output = createKernelTable({ length: half * shellCount, planes: 2, useWebGL });

  const binCount = uniform(half, 'int');
  const runsPerShell = uniform(half / share, 'int');
  const kernel = output.createKernel({
    name: 'TesselResponseSpectrum',
    invocations: (half / share) * shellCount,
    compute(invocation, store) {
      const shell = invocation.div(runsPerShell).toVar();
      const first = invocation.sub(shell.mul(runsPerShell)).mul(share).toVar();
      // Where every bin has its own run, most are spared.
      if (useWebGL) If(first.lessThan(binCount), () => respond(shell, first, store));
      else respond(shell, first, store);
    },
  });

  function respond(shell: Node<'int'>, first: Node<'int'>, store: StoreEntry) {
    // What the input does, at every bin that the window reaches.
    const responses = Array.from({ length: share + 2 * WINDOW_REACH }, (_, offset) => {
      const spectrum = input.read(first.add(offset)).toVar();
      const gain = inputGains.read(shell.mul(stride).add(first).add(offset)).toVar();
      const turned = vec4(spectrum.y.negate(), spectrum.x, spectrum.w.negate(), spectrum.z).toVar();
      return [
        spectrum.mul(gain.x).add(turned.mul(gain.y)).toVar(),
        spectrum.mul(gain.z).add(turned.mul(gain.w)).toVar(),
      ] as const;
    });
    const delta = shells.read(shell).toVar();
    const run = shells.read(shell.add(shellCount)).toVar();
    for (let offset = 0; offset < share; offset++) {
      const bin = first.add(offset).toVar();
      const entry = shell.mul(half).add(bin).toVar();
      const scale = bin.equal(half - 1).select(windowScale(half, frame), windowScale(1, frame));
      const [pressure, velocity] = ([0, 1] as const).map((part) => {
        const taps = WINDOW_TAPS.map((tap, at) => responses[offset + at]![part].mul(tap));
        const gain = boundaryGains.read(entry.add(part * half * shellCount)).toVar();
        const fromDelta = vec4(
          gain.xy.mul(delta.x).add(gain.zw.mul(delta.y)),
          gain.xy.mul(delta.z).add(gain.zw.mul(delta.w)),
        );
        return taps
          .reduce((sum, tap) => sum.add(tap))
          .mul(scale)
          .add(fromDelta)
          .toVar();
      }) as Node<'vec4'>[] as [Node<'vec4'>, Node<'vec4'>];
      const place = bin.sub(int(run.x)).toVar();
      If(place.greaterThanEqual(0).and(place.lessThan(int(run.y))), () => {
        const steepEntry = int(run.z).add(place.mul(2)).toVar();
        pressure.addAssign(steepResponses.read(steepEntry));
        velocity.addAssign(steepResponses.read(steepEntry.add(1)));
      });
      store(entry, [pressure, velocity]);
    }
  }

  let frameEndSample = -1;
  let isPending = false;

  function accept({ inputSpectrum, boundaryDelta }: AudioFeatureObservationSpectrum) {
    const steepValues = steep.evaluate(inputSpectrum, boundaryDelta);
    if (!steepValues.every(isFloat32)) {
      throw new RangeError('spectral precision correction exceeds Float32 range');
    }
    steepResponses.data.set(steepValues);
    for (let channel = 0; channel < channelCount; channel++) {
      for (let at = 0; at < stride; at++) {
        const bin = at + 1 - WINDOW_REACH;
        const folded = foldBin(bin, frameSize);
        const from = 2 * (channel * (half + 1) + folded);
        input.data[4 * at + 2 * channel] = inputSpectrum[from]!;
        input.data[4 * at + 2 * channel + 1] =
          folded === bin ? inputSpectrum[from + 1]! : -inputSpectrum[from + 1]!;
      }
      for (let shell = 0; shell < shellCount; shell++) {
        const from = 2 * (channel * shellCount + shell);
        shells.data[4 * shell + 2 * channel] = boundaryDelta[from]!;
        shells.data[4 * shell + 2 * channel + 1] = boundaryDelta[from + 1]!;
      }
    }
    for (const table of [input, shells, steepResponses]) table.upload();
    const significant = findSignificantBinCount(input.data, gains.power, resonantBinCount);
    binCount.value = significant;
    if (!useWebGL) {
      runsPerShell.value = significant / share;
      kernel.setInvocations((significant / share) * shellCount);
    }
  }

  return {
    spectrum: { table: output, binCount } satisfies ResponseSpectrum,
    textureBytes: [input, inputGains, boundaryGains, shells, steepResponses, output].reduce(
      (sum, table) => sum + table.bytes,
      0,
    ),
    /** Takes in an observation's frame; false when it is the one already taken in. */
    update(spectrum: AudioFeatureObservationSpectrum, { restartTimeline = false } = {}): boolean {
      const floor = restartTimeline ? -1 : frameEndSample;
      const { inputSpectrum, boundaryDelta } = spectrum;
      if (
        !Number.isSafeInteger(spectrum.frameEndSample) ||
        spectrum.frameEndSample < Math.max(0, floor) ||
        spectrum.frameEndSample % hopSize !== 0 ||
        inputSpectrum.length !== 2 * channelCount * (half + 1) ||
        boundaryDelta.length !== 2 * channelCount * shellCount ||
        !inputSpectrum.every(isFloat32) ||
        !boundaryDelta.every(isFloat32)
      ) {
        throw new RangeError('spectral window does not match this GPU cache');
      }
      if (spectrum.frameEndSample === floor) return false;
      accept(spectrum);
      frameEndSample = spectrum.frameEndSample;
      isPending = true;
      return true;
    },
    /** Computes the spectrum when there is a new one; says whether it did. */
    render(renderer: WebGPURenderer): boolean {
      if (!isPending) return false;
      kernel.run(renderer);
      isPending = false;
      return true;
    },
    kernels: [kernel],
    dispose() {
      for (const resource of [kernel, input, inputGains, boundaryGains, shells, steepResponses, output]) {
        resource.dispose();
      }
    },
  };
}

const isFloat32 = (value: number) => Number.isFinite(Math.fround(value));
