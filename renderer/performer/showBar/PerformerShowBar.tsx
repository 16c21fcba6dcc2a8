/*
 * Joins the input model, the output routing and the controller's store into one bar with at most
 * one sheet open. The on-air phase is calmed once, and then governs the live button, the wake
 * lock, the clock and whether the bar may shrink. Starting a show takes one press; ending it takes
 * two, the first of which only arms the button. Values that change often are read in small
 * components of their own, while the bar selects just the fields it needs.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { ControlIoButton, type ControlIoButtonProps } from '../../automation/panel/ControlIoButton';
import { SourceNotice } from '../../operator/sources/SourceNotice';
import SOURCE_PICKER_CSS from '../../operator/sources/sourcePicker.css?inline';
import { useDockPresence } from '../../operator/sources/useDockPresence';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import { useArmed } from '../../page/useArmed';
import { useDismiss } from '../../page/useDismiss';
import type { DesktopOutputController } from '../controller/desktopOutputController';
import { useProgramFigures } from '../status/useProgramFigures';
import { InputSheet } from './InputSheet';
import type { OnAirPhase } from './inputModel';
import { OnAirClock } from './OnAirClock';
import { OutputSheet } from './OutputSheet';
import { findOutputTrouble } from './outputFault';
import {
  buildResolutionOptions,
  describeOutputSlot,
  describeProgramSize,
  type OutputDestinationEntry,
} from './outputRoutingModel';
import { ShowBarSlot } from './ShowBarSlot';
import { resolveShowBarNotice, type ShowBarNotice, type ShowBarNoticeAction } from './showBarNotice';
import { useCalm, useLasting } from './useLasting';
import { useOutputRouting } from './useOutputRouting';
import { usePerformerInput } from './usePerformerInput';
import { useWakeLock } from './useWakeLock';
import './showBar.css';

const SHOW_BAR_SHEETS = Object.freeze({
  input: 'input',
  output: 'output',
  control: 'control',
} as const);
type ShowBarSheet = keyof typeof SHOW_BAR_SHEETS;

/** How long a first press on "Stop" waits for the second. */
const END_SHOW_ARM_TIMEOUT_MS = 3000;

/**
 * Typed over OnAirPhase, so a new phase won't compile without a label. While a stop is armed, the
 * button shows "End show" instead.
 */
const LIVE_LABELS: Readonly<Record<OnAirPhase, string>> = {
  standby: 'Go live',
  preparing: 'Preparing…',
  starting: 'Going live…',
  'on-air': 'Stop',
  stopping: 'Stopping…',
  error: 'Retry',
};

/** Only a quiet show may do with less of the bar. */
function shouldCollapseShowBar({
  onAirPhase,
  notice,
  openSheet,
  holding,
  stopArmed,
}: {
  readonly onAirPhase: OnAirPhase;
  readonly notice: ShowBarNotice | null;
  readonly openSheet: ShowBarSheet | null;
  readonly holding: boolean;
  readonly stopArmed: boolean;
}): boolean {
  // Each condition alone keeps the full bar: on air with a notice showing gives false, and so does
  // an error phase with nothing else open.
  return onAirPhase === 'on-air' && !notice && !openSheet && !holding && !stopArmed;
}

/** Follows the sending rate by itself, so that the bar needn't. */
function OutputSlot({
  activeDestination,
  resolutionLabel,
  expanded,
  onClick,
}: {
  readonly activeDestination: OutputDestinationEntry | null;
  readonly resolutionLabel: string | null;
  readonly expanded: boolean;
  readonly onClick: () => void;
}) {
  // Without a destination the hook gets false, and a rate that isn't there becomes null.
  const fps = useProgramFigures(activeDestination !== null)?.outputFps ?? null;
  const slot = describeOutputSlot({ activeDestination, resolutionLabel, fps });
  // A name with the newest rate in it would be read out again and again.
  const { subtitle: state } = describeOutputSlot({ activeDestination, resolutionLabel, fps: null });
  return (
    <ShowBarSlot
      expanded={expanded}
      label={`Output: ${slot.title}, ${state}`}
      lead={<span aria-hidden="true" className="output-lamp" data-lamp={slot.lamp} />}
      mono
      onClick={onClick}
      subtitle={slot.subtitle}
      testId="performer-output-slot"
      title={slot.title}
    />
  );
}

/** Says once, to who can't see it, that a show has begun or ended. */
function ShowNews({ isOnAir }: { readonly isOnAir: boolean }) {
  // Before the first show the paragraph stays empty, so "Off air" isn't announced to someone who
  // has only opened the window.
  const hasBeenOnAir = useRef(false);
  // Once true it stays true, whatever isOnAir does later. A ref is enough, as the render that
  // changes it is already under way.
  hasBeenOnAir.current ||= isOnAir;
  return (
    <p className="visually-hidden" role="status">
      {isOnAir && 'On air'}
      {!isOnAir && hasBeenOnAir.current && 'Off air'}
    </p>
  );
}

