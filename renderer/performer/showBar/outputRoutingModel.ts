/*
 * Works out where the program goes, which destinations can be taken, and how the active one reads
 * in the show bar. The confirmed selection in the output status is laid against the destination
 * the operator last asked for; any difference marks a change under way. The resulting active entry
 * can be softened for an output that has already run, then relabelled for the time between shows,
 * before it becomes the slot's title, subtitle and lamp. Program sizes are derived separately,
 * from the screen or from the chosen preset. Entries are copied, not altered.
 */
import {
  type FrameSize,
  normalizeProgramOutputSelection,
  OUTPUT_RESOLUTION_PRESETS,
  type OutputResolutionPresetKey,
  type OutputStatus,
  PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
  type ProgramOutputDestination,
  readAuthoritativeStageRuntimeStatus,
  readRecord,
  type TransportSink,
} from '#shared';
import type { DesktopOutputSnapshot } from '../controller/outputState';
import { isOutputFaulted } from './outputFault';

type OutputPositionState = 'idle' | 'pending' | 'live' | 'stalled' | 'fault';
type Destination = Exclude<ProgramOutputDestination, 'off'>;

/** One place that the program may go to, as its button shows it. */
export interface OutputDestinationEntry {
  readonly name: Destination;
  readonly label: string;
  readonly testId: string;
  /** The one that is shown as on. */
  readonly displayedEnabled: boolean;
  /**
   * State and label can differ on purpose: a resting output keeps the state 'live' while its label
   * says 'Standby'.
   */
  readonly positionState: OutputPositionState;
  readonly positionStateLabel: string;
  readonly disabled: boolean;
}

/**
 * The array's order is the order of the buttons.
 */
const DESTINATIONS: readonly Pick<OutputDestinationEntry, 'name' | 'label' | 'testId'>[] = [
  { name: 'display', label: 'Display', testId: 'performer-output-screen-toggle' },
  { name: 'syphon', label: 'Syphon', testId: 'performer-output-syphon-toggle' },
  { name: 'spout', label: 'Spout', testId: 'performer-output-spout-toggle' },
];

export const OUTPUT_DESTINATION_CAPTIONS: Readonly<Record<Destination, string>> = Object.freeze({
  syphon: 'Add Tessel as a Syphon source in your VJ or streaming app.',
  spout: 'Add Tessel as a Spout source in your VJ or streaming app.',
  display: 'Tessel fills the chosen display with the program.',
});

/** What the routing is read from; all of it comes from the output controller. */
export type OutputRoutingInput = Pick<
  DesktopOutputSnapshot,
  | 'outputStatus'
  | 'outputBusy'
  | 'rendererEligible'
  | 'performSupported'
  | 'nativeOutputDestination'
  | 'availableDisplays'
> & { readonly isShowEnabled: boolean };

function isSinkAllowed(status: OutputStatus | null, sink: TransportSink): boolean {
  if (!status || status.supported === false) return false;
  // Lacking performance support refuses the sink, except when the reason is that a native runtime
  // is required. A status that names a transport allows that sink alone; one that names none
  // allows either.
  const isRefused =
    status.performSupported === false &&
    status.performUnavailableReason !== PERFORM_NATIVE_RUNTIME_REQUIRED_REASON;
  return !isRefused && (!status.transport || status.transport === sink);
}

function resolveNativePosition({
  outputStatus,
  rendererEligible,
  performSupported,
  isShowEnabled,
}: OutputRoutingInput): OutputPositionState {
  // Fault is tested before stall because a stage that failed at startup is unhealthy too and would
  // otherwise read 'stalled'. If the renderer is ineligible or performing unsupported, no fault is
  // reported and the stage is still examined below.
  if (rendererEligible && performSupported && isOutputFaulted({ outputStatus, isShowEnabled }))
    return 'fault';
  const stage = readAuthoritativeStageRuntimeStatus(outputStatus);
  if (stage?.phase === 'stalled' || stage?.unhealthy === true || stage?.stallClassification) return 'stalled';
  return outputStatus?.programOutputActive === true ? 'live' : 'pending';
}

function resolveDisplayPosition(status: OutputStatus | null): OutputPositionState {
  const display = readRecord(status?.directDisplay);
  // An error outweighs the phase, so a display that is 'presenting' with an error is a fault.
  // Without any record of the display the state is 'pending'.
  if (display?.error) return 'fault';
  return display?.phase === 'presenting' ? 'live' : 'pending';
}

