import type { DisplayRectangle, OutputDisplayRecord } from '#shared';
import type { Events } from '#shell';

/** How far, in both directions, the operator's window must reach into a display to keep the program away from it. */
export const OPERATOR_OVERLAP_MIN_DEPTH = 24;

/** What a desktop says of one of its displays; all but the id may be missing. */
export type DisplayReading = { readonly id: unknown } & {
  readonly [Field in Exclude<keyof OutputDisplayRecord, 'id'>]?: unknown;
};

/** The desktop's displays. */
export interface DisplaySource extends Events<{ 'displays-changed': [] }> {
  getDisplays(): readonly DisplayReading[];
}

/** The window that the program must never cover. */
export interface OperatorWindow extends Events<{ 'bounds-changed': [] }> {
  isDestroyed(): boolean;
  /** Null when nobody knows where it is. */
  getBounds(): DisplayRectangle | null;
}

/** Which displays there are, and on which of them the program would cover the operator's window. */
export interface DisplayTopology {
  readonly connectedDisplays: readonly OutputDisplayRecord[];
  /** Those that the program may fill. */
  readonly availableDisplays: readonly OutputDisplayRecord[];
  readonly ineligibleDisplays: readonly { readonly id: number; readonly label: string }[];
  readonly operatorWindowAvailable: boolean;
}

export interface DirectDisplayTopologyRuntime {
  getTopology(): DisplayTopology;
  isDisplayConnected(id: number | null): boolean;
  isDisplayTargetIneligible(id: number | null): boolean;
  /** Whether the program can't cover the operator there, wherever "there" is. */
  isDisplayTargetSafeFromOperator(id: number | null): boolean;
  setOperatorWindow(window: OperatorWindow | null): readonly OutputDisplayRecord[];
  dispose(): void;
}

const readNumber = (value: unknown, fallback: number) =>
  Number.isFinite(Number(value ?? Number.NaN)) ? Number(value) : fallback;

function readRectangle(value: unknown): DisplayRectangle {
  const { x, y, width, height } = (value ?? {}) as Partial<DisplayRectangle>;
  return {
    x: readNumber(x, 0),
    y: readNumber(y, 0),
    width: Math.max(0, readNumber(width, 0)),
    height: Math.max(0, readNumber(height, 0)),
  };
}

function readDisplay(display: DisplayReading): OutputDisplayRecord[] {
  if (!Number.isInteger(display.id)) return [];
  const id = display.id as number;
  const bounds = readRectangle(display.bounds);
  return [
    {
      id,
      label: typeof display.label === 'string' && display.label ? display.label : `Display ${id}`,
      bounds,
      workArea: display.workArea ? readRectangle(display.workArea) : bounds,
      scaleFactor: readNumber(display.scaleFactor, 1),
      rotation: readNumber(display.rotation, 0),
      internal: display.internal === true,
    },
  ];
}

/** The shorter way out of the display; negative when the window isn't on it. */
function overlapDepth(window: DisplayRectangle, display: DisplayRectangle): number {
  const along = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.min(window[start] + window[size], display[start] + display[size]) -
    Math.max(window[start], display[start]);
  return Math.min(along('x', 'width'), along('y', 'height'));
}

export function resolveDisplayTopology(
  displays: readonly DisplayReading[],
  operatorBounds: DisplayRectangle | null,
): DisplayTopology {
  const connectedDisplays = displays.flatMap(readDisplay).sort((left, right) => left.id - right.id);
  const operatorWindowAvailable =
    operatorBounds !== null && operatorBounds.width > 0 && operatorBounds.height > 0;
  const isIneligible = ({ bounds }: OutputDisplayRecord) =>
    !operatorWindowAvailable || overlapDepth(operatorBounds, bounds) >= OPERATOR_OVERLAP_MIN_DEPTH;
  return {
    connectedDisplays,
    availableDisplays: connectedDisplays.filter((display) => !isIneligible(display)),
    ineligibleDisplays: connectedDisplays.filter(isIneligible).map(({ id, label }) => ({ id, label })),
    operatorWindowAvailable,
  };
}

/** Follows displays and the operator's window, and tells when what the program may fill has changed. */
export function createDirectDisplayTopologyRuntime({
  screen,
  onDisplaysChange,
}: {
  readonly screen: DisplaySource | null;
  onDisplaysChange(displays: readonly OutputDisplayRecord[]): void;
}): DirectDisplayTopologyRuntime {
  let operatorWindow: OperatorWindow | null = null;
  let topology = readTopology();
  let refreshing: NodeJS.Immediate | null = null;
  let disposed = false;

  function readTopology() {
    const bounds = operatorWindow?.isDestroyed() ? null : (operatorWindow?.getBounds() ?? null);
    return resolveDisplayTopology(screen?.getDisplays() ?? [], bounds);
  }

  function refresh() {
    if (refreshing) clearImmediate(refreshing);
    refreshing = null;
    if (disposed) return;
    const next = readTopology();
    const hasChanged = fingerprint(next) !== fingerprint(topology);
    topology = next;
    if (hasChanged) onDisplaysChange(topology.availableDisplays);
  }

  /** A burst of changes in one turn is one change. */
  function scheduleRefresh() {
    if (!disposed) refreshing ??= setImmediate(refresh);
  }

  const isDisplayTargetIneligible = (id: number | null) =>
    topology.ineligibleDisplays.some((display) => display.id === id);

  screen?.on('displays-changed', scheduleRefresh);
  return {
    getTopology: () => topology,
    isDisplayConnected: (id) => topology.connectedDisplays.some((display) => display.id === id),
    isDisplayTargetIneligible,
    isDisplayTargetSafeFromOperator: (id) =>
      topology.operatorWindowAvailable && Number.isSafeInteger(id) && !isDisplayTargetIneligible(id),
    setOperatorWindow(window) {
      if (window !== operatorWindow) {
        operatorWindow?.off('bounds-changed', scheduleRefresh);
        operatorWindow = window;
        operatorWindow?.on('bounds-changed', scheduleRefresh);
      }
      refresh();
      return topology.availableDisplays;
    },
    dispose() {
      disposed = true;
      if (refreshing) clearImmediate(refreshing);
      operatorWindow?.off('bounds-changed', scheduleRefresh);
      operatorWindow = null;
      screen?.off('displays-changed', scheduleRefresh);
    },
  };
}

/** Of a display that the program can't fill, only its name matters. */
function fingerprint({ availableDisplays, ineligibleDisplays, operatorWindowAvailable }: DisplayTopology) {
  return JSON.stringify([availableDisplays, ineligibleDisplays, operatorWindowAvailable]);
}
