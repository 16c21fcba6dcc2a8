/*
 * Draws the output dialog: a button for each destination and one for Off, selects for the display
 * and the resolution, and health figures while a destination is active. It holds no state of its
 * own but a ref for the focus; what it shows comes from the routing model and the resolution
 * options, and choices go back through their callbacks. The health figures are followed in a
 * component of their own, so their updates needn't draw the whole sheet again.
 */
import { useEffect, useRef } from 'react';
import type { OutputResolutionPresetKey } from '#shared';
import { SelectRow } from '../../operator/sources/SelectRow';
import { useProgramFigures } from '../status/useProgramFigures';
import {
  type buildResolutionOptions,
  OUTPUT_DESTINATION_CAPTIONS,
  type OutputDestinationEntry,
  type OutputLamp,
} from './outputRoutingModel';
import type { OutputRoutingModel } from './useOutputRouting';

/**
 * The first check wins, so a destination that isn't enabled shows "off" whatever its position
 * says. Once enabled, a fault shares the lamp of a stall, and a state that is neither of these nor
 * live counts as pending.
 */
function resolveButtonLamp({ displayedEnabled, positionState }: OutputDestinationEntry): OutputLamp {
  if (!displayedEnabled) return 'off';
  if (positionState === 'live') return 'live';
  return positionState === 'stalled' || positionState === 'fault' ? 'stalled' : 'pending';
}

/**
 * Missing, NaN and infinite values become a dash, while 0 is a figure like others: with no digits
 * and the unit " fps", 0 gives "0 fps" and 59.94 gives "60 fps".
 */
const formatFigure = (value: number | null | undefined, digits: number, unit: string) =>
  typeof value === 'number' && Number.isFinite(value) ? `${value.toFixed(digits)}${unit}` : '—';

/** What the output says of itself, a few times a second. */
function OutputHealth() {
  const figures = useProgramFigures(true);
  // The last duration steps in only when the average is null or undefined; an average of 0 is
  // kept.
  const publishMs = figures?.outputAveragePublishDurationMs ?? figures?.outputLastPublishDurationMs;
  const rows = [
    ['Sending', formatFigure(figures?.outputFps, 0, ' fps')],
    ['Publish', formatFigure(publishMs, 1, ' ms')],
    ['Dropped', formatFigure(figures?.outputDroppedPublishCount, 0, '')],
  ];
  return (
    <dl aria-label="Output health" className="output-health">
      {rows.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Where the program goes, how large, and whether it gets there. */
export function OutputSheet({
  routing,
  resolution,
  resolutionDisabled,
  onResolutionChange,
}: {
  /**
   * Entries shown as disabled carry aria-disabled, which doesn't stop clicks, so selectDestination
   * and turnOff are called for those presses as well.
   */
  readonly routing: OutputRoutingModel;
  readonly resolution: ReturnType<typeof buildResolutionOptions>;
  /**
   * Concerns the resolution select alone; the display select and the destination buttons take
   * their own flags from routing.
   */
  readonly resolutionDisabled: boolean;
  readonly onResolutionChange: (preset: OutputResolutionPresetKey) => void;
}) {
  const sheetRef = useRef<HTMLElement>(null);
  // Runs once, when the sheet opens. The section's tabIndex of -1 lets it take the focus without
  // becoming a tab stop, and preventScroll keeps the page from jumping.
  useEffect(() => sheetRef.current?.focus({ preventScroll: true }), []);
  // No active destination means Off: that button is pressed, the caption says so and the health
  // figures go. An unavailableValue adds a disabled row to the display select, so that a value no
  // listed display has can still match an option.
  const { destinations, activeDestination, displayPicker } = routing;
  return (
    <section
      aria-label="Output"
      className="sources-sheet panel show-sheet"
      data-side="output"
      data-testid="performer-output-sheet"
      ref={sheetRef}
      role="dialog"
      tabIndex={-1}
    >
      <fieldset
        aria-label="Output destination"
        className="output-destinations"
        data-state={routing.routingState}
        data-testid="performer-output-routing-plate"
      >
        {destinations.map((entry) => (
          <button
            aria-disabled={entry.disabled}
            aria-label={`${entry.label} output, ${entry.positionStateLabel}`}
            aria-pressed={entry.displayedEnabled}
            data-active={entry.displayedEnabled}
            data-state={entry.positionState}
            data-testid={entry.testId}
            key={entry.name}
            onClick={() => routing.selectDestination(entry.name)}
            title={entry.positionStateLabel}
            type="button"
          >
            <span aria-hidden="true" className="output-lamp" data-lamp={resolveButtonLamp(entry)} />
            {entry.label}
          </button>
        ))}
        <button
          aria-disabled={!activeDestination || !routing.canTurnOff}
          aria-pressed={!activeDestination}
          data-testid="performer-output-off"
          onClick={routing.turnOff}
          type="button"
        >
          Off
        </button>
      </fieldset>
      <p className="source-hint">
        {activeDestination
          ? OUTPUT_DESTINATION_CAPTIONS[activeDestination.name]
          : 'Nothing leaves Tessel; the preview still runs.'}
        {displayPicker.value === '' && !displayPicker.disabled && ' For Display, select a target first.'}
      </p>
      <hr />
      <div className="input-settings">
        <SelectRow
          aria-label="Display output target"
          data-testid="performer-output-screen-select"
          disabled={displayPicker.disabled}
          label="Display target"
          onChange={routing.selectDisplay}
          options={[
            { value: '', name: displayPicker.placeholder },
            ...(displayPicker.unavailableValue
              ? [{ value: displayPicker.unavailableValue, name: 'Unavailable display', disabled: true }]
              : []),
            ...displayPicker.displays.map(({ id, label }) => ({ value: String(id), name: label })),
          ]}
          value={displayPicker.value}
        />
        <SelectRow
          aria-label="Output resolution"
          data-testid="performer-output-resolution-select"
          disabled={resolutionDisabled}
          label="Resolution"
          onChange={onResolutionChange}
          options={resolution.options.map(({ value, summary }) => ({ value, name: summary }))}
          value={resolution.selected.value}
        />
      </div>
      {activeDestination && (
        <>
          <hr />
          <OutputHealth />
        </>
      )}
    </section>
  );
}