/**
 * Trouble is named whether or not the destination is shown as on. The other states need it on:
 * while a switch from a live Syphon to the display is pending, Syphon is still 'live' but reads
 * 'Standby'.
 */
function labelPosition(state: OutputPositionState, isOn: boolean): string {
  if (state === 'fault') return 'Fault';
  if (state === 'stalled') return 'Stalled';
  if (state === 'pending' && isOn) return 'Starting';
  return state === 'live' && isOn ? 'Live' : 'Standby';
}

function describeDisplayPicker(input: OutputRoutingInput, displayId: number | null) {
  const { outputStatus, outputBusy, performSupported, availableDisplays: displays } = input;
  const ineligible = readRecord(outputStatus?.diagnostics?.operatorTopology)?.ineligibleDisplays;
  const ineligibleCount = Array.isArray(ineligible) ? ineligible.length : 0;
  // Matters when no display is left to choose. One ineligible display is simply the only one
  // there, giving 'No other display'; two give 'Blocked by Tessel window'.
  const isBlocked = ineligibleCount > 0 && ineligibleCount + displays.length > 1;
  const emptyPlaceholder = isBlocked ? 'Blocked by Tessel window' : 'No other display';
  // A chosen id that is no longer listed is handed on as the unavailable value, so the picker can
  // still show it: id 4 without such a display gives '4'. With no id the empty string turns into
  // null there.
  const value = displayId === null ? '' : String(displayId);
  return {
    disabled: outputBusy || !performSupported || displays.length === 0,
    value,
    placeholder: displays.length > 0 ? 'Select display' : emptyPlaceholder,
    unavailableValue: displays.some(({ id }) => id === displayId) ? null : value || null,
    displays,
  };
}

/** Where the program goes, and where it could: while a change is under way, as the operator asked for it. */
export function describeOutputRouting(
  input: OutputRoutingInput,
  pendingDestination: ProgramOutputDestination | null,
) {
  const { outputStatus, outputBusy, nativeOutputDestination, availableDisplays } = input;
  const { destination: confirmed, displayId } = normalizeProgramOutputSelection(outputStatus?.programOutput);
  // Having no display chosen counts as known, so that it isn't mistaken for a display that
  // vanished. Taking the display still requires an id, which is checked further down.
  const isDisplayKnown = displayId === null || availableDisplays.some(({ id }) => id === displayId);
  const isBlocked = outputBusy || !input.rendererEligible || !input.performSupported;
  // The request wins for what is shown. Once the status confirms the same destination the two are
  // equal and nothing is pending, even if the request is still passed in.
  const displayed = pendingDestination ?? confirmed;
  const isPending = displayed !== confirmed;

  // Health is read for the confirmed destination alone, since the status says nothing of the
  // others. A confirmed display that isn't listed any more is 'idle' rather than failed.
  const positionOf = (name: ProgramOutputDestination): OutputPositionState => {
    if (name !== confirmed || name === 'off') return 'idle';
    if (name === 'display') return isDisplayKnown ? resolveDisplayPosition(outputStatus) : 'idle';
    return resolveNativePosition(input);
  };
  const canBeTaken = (name: Destination) => {
    if (isBlocked) return false;
    return name === 'display' ? displayId !== null && isDisplayKnown : isSinkAllowed(outputStatus, name);
  };

  const destinations = DESTINATIONS.filter(
    ({ name }) => name === 'display' || name === nativeOutputDestination,
  ).map((entry): OutputDestinationEntry => {
    const { name } = entry;
    const displayedEnabled = name === displayed && (name !== 'display' || isDisplayKnown);
    // Stopping means heading for 'off'. When Syphon gives way to the display, the display reads
    // 'Starting' and Syphon isn't marked as changing.
    const isStopping = isPending && displayed === 'off' && name === confirmed;
    const isChanging = isStopping || (isPending && name === displayed);
    const positionState = isChanging ? 'pending' : positionOf(name);
    const changeLabel = isStopping ? 'Stopping' : 'Starting';
    // A destination that is on may be switched off even when it couldn't be taken now, so just the
    // busy flag closes it. One that is off must pass the full test, and a pending change closes
    // every button.
    return {
      ...entry,
      displayedEnabled,
      positionState,
      positionStateLabel: isChanging ? changeLabel : labelPosition(positionState, displayedEnabled),
      disabled: isPending || (displayedEnabled ? outputBusy : !canBeTaken(name)),
    };
  });
  // The active entry follows the request, so it is null as soon as 'off' is asked for, while the
  // button of the old destination still says 'Stopping'.
  return {
    destinations,
    activeDestination: destinations.find(({ name }) => name === displayed) ?? null,
    routingState: isPending ? 'pending' : positionOf(displayed),
    canTurnOff: !outputBusy,
    confirmed,
    isPending,
    displayPicker: describeDisplayPicker(input, displayId),
  } as const;
}

