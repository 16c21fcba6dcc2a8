import {
  normalizeOutputResolutionPreset,
  normalizeProgramOutputSelection,
  normalizeStructureExportConfig,
  type OutputBridge,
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
  /** Builds anew whatever has failed. */
  restartOutput(): Promise<void>;
  /** Remembers the display; the program moves there if it is on one. */
  configureDisplayTarget(displayId: number | null): Promise<void>;
  configureStructureExport(patch?: Partial<StructureExportConfig>): Promise<void>;
  setResolutionPreset(preset: unknown): Promise<void>;
}

export function createOutputRouting({
  platform,
  outputApi,
  syncConfig,
  readStatus,
  readStructureExport,
  readEligibility,
  onChoice,
  onTransition,
}: {
  readonly platform: string | null;
  readonly outputApi: Pick<OutputBridge, 'restartOutput'> | null;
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

  const goTo = (destination: ProgramOutputDestination) => () =>
    syncConfig({ programOutput: { destination } });

  /** Takes one step after the other, for as long as nobody wants the program elsewhere. */
  async function moveProgram(...steps: readonly (() => Promise<unknown> | undefined)[]) {
    const token = ++newestTransition;
    let moving: Promise<unknown> | undefined;
    onTransition(token);
    try {
      for (const step of steps) {
        // A helper that has failed may refuse to take the program back; it is put out anew all the same.
        await moving?.catch(() => {});
        if (token === newestTransition) moving = step();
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
      await (destination === 'off' ? switchOff() : moveProgram(goTo(destination)));
    },
    async restartOutput() {
      const { destination } = readSelection();
      if (!isAvailable(destination)) return;
      // A program that goes out is taken back and put out again, which leaves a stage that still works on air.
      if (destination !== 'off') await moveProgram(goTo('off'), goTo(destination));
      else await moveProgram(() => outputApi?.restartOutput());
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
