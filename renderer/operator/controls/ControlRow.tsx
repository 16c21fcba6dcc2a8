/*
 * Turns panel controls into rows whose input fits the value. ControlRowList looks up the value and
 * status of each control and hands them to ControlRow, which picks a switch, colour field,
 * segmented choice, select, slider or text field. Changes travel back the same way: the input
 * reports a value, the row adds its control, and the shared onChange gets both.
 */
import { type CSSProperties, type KeyboardEvent, memo, type ReactNode, useId } from 'react';
import type { ControlValue, ControlValues } from '#engine';
import { Switch } from '../../theme/Switch';
import { ControlHelpTrigger } from './ControlHelpTrigger';
import { type PanelControl, readPanelControlValue } from './panelModel';
import { SliderNumberControl } from './SliderNumberControl';
import type { ControlHelpWiring } from './useControlHelp';
import { WheelBlurSelect } from './WheelBlurSelect';

/** How far a requested setting has got in the renderer, in a word beside its label. */
interface ControlStatusNote {
  readonly state: string;
  readonly label: string;
}
export type ControlStatusNotes = Readonly<Record<string, ControlStatusNote | undefined>>;

interface ControlRowProps {
  control: PanelControl;
  value: ControlValue;
  /** The same function for every row, so that only the row whose value changes is drawn again. */
  onChange: (control: PanelControl, value: ControlValue) => void;
  status?: ControlStatusNote;
  help: ControlHelpWiring;
}

const ARROW_STEPS: Readonly<Record<string, number | undefined>> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

/**
 * A radio group made of buttons, with one stop for the Tab key. Tab reaches the chosen option, or
 * the first if none is chosen, and the arrow keys move on from there.
 */
function SegmentedControl({ control, value, onChange, help }: ControlRowProps) {
  const labelId = useId();
  const options = Object.entries(control.binding?.options ?? {});
  // Both sides are compared as text, so the number 2 and the string '2' match. The result is -1
  // when the value is none of the options; then the highlight isn't drawn.
  const selected = options.findIndex(([, option]) => String(option) === String(value));
  const style = { '--count': options.length, '--selected': selected } as CSSProperties;
  const chooseWithArrows = (event: KeyboardEvent<HTMLElement>) => {
    const step = ARROW_STEPS[event.key];
    // Keys missing from ARROW_STEPS give undefined and keep their usual effect.
    if (!step) return;
    // Otherwise the arrow key would also scroll the sidebar.
    event.preventDefault();
    const buttons = [...event.currentTarget.querySelectorAll('button')];
    // Counts from the focused button and wraps at both ends. With three options, ArrowLeft on the
    // first gives (0 - 1 + 3) % 3 = 2, the last. Adding the length keeps the remainder from going
    // negative.
    const next =
      (buttons.indexOf(event.target as HTMLButtonElement) + step + options.length) % options.length;
    buttons[next]?.focus();
    // Moving the focus also chooses, as in a native radio group.
    onChange(control, options[next]![1]);
  };
  return (
    <div className="control-row">
      <div className="control-label-line">
        <span className="control-label" id={labelId}>
          {control.label}
        </span>
        <ControlHelpTrigger control={control} help={help} />
      </div>
      <div
        aria-labelledby={labelId}
        className="segmented"
        onKeyDown={chooseWithArrows}
        role="radiogroup"
        style={style}
      >
        {selected >= 0 && <span aria-hidden="true" className="segmented-highlight" />}
        {options.map(([name, option], index) => (
          <button
            aria-checked={index === selected}
            key={name}
            onClick={() => onChange(control, option)}
            role="radio"
            tabIndex={index === Math.max(0, selected) ? 0 : -1}
            type="button"
          >
            {name}
          </button>
        ))}
      </div>
    </div>
  );
}

/** One control, drawn as what its values are. */
export const ControlRow = memo(function ControlRow(props: ControlRowProps) {
  const { control, value, status, help } = props;
  const onChange = (changed: ControlValue) => props.onChange(control, changed);
  // Ties the label in the heading to whichever input is drawn below.
  const id = useId();
  const { label, binding, defaultValue } = control;
  // A pinned control stands in its folder's header, where its row is drawn in another class and
  // without the status note.
  const isPinned = control.pinnedPlacement === 'section-header';

  const heading = (
    <>
      <label className="control-label" htmlFor={id}>
        {label}
      </label>
      {status && !isPinned && (
        <span
          aria-label={`${label}: ${status.label}`}
          className="control-status"
          data-state={status.state}
          role="note"
        >
          {status.label}
        </span>
      )}
      <ControlHelpTrigger control={control} help={help} />
    </>
  );
  const line = (input: ReactNode) => (
    <div className={isPinned ? 'control-pinned' : 'control-row control-label-line'}>
      {heading}
      {input}
    </div>
  );

  // The order of these checks matters. The declared view or the options decide before the type of
  // the default value does, so a number with a list of options becomes a choice and not a slider.
  if (binding?.view === 'toggle' || typeof defaultValue === 'boolean') {
    return line(<Switch aria-label={label} checked={Boolean(value)} id={id} onChange={onChange} />);
  }
  if (binding?.view === 'color') {
    return line(
      <span className="control-color">
        <span aria-hidden="true">{String(value).toUpperCase()}</span>
        <input
          id={id}
          onChange={(event) => onChange(event.target.value)}
          type="color"
          value={String(value)}
        />
      </span>,
    );
  }
  if (binding?.options) {
    if (binding.view === 'segmented') return <SegmentedControl {...props} />;
    // A select holds only text, so values are written as strings and the change carries the
    // option's string.
    return line(
      <WheelBlurSelect
        aria-label={label}
        id={id}
        onChange={(event) => onChange(event.target.value)}
        value={String(value)}
      >
        {Object.entries(binding.options).map(([name, option]) => (
          <option key={name} value={String(option)}>
            {name}
          </option>
        ))}
      </WheelBlurSelect>,
    );
  }
  // The slider draws more than one input line, so it gets the heading as children and doesn't go
  // through line().
  if (typeof defaultValue === 'number') {
    return (
      <div className="control-row">
        <SliderNumberControl
          binding={binding}
          id={id}
          label={label}
          onChange={onChange}
          value={Number(value)}
        >
          {heading}
        </SliderNumberControl>
      </div>
    );
  }
  // Whatever matched nothing above is edited as text.
  return line(
    <input
      className="control-text"
      id={id}
      onChange={(event) => onChange(event.target.value)}
      type="text"
      value={String(value)}
    />,
  );
});

/** What the rows of the sidebar share: the values as they stand, and where changes go. */
export interface ControlRowsContext {
  readonly controlsState: Readonly<ControlValues>;
  readonly controlStatuses?: ControlStatusNotes;
  readonly onChange: ControlRowProps['onChange'];
  readonly help: ControlHelpWiring;
}

export function ControlRowList({
  controls,
  controlsState,
  controlStatuses,
  onChange,
  help,
}: ControlRowsContext & { controls: readonly PanelControl[] }) {
  // Each row gets its own value and status and not the whole maps, so memo can compare them row by
  // row.
  return controls.map((control) => (
    <ControlRow
      control={control}
      help={help}
      key={control.key}
      onChange={onChange}
      status={controlStatuses?.[control.key]}
      value={readPanelControlValue(control, controlsState)}
    />
  ));
}