/** How an output that has run is shown: a moment's trouble is none, and one that comes back isn't starting. */
export function describeRunningOutput(
  entry: OutputDestinationEntry,
  isLasting: boolean,
): OutputDestinationEntry {
  const { positionState } = entry;
  // A brief fault, stall or wait is shown as live; idle is left as it is. Once the trouble lasts,
  // 'pending' is relabelled and the other states keep their own words.
  if (positionState !== 'idle' && !isLasting)
    return { ...entry, positionState: 'live', positionStateLabel: 'Live' };
  return positionState === 'pending' ? { ...entry, positionStateLabel: 'Restarting' } : entry;
}

/** What works while no show is on air isn't live: it waits for one. */
export const describeRestingOutput = (entry: OutputDestinationEntry): OutputDestinationEntry =>
  entry.positionState === 'live' ? { ...entry, positionStateLabel: 'Standby' } : entry;

export type OutputLamp = 'live' | 'pending' | 'stalled' | 'fault' | 'off';

export function describeOutputSlot({
  activeDestination,
  resolutionLabel,
  fps,
}: {
  activeDestination: OutputDestinationEntry | null;
  resolutionLabel: string | null;
  fps: number | null;
}): { title: string; subtitle: string; lamp: OutputLamp } {
  if (!activeDestination) return { title: 'No output', subtitle: 'Preview only', lamp: 'off' };
  const { label, positionState, positionStateLabel } = activeDestination;
  // An active destination can be idle when its display has vanished; the lamp has no such state
  // and shows 'pending'.
  const lamp = positionState === 'idle' ? 'pending' : positionState;
  // A frame rate replaces the label of a live output, 'Standby' included, so pass null to keep the
  // label. With 59.6 fps and '3840×2160' the subtitle is '3840×2160 · 60 fps'.
  const status = lamp === 'live' && fps !== null ? `${Math.round(fps)} fps` : positionStateLabel;
  return { title: label, subtitle: resolutionLabel ? `${resolutionLabel} · ${status}` : status, lamp };
}

const describeSize = ({ width, height }: FrameSize) => `${width}×${height}`;

interface ResolutionOption {
  readonly value: OutputResolutionPresetKey;
  readonly size: string;
  readonly summary: string;
}

/**
 * Built once when the module loads. Taking the label out leaves the width and height that the size
 * is made of.
 */
const RESOLUTION_OPTIONS: readonly ResolutionOption[] = Object.entries(OUTPUT_RESOLUTION_PRESETS).map(
  ([value, { label, ...frame }]) => {
    const size = describeSize(frame);
    return { value: value as OutputResolutionPresetKey, size, summary: `${label} · ${size}` };
  },
);

export function buildResolutionOptions({
  resolutionPreset,
}: {
  readonly resolutionPreset: OutputResolutionPresetKey;
}): { readonly selected: ResolutionOption; readonly options: readonly ResolutionOption[] } {
  // The assertion holds as long as the key is one of the presets, because the options are built
  // from that same table.
  const selected = RESOLUTION_OPTIONS.find(({ value }) => value === resolutionPreset)!;
  return { selected, options: RESOLUTION_OPTIONS };
}

/** A screen gets its own pixels, whatever is chosen for other programs; null until it has said how many. */
export function describeProgramSize(status: OutputStatus | null, chosen: ResolutionOption): string | null {
  // Goes by the confirmed destination, not a pending one; 'off' also gives the chosen size, as
  // does any native sink.
  if (normalizeProgramOutputSelection(status?.programOutput).destination !== 'display') return chosen.size;
  const screen = readRecord(status?.directDisplay)?.drawablePixelSize as FrameSize | null | undefined;
  return screen ? describeSize(screen) : null;
}
