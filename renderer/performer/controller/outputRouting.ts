import {
  normalizeOutputResolutionPreset,
  normalizeProgramOutputSelection,
  normalizeStructureExportConfig,
  type OutputStatus,
  type ProgramOutputDestination,
  type StructureExportConfig,
} from '#shared';
import type { PerformSupport } from '../status/performSupport';
import { canSelectTransportSink, isTransportSinkAvailable } from '../status/transportSinks';
import type { OutputSettings, SyncOutputConfig } from './outputConfigSync';

/** Where the program goes, and in which form. Each resolves once the output has taken it. */
export interface OutputRouting {
  selectOutputDestination(destination: ProgramOutputDestination): Promise<void>;
  /** Takes the program back and puts it out again, which builds everything behind it anew. */
  restartOutput(): Promise<void>;
  /** Remembers the display; the program moves there if it is on one. */
  configureDisplayTarget(displayId: number | null): Promise<void>;
  configureStructureExport(patch?: Partial<StructureExportConfig>): Promise<void>;
  setResolutionPreset(preset: unknown): Promise<void>;
}

export function createOutputRouting({
  platform,
  syncConfig,
  readStatus,
  readStructureExport,
  readEligibility,
  onChoice,
  onTransition,
}: {
  readonly platform: string | null;
  readonly syncConfig: SyncOutputConfig;
  readonly readStatus: () => OutputStatus | null;
  readonly readStructureExport: () => StructureExportConfig;
  readonly readEligibility: () => { rendererEligible: boolean; performSupport: PerformSupport };
  /** Shows a choice at once, while the output is still to take it. */
  readonly onChoice: (choice: Partial<Pick<OutputSettings, 'resolutionPreset' | 'structureExport'>>) => void;
  /** Hears which change of destination is under way; null when the newest is through. */
  readonly onTransition: (token: number | null) => void;
}): OutputRouting & {
  /** Ends whatever would still bring the program back. */
  switchOff(): Promise<void>;
} {
  let newestTransition = 0;
  const readSelection = () => normalizeProgramOutputSelection(readStatus()?.programOutput);

  /** Goes from one to the next, for as long as nobody wants the program elsewhere. */
  async function moveProgram(destinations: readonly ProgramOutputDestination[]) {
    const token = ++newestTransition;
    let moving: Promise<unknown> = Promise.resolve();
    onTransition(token);
    try {
      for (const destination of destinations) {
        // A helper that has failed may refuse to take the program back; it is put out anew all the same.
        await moving.catch(() => {});
        if (token === newestTransition) moving = syncConfig({ programOutput: { destination } });
      }
      await moving;
    } finally {
      if (token === newestTransition) onTransition(null);
    }
  }

  async function switchOff() {
    newestTransition += 1;
    onTransition(null);
    await syncConfig({ programOutput: { destination: 'off' } });
  }

  function isAvailable(destination: ProgramOutputDestination): boolean {
    const { rendererEligible, performSupport } = readEligibility();
    if (destination === 'off') return true;
    if (destination === 'display') return rendererEligible && performSupport.supported;
    const outputStatus = readStatus();
    return (
      isTransportSinkAvailable({ platform, outputStatus, sinkName: destination }) &&
      canSelectTransportSink({ rendererEligible, outputStatus, performSupport, sinkName: destination })
    );
  }

  return {
    switchOff,
    async selectOutputDestination(destination) {
      const current = readSelection();
      const next = normalizeProgramOutputSelection({ destination }, current);
      if (destination === current.destination || next.destination !== destination) return;
      if (!isAvailable(destination)) return;
      await (destination === 'off' ? switchOff() : moveProgram([destination]));
    },
    async restartOutput() {
      const { destination } = readSelection();
      // Where nothing is put out, a configuration is enough to start a helper that has failed.
      if (isAvailable(destination)) await moveProgram(destination === 'off' ? ['off'] : ['off', destination]);
    },
    async configureDisplayTarget(displayId) {
      await syncConfig({ programOutput: { displayId } });
    },
    async configureStructureExport(patch = {}) {
      const before = readStructureExport();
      const structureExport = normalizeStructureExportConfig({ ...before, ...patch }, before);
      onChoice({ structureExport });
      await syncConfig({ structureExport });
    },
    async setResolutionPreset(preset) {
      const resolutionPreset = normalizeOutputResolutionPreset(preset);
      onChoice({ resolutionPreset });
      await syncConfig({ resolutionPreset });
    },
  };
}
