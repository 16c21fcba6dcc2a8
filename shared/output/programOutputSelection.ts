import { isRecord } from '#engine';
import {
  type DirectDisplayConfig,
  isDirectDisplayConfigured,
  normalizeDirectDisplayConfig,
  normalizeDisplayId,
} from './directDisplay';
import { normalizeOutputSinkList } from './outputStageAddress';

export const PROGRAM_OUTPUT_DESTINATIONS = Object.freeze({
  off: 'off',
  display: 'display',
  syphon: 'syphon',
  spout: 'spout',
} as const);
export type ProgramOutputDestination = keyof typeof PROGRAM_OUTPUT_DESTINATIONS;
export const PROGRAM_OUTPUT_DESTINATION_VALUES: ReadonlySet<unknown> = new Set(
  Object.values(PROGRAM_OUTPUT_DESTINATIONS),
);

/** A way in which the program reaches other programs on this machine. */
export type TransportSink = 'syphon' | 'spout';
export const TRANSPORT_SINKS: readonly TransportSink[] = Object.freeze(['syphon', 'spout']);

/** The one place that the program goes to. */
export interface ProgramOutputSelection {
  /** Never "display" without a display. */
  readonly destination: ProgramOutputDestination;
  /** Beside another destination it remembers the display that was chosen last. */
  readonly displayId: number | null;
}

export const DEFAULT_PROGRAM_OUTPUT_SELECTION: ProgramOutputSelection = Object.freeze({
  destination: 'off',
  displayId: null,
});

function readDestination(value: unknown): ProgramOutputDestination | null {
  return PROGRAM_OUTPUT_DESTINATION_VALUES.has(value) ? (value as ProgramOutputDestination) : null;
}

/** Lays a change over the previous selection. */
export function normalizeProgramOutputSelection(
  value: unknown = null,
  previous: unknown = DEFAULT_PROGRAM_OUTPUT_SELECTION,
): ProgramOutputSelection {
  const given = isRecord(value) ? value : {};
  const base = isRecord(previous) ? previous : { ...DEFAULT_PROGRAM_OUTPUT_SELECTION };
  const destination = readDestination(given.destination) ?? readDestination(base.destination) ?? 'off';
  const displayId = normalizeDisplayId(
    'displayId' in given ? given.displayId : base.displayId,
    base.displayId,
  );
  return { destination: destination === 'display' && displayId === null ? 'off' : destination, displayId };
}

/** A selection as a list of sinks and a display, which is how the output helper works with it. */
interface ProgramOutputProjection {
  enabledSinks: TransportSink[];
  directDisplay: DirectDisplayConfig;
}

export function projectProgramOutputConfig(selection: unknown = null): ProgramOutputProjection {
  const { destination, displayId } = normalizeProgramOutputSelection(selection);
  return {
    enabledSinks: TRANSPORT_SINKS.filter((sink) => sink === destination),
    directDisplay: { enabled: destination === 'display', displayId },
  };
}

export function resolveTransportDestination(enabledSinks: unknown): TransportSink | null {
  const sinks = normalizeOutputSinkList(enabledSinks);
  return (['spout', 'syphon'] as const).find((sink) => sinks.includes(sink)) ?? null;
}

/** Reads the selection that a configuration asks for, in its own form or as sinks and a display. */
export function resolveProgramOutputSelectionPatch(
  patch: unknown = null,
  previous: unknown = DEFAULT_PROGRAM_OUTPUT_SELECTION,
): ProgramOutputSelection {
  const given = isRecord(patch) ? patch : {};
  if ('programOutput' in given) return normalizeProgramOutputSelection(given.programOutput, previous);
  const base = normalizeProgramOutputSelection(previous);
  const display =
    'directDisplay' in given
      ? normalizeDirectDisplayConfig(given.directDisplay, {
          enabled: base.destination === 'display',
          displayId: base.displayId,
        })
      : null;
  const displayId = display?.displayId ?? base.displayId;
  if (display?.enabled) return { destination: 'display', displayId };
  const transport = 'enabledSinks' in given ? resolveTransportDestination(given.enabledSinks) : null;
  if (transport) return { destination: transport, displayId };
  const isWithdrawn = base.destination === 'display' ? display !== null : 'enabledSinks' in given;
  return { destination: isWithdrawn ? 'off' : base.destination, displayId };
}

interface OutputSinkSelection {
  readonly enabledSinks?: unknown;
  readonly supportedExternalSinks?: unknown;
}

export function hasExternalAuthoritativeSinkEnabled(
  enabledSinks: unknown = [],
  supportedExternalSinks: unknown = TRANSPORT_SINKS,
): boolean {
  const enabled = normalizeOutputSinkList(enabledSinks);
  return normalizeOutputSinkList(supportedExternalSinks).some((sink) => enabled.includes(sink));
}

export function isTransportOutputConfigured(options: OutputSinkSelection | null = null): boolean {
  return hasExternalAuthoritativeSinkEnabled(options?.enabledSinks, options?.supportedExternalSinks);
}

export function isProgramOutputConfigured(
  options:
    | (OutputSinkSelection & { readonly directDisplay?: Partial<DirectDisplayConfig> | null })
    | null = null,
): boolean {
  return isTransportOutputConfigured(options) || isDirectDisplayConfigured(options?.directDisplay);
}

/** Whether a status, or what was kept of one, says that the program goes to other programs. */
export function hasTransportOutput(status: { readonly enabledSinks?: unknown } | null | undefined): boolean {
  return isTransportOutputConfigured({ enabledSinks: status?.enabledSinks });
}
