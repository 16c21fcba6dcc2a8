import { OUTPUT_STAGE_PRESENTATION_DEMAND_CHANNEL } from '#shared';
import type { OffscreenWindow, Page } from '#shell';

interface ProgramPresentationDemandOptions {
  /** Whether the configuration sends the program anywhere. */
  readonly isOutputRequested: () => boolean;
  /** The long-lived stage's window; other stages are never told. */
  readonly getWindow: () => OffscreenWindow | null;
  readonly onDemandChanged: (isDemanded: boolean) => void;
}

/** Whether anybody sees the program now, on an output or in the operator's preview. The stage hears of each change. */
export function createProgramPresentationDemandRuntime({
  isOutputRequested,
  getWindow,
  onDemandChanged,
}: ProgramPresentationDemandOptions) {
  let isMonitorRequested = false;
  let lastDemand: boolean | null = null;
  const told = new WeakMap<Page, boolean>();

  const isRequested = () => isOutputRequested() || isMonitorRequested;

  function sync() {
    const demand = isRequested();
    if (demand !== lastDemand) {
      lastDemand = demand;
      onDemandChanged(demand);
    }
    const page = getWindow()?.page;
    if (!page || page.isDestroyed() || told.get(page) === demand) return;
    page.send(OUTPUT_STAGE_PRESENTATION_DEMAND_CHANNEL, demand);
    told.set(page, demand);
  }

  return {
    isRequested,
    sync,
    setMonitorRequested(isRequestedNow: boolean) {
      isMonitorRequested = isRequestedNow;
      sync();
    },
    /** A fresh document knows nothing yet. */
    stageLoaded({ page }: OffscreenWindow) {
      told.delete(page);
      if (getWindow()?.page === page) sync();
    },
  };
}
