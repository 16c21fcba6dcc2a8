import type { WebGPURenderer } from 'three/webgpu';
import {
  type AudioFeatureBasis,
  type AudioFeatureObservationPacket,
  type AudioFeatureTopologyPacket,
  areAudioFeatureBasesEqual,
  isAudioFeatureBasis,
  REVISION_KEYS,
  type RendererFeatureFrame,
} from '#engine';
import { type BroadbandFieldChain, createBroadbandFieldChain } from './broadbandFieldChain';
import type { FieldSourceSnapshot, FieldUploadResult } from './fieldSourceRecords';
import type { ApertureRequest } from './fieldSynthesis';

/** The one owner of the sound field on the GPU. It follows the observations it is given, never back in time. */
interface BroadbandFieldSource {
  hasBasis(basis: AudioFeatureBasis): boolean;
  /** Gets ready for a basis before anything sounds; false when it was ready already. */
  ensureBasis(basis: AudioFeatureBasis): boolean;
  upload(frame: Pick<RendererFeatureFrame, 'topology' | 'observation'>): FieldUploadResult;
  /** What the shaders are built from; theirs and those of whoever reads the field. */
  buildTables(): Promise<void>;
  compile(renderer: WebGPURenderer): Promise<void>;
  /** Computes the field if there is news; says whether there was. */
  prepare(renderer: WebGPURenderer): boolean;
  evaluateAperture(request: ApertureRequest): void;
  read(): FieldSourceSnapshot;
  dispose(): void;
}

export function createBroadbandFieldSource({
  getApertureRadius,
  useWebGL = false,
  create = createBroadbandFieldChain,
}: {
  /** The cavity's radius in world units: apertures have a fixed size in the scene. */
  readonly getApertureRadius: () => number;
  readonly useWebGL?: boolean;
  readonly create?: typeof createBroadbandFieldChain;
}): BroadbandFieldSource {
  if (typeof getApertureRadius !== 'function') {
    throw new TypeError('A broadband field requires its physical aperture radius owner');
  }
  let chain: BroadbandFieldChain | null = null;
  let basis: AudioFeatureBasis | null = null;
  let topology: AudioFeatureTopologyPacket | null = null;
  let frameId = 0;
  let revision = 0;
  let observationUploadCount = 0;
  let isDisposed = false;
  let isPending = false;
  /**
   * The newest observation, until somebody wants to see its field. More arrive than are shown, and those that
   * nobody looks at cost nothing.
   */
  let unread: { observation: AudioFeatureObservationPacket; restartTimeline: boolean } | null = null;

  function requireOpen() {
    if (isDisposed) throw new Error('Broadband field source is disposed');
  }
  function requireChain(): BroadbandFieldChain {
    if (!chain || isDisposed) throw new Error('Broadband basis unavailable');
    return chain;
  }
  const hasBasis = (wanted: AudioFeatureBasis) => chain !== null && areAudioFeatureBasesEqual(basis, wanted);

  function replaceChain(next: AudioFeatureBasis) {
    const built = create(next, getApertureRadius(), useWebGL);
    chain?.dispose();
    chain = built;
    basis = next;
    unread = null;
    isPending = false;
    revision++;
  }

  return {
    hasBasis,
    ensureBasis(wanted) {
      requireOpen();
      if (!isAudioFeatureBasis(wanted)) throw new TypeError('A basis requires a complete static apparatus');
      if (hasBasis(wanted)) return false;
      replaceChain(wanted);
      return true;
    },
    upload(frame) {
      requireOpen();
      const { topology: next, observation } = frame;
      const last = topology;
      const changedKey = last && REVISION_KEYS.find((key) => last[key] !== next[key]);
      if (last && changedKey && next[changedKey] < last[changedKey]) {
        return { accepted: false, reason: 'stale-topology' };
      }
      const epochChanged = !last || changedKey !== undefined;
      if (!epochChanged) {
        if (!areAudioFeatureBasesEqual(last, next)) {
          throw new TypeError('A v3 topology changed without a new revision');
        }
        if (observation.frameId <= frameId) return { accepted: false, reason: 'non-increasing-observation' };
      }
      if (!hasBasis(next)) replaceChain(next);
      unread = { observation, restartTimeline: epochChanged || (unread?.restartTimeline ?? false) };
      basis = next;
      topology = next;
      frameId = observation.frameId;
      observationUploadCount++;
      isPending = true;
      return { accepted: true, epochChanged, revision };
    },
    buildTables: async () => requireChain().buildTables(),
    compile: async (renderer) => requireChain().compile(renderer),
    prepare(renderer) {
      const current = requireChain();
      if (unread) {
        current.update(unread.observation, unread);
        unread = null;
      }
      if (current.setApertureRadius(getApertureRadius())) isPending = true;
      if (!isPending) return false;
      current.prepare(renderer);
      isPending = false;
      return true;
    },
    evaluateAperture: (request) => requireChain().evaluateAperture(request),
    read: () => ({
      revision,
      frameId,
      topology,
      basis,
      basisCompileCount: revision,
      observationUploadCount,
      textureBytes: chain?.textureBytes ?? 0,
      disposed: isDisposed,
    }),
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      chain?.dispose();
      chain = null;
      unread = null;
    },
  };
}