/** Follows the output's status by itself, which changes more often than the bar. */
function ControlIoSlot({
  controller,
  ...sheet
}: Pick<ControlIoButtonProps, 'open' | 'onOpenChange'> & { readonly controller: DesktopOutputController }) {
  // No selector is given here, so this component follows the whole snapshot and spares the bar
  // from doing so.
  const { outputStatus, outputBusy, rendererEligible, selectedOutputConfig } =
    useExternalStoreSnapshot(controller)!;
  return (
    <ControlIoButton
      {...sheet}
      onStructureExportChange={controller.configureStructureExport}
      outputBusy={outputBusy}
      outputStatus={outputStatus}
      rendererEligible={rendererEligible}
      selectedOutputConfig={selectedOutputConfig}
    />
  );
}

/** The performer's strip over the program: what goes in, whether it is on air, and where it comes out. */
export function PerformerShowBar({
  controller,
  idle = false,
  onChromeHoldChange = () => {},
}: {
  readonly controller: DesktopOutputController;
  /** Nobody has touched the window for a while. */
  readonly idle?: boolean;
  /**
   * Gets true while the bar can't be collapsed, and false once it can.
   */
  readonly onChromeHoldChange?: (isHeld: boolean) => void;
}) {
  const dockRef = useRef<HTMLDivElement>(null);
  const [openSheet, setOpenSheet] = useState<ShowBarSheet | null>(null);
  // Holds true after the first press on "Stop" and null otherwise.
  const [armed, setArmed] = useArmed<true>(END_SHOW_ARM_TIMEOUT_MS);
  const { isPresent, readFocus } = useDockPresence(dockRef);
  const input = usePerformerInput();
  const outputBusy = useExternalStoreSnapshot(controller, (output) => output!.outputBusy);
  const rendererEligible = useExternalStoreSnapshot(controller, (output) => output!.rendererEligible);
  const selectedConfig = useExternalStoreSnapshot(controller, (output) => output!.selectedOutputConfig);

  const { onAirSince, slot } = input;
  // From here on the bar goes by the calmed phase and not by input.onAirPhase, so that the label,
  // the clock, the stop guard and the wake lock agree with each other.
  const onAirPhase = useCalm(input.onAirPhase, input.onAirPhase === 'error');
  const isOnAir = onAirPhase === 'on-air';
  const routing = useOutputRouting(controller, isOnAir);
  const { activeDestination } = routing;
  const outputTrouble = useExternalStoreSnapshot(controller, (output) =>
    findOutputTrouble({
      outputStatus: output!.outputStatus,
      outputPhase: output!.authoritativePerformerAudio.outputPhase,
      displayLoss: output!.displayLoss,
    }),
  );
  // When a show ends, one render still has armed set, because the effect that clears it runs
  // afterwards. Testing isOnAir as well keeps "End show" out of that render.
  const stopArmed = armed !== null && isOnAir;
  useWakeLock(isOnAir);
  // Must come before programSize, whose selector uses the selected option.
  const resolution = buildResolutionOptions(selectedConfig);
  const programSize = useExternalStoreSnapshot(controller, (output) =>
    describeProgramSize(output!.outputStatus, resolution.selected),
  );
  // Described without size or rate, which is enough for the small bar's label and lamp and for the
  // notice; the full slot works out its own text.
  const output = describeOutputSlot({ activeDestination, resolutionLabel: null, fps: null });
  const newestNotice = resolveShowBarNotice({
    status: input.status,
    inputMissing: input.missing,
    inputWaiting: input.waiting,
    inputLabel: input.deviceLabel,
    selectionIssue: input.selectionIssue,
    output,
    outputTrouble,
  });
  // Only the id is timed, and the newest notice is what gets drawn, so its words can change while
  // the id stays the same. When there is no newest notice, nothing is shown.
  const notice = useLasting(newestNotice?.id ?? null) ? newestNotice : null;
  const collapsible = shouldCollapseShowBar({ onAirPhase, notice, openSheet, holding: isPresent, stopArmed });

  // Clears the sheet and the armed stop together, since one dismissal serves both: Esc during "End
  // show" keeps the show on air.
  const dismiss = useCallback(() => {
    setOpenSheet(null);
    setArmed(null);
  }, [setArmed]);
  useDismiss(dockRef, {
    isOpen: openSheet !== null || stopArmed,
    subject: openSheet,
    onDismiss: dismiss,
    ownLayers: '[data-show-layer]',
  });
  // A show can end without the second press. If armed were left set and a new show began before
  // the timeout, a single press would end that one.
  useEffect(() => {
    if (!isOnAir) setArmed(null);
  }, [isOnAir, setArmed]);
  // The callback is a dependency, so a caller that passes a new function with each render is
  // called again after each render.
  useEffect(() => onChromeHoldChange(!collapsible), [collapsible, onChromeHoldChange]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what had the focus may have gone with these
  useEffect(readFocus, [readFocus, openSheet, stopArmed, onAirPhase]);

  // A slot closes its own sheet and replaces another's: with "input" open, pressing the output
  // slot goes straight to "output".
  const toggleSheet = (sheet: ShowBarSheet) => setOpenSheet((open) => (open === sheet ? null : sheet));
  // A close from the control button counts only while its own sheet is open. If "output" has taken
  // its place, isOpen = false leaves "output" standing.
  const changeControlSheet = (isOpen: boolean) =>
    setOpenSheet((open) => (isOpen ? 'control' : open === 'control' ? null : open));
  const pressLive = () => {
    // The button is only marked with aria-disabled, so presses still arrive and have to be turned
    // away here.
    if (input.liveButtonDisabled) return;
    // The first press on air closes any sheet and arms the stop, then returns without touching the
    // show. A second press within 3000 ms finds stopArmed set and goes on to the toggle. In other
    // phases, such as standby or error, the toggle is reached at once.
    if (isOnAir && !stopArmed) {
      setOpenSheet(null);
      setArmed(true);
      return;
    }
    // Disarmed before the toggle, so the button doesn't go on saying "End show" while the show is
    // stopping.
    setArmed(null);
    // Nothing here waits for the result; without the catch a failed toggle would surface as an
    // unhandled rejection.
    input.toggleLive().catch(() => {});
  };
  // Typed over ShowBarNoticeAction, so a new action needs a handler before it compiles.
  // "retry-input" calls toggleLive directly and doesn't pass through the arming in pressLive.
  const noticeActions: Readonly<Record<ShowBarNoticeAction, () => void>> = {
    'retry-input': () => void input.toggleLive().catch(() => {}),
    'choose-input': () => setOpenSheet('input'),
    'choose-output': () => setOpenSheet('output'),
    'restart-output': routing.restartOutput,
  };

  // Made once and used in both the small bar and the input slot, so the two show the same glyph.
  const inputGlyph = <span aria-hidden="true" className="input-glyph" data-glyph={slot.glyph} />;
  // An open sheet, a notice or an armed stop makes collapsible false, so none of them can vanish
  // into the small bar when the window falls idle. The null check also gives the small bar's clock
  // a start time.
  const isMini = idle && collapsible && onAirSince !== null;
  return (
    <>
      <style>{SOURCE_PICKER_CSS}</style>
      <div
        aria-label="Show"
        className="source-dock"
        data-testid="performer-show-bar"
        onBlur={readFocus}
        onFocus={readFocus}
        ref={dockRef}
        role="group"
      >
        {openSheet === 'input' && <InputSheet input={input} />}
        {openSheet === 'output' && (
          <OutputSheet
            onResolutionChange={(preset) => void controller.setResolutionPreset(preset).catch(() => {})}
            resolution={resolution}
            resolutionDisabled={outputBusy || !rendererEligible}
            routing={routing}
          />
        )}
        <SourceNotice notice={notice} onAction={(action) => noticeActions[action]()}>
          {stopArmed && (
            <span>
              Click again to end the show. <kbd>Esc</kbd> keeps you on air.
            </span>
          )}
        </SourceNotice>
        <ShowNews isOnAir={isOnAir} />
        {isMini && (
          <div
            aria-label={`On air. Input ${slot.title}. Output ${output.title}.`}
            className="show-bar-mini panel"
            data-testid="performer-show-bar-mini"
            role="status"
          >
            <span className="show-tally" />
            <OnAirClock startedAt={onAirSince} />
            <span className="show-divider" />
            {inputGlyph}
            <span className="output-lamp" data-lamp={output.lamp} />
          </div>
        )}
        {/* Beside the small bar it is out of sight, and still there for a screen reader. */}
        <div
          className="show-bar panel"
          data-open={openSheet !== null}
          data-out-of-sight={isMini || undefined}
          data-sheet-edge=""
        >
          <ShowBarSlot
            expanded={openSheet === 'input'}
            label={`Input: ${slot.title}`}
            lead={inputGlyph}
            onClick={() => toggleSheet('input')}
            subtitle={slot.subtitle}
            testId="performer-input-slot"
            title={slot.title}
          />
          <span className="show-divider" />
          <div className="show-on-air">
            {isOnAir && onAirSince !== null && (
              <>
                <span className="show-tally" />
                <span className="show-on-air-words">On air</span>
                <OnAirClock startedAt={onAirSince} />
              </>
            )}
            <button
              className="show-live-button"
              data-state={input.liveButtonState}
              data-stop-armed={stopArmed || undefined}
              data-testid="source-live-button"
              // It keeps the keyboard's focus while it waits.
              aria-disabled={input.liveButtonDisabled}
              onClick={pressLive}
              type="button"
            >
              {(onAirPhase === 'standby' || onAirPhase === 'error') && <span className="show-tally" />}
              {stopArmed ? 'End show' : LIVE_LABELS[onAirPhase]}
            </button>
          </div>
          <span className="show-divider" />
          <OutputSlot
            activeDestination={activeDestination}
            expanded={openSheet === 'output'}
            onClick={() => toggleSheet('output')}
            resolutionLabel={programSize}
          />
          <span className="show-divider" />
          <ControlIoSlot
            controller={controller}
            onOpenChange={changeControlSheet}
            open={openSheet === 'control'}
          />
        </div>
      </div>
    </>
  );
}
