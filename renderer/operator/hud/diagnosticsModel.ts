/*
 * Turns a loosely typed analysis snapshot into labelled, already formatted cells for the
 * diagnostics display. Values come in as unknown and are checked or given a fallback at the point
 * of use, so a partial snapshot still yields cells. Renderer figures are read from the nested
 * raymarchDebug record, or from the snapshot itself where that record is absent. The builders hold
 * no state and depend on no order of calls; each returns a new array.
 */
import { isRaymarchVisualization, isRecord } from '#engine';
import { OPTICAL_FIELD_REPRESENTATION } from '../../visualizer/runtime/raymarchDebugSnapshot';
import type { PerformanceHudMetrics } from './outputHudMetrics';

type Figures = Readonly<Record<string, unknown>>;

/** One figure with its name; signals also have a level from 0 to 1. */
export interface DiagnosticsCell {
  readonly label: string;
  readonly value: string | number;
  readonly level?: number;
  /** Columns that it takes in a dense grid. */
  readonly span?: number;
}

/** How the picture of the sound is computed, in words. */
interface FieldRepresentation {
  readonly title: string;
  readonly attributes: readonly string[];
}

/**
 * Keyed by the constant that the renderer's debug snapshot exports, so the two can't drift apart.
 * A representation without an entry here is titled by its own token.
 */
const FIELD_REPRESENTATION_LABELS: Readonly<Record<string, FieldRepresentation>> = {
  [OPTICAL_FIELD_REPRESENTATION]: {
    title: "Complete modal Gor'kov field",
    attributes: ['Fixed scale-space', 'Persistent topology', 'U0 observer'],
  },
};

/**
 * Pairs of shown label and key in the breakdown; their order is the order on the display.
 */
const CHANGE_MIX_COMPONENTS = [
  ['Flux', 'flux'],
  ['Hit', 'hit'],
  ['Slot Δ', 'slotDelta'],
  ['Turn', 'turnover'],
  ['Timbre', 'timbre'],
  ['Hint', 'hint'],
] as const;

/**
 * States missing here show as 'n/a', so a new gate state needs its words added.
 */
const VISIBILITY_GATE_LABELS: Readonly<Record<string, string>> = {
  visible: 'visible',
  'render-authority-off': 'no authority',
  'modal-packet-empty': 'no modal packet',
  'volume-hidden': 'volume hidden',
};

function formatDiagnosticNumber(value: unknown, decimals = 3): string {
  // Number.isFinite doesn't convert, so the string '1.5' gives 'n/a' just as null, NaN and
  // Infinity do. That check is also what makes the cast sound.
  return Number.isFinite(value) ? (value as number).toFixed(decimals) : 'n/a';
}

export function humanizeDiagnosticToken(token: unknown): string {
  // Replaces every hyphen: 'render-authority-off' becomes 'render authority off'. Anything but a
  // non-empty string reads 'none'.
  return typeof token === 'string' && token ? token.replaceAll('-', ' ') : 'none';
}

function describeAnalysisPath(engine: unknown): string | null {
  // 'none' and 'modal-excitation' count as not worth a chip. Null then tells buildContextChips to
  // leave the Path chip out, where 'none' would have shown one.
  const isTelling =
    typeof engine === 'string' && engine && engine !== 'none' && engine !== 'modal-excitation';
  return isTelling ? humanizeDiagnosticToken(engine) : null;
}

function describeVisibilityGate(state: unknown): string {
  return VISIBILITY_GATE_LABELS[String(state)] ?? 'n/a';
}

/**
 * The fallback lets callers read the same field names from a flat snapshot and from a nested one.
 */
export const readRaymarchDebug = (snapshot: Figures): Figures =>
  isRecord(snapshot.raymarchDebug) ? snapshot.raymarchDebug : snapshot;

const text = (value: unknown) => String(value ?? 'n/a');
const numberCell = (label: string, value: unknown, decimals = 3): DiagnosticsCell => ({
  label,
  value: formatDiagnosticNumber(value, decimals),
});

export function buildContextChips(snapshot: Figures): DiagnosticsCell[] {
  const debug = readRaymarchDebug(snapshot);
  const path = describeAnalysisPath(snapshot.analysisEngine);
  // The debug record wins over the snapshot, and slot counts win over active counts. A count of 0
  // is kept, since ?? passes over only null and undefined.
  const modes =
    debug.modeSlotCount ?? debug.activeModeCount ?? snapshot.modeSlotCount ?? snapshot.activeModeCount ?? 0;
  // Unlike the count above, the method uses ||, so an empty one also reads 'raymarch'.
  return [
    { label: 'Method', value: humanizeDiagnosticToken(snapshot.visualizationMethod || 'raymarch') },
    ...(path === null ? [] : [{ label: 'Path', value: path }]),
    { label: 'Input', value: humanizeDiagnosticToken(snapshot.analysisSourceUsed) },
    { label: 'Pitch', value: humanizeDiagnosticToken(snapshot.pitchSource) },
    { label: 'Modes', value: String(modes) },
  ];
}

export function buildSignalItems(snapshot: Figures): DiagnosticsCell[] {
  // The level is the number as it came, not clamped: 1.4 gives the text '1.400' and the level 1.4.
  const signal = (label: string, value: unknown) => ({ ...numberCell(label, value), level: Number(value) });
  return [
    signal('Structure', snapshot.structureSignal),
    signal('Change', snapshot.changeSignal),
    signal('Coherence', snapshot.modeCoherence ?? readRaymarchDebug(snapshot).modeCoherence),
  ];
}

export function buildChangeMixItems(breakdown: Figures): DiagnosticsCell[] {
  return CHANGE_MIX_COMPONENTS.map(([label, key]) => numberCell(label, breakdown[key]));
}

export function buildPostProcessItems(metrics: PerformanceHudMetrics | null): DiagnosticsCell[] {
  // These two passes are reported for raymarch pictures only; otherwise the list is empty.
  if (!metrics || !isRaymarchVisualization(metrics.visualizationMethod)) return [];
  const blend = metrics.temporalHistoryBlend;
  // A blend that isn't known shows a dash, so TRAA reads 'on · blend —' and not 'off'.
  const shownBlend = Number.isFinite(blend) ? blend!.toFixed(2) : '—';
  return [
    { label: 'TRAA', value: metrics.traaEnabled ? `on · blend ${shownBlend}` : 'off' },
    { label: 'SMAA', value: metrics.smaaEnabled ? 'on' : 'off' },
  ];
}

export function buildRenderItems(debug: Figures): DiagnosticsCell[] {
  return [
    { label: 'Steps', value: text(debug.stepBudget) },
    numberCell('Excite', debug.fieldExcitation),
    numberCell('Peak', debug.peakModalFieldAmplitude),
    numberCell('Opacity', debug.avgOpacity),
    numberCell('Density', debug.avgDensity),
    numberCell('Exit', debug.earlyExitRatio),
    { label: 'Volume', value: String(debug.volumeVisible) },
    { label: 'Gate', value: describeVisibilityGate(debug.visibilityGateState) },
  ];
}

export function describeFieldRepresentation(debug: Figures): FieldRepresentation {
  // A snapshot that names no representation is described as the optical field one.
  const representation = debug.opticalFieldRepresentation ?? OPTICAL_FIELD_REPRESENTATION;
  return (
    FIELD_REPRESENTATION_LABELS[String(representation)] ?? {
      title: humanizeDiagnosticToken(representation),
      attributes: [],
    }
  );
}

export function buildFieldPipelineItems(debug: Figures): DiagnosticsCell[] {
  const authority = debug.modalDescriptorFieldAuthority;
  // Loose equality catches null and undefined, which humanizeDiagnosticToken would turn into
  // 'none'. In Slots each side falls back alone: a capacity of 12 without a rendered count reads
  // 'n/a / 12'.
  return [
    { label: 'Authority', value: authority == null ? 'n/a' : humanizeDiagnosticToken(authority) },
    {
      label: 'Slots',
      value: `${text(debug.renderedModalFieldModeCount)} / ${text(debug.radiationPotentialModeCapacity)}`,
    },
    { label: 'Overflow', value: debug.modalDescriptorOverflow ? 'yes' : 'no' },
    numberCell('Pitch Conf', debug.renderedModalFieldSpectralConfidenceMax, 2),
    numberCell('Obs Support', debug.observationSampledSupport, 2),
  ];
}
