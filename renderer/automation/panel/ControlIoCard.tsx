/*
 * Draws the shared pieces of the channel panels: a card with a status header, a row with a switch,
 * a row with a select and an error line. They hold no state. What is on, busy or disabled comes in
 * through props, and a press or choice goes straight back out through a callback, so the picture
 * changes once the owner passes new values. Card and toggle row hand the same set of switch props
 * on to one shared button, so both behave alike.
 */
import type { ReactNode } from 'react';
import { Select } from '../../theme/Select';
import type { ControlIoVariant, ControlIoView } from './controlIoStatus';
import { HelpTip } from './HelpTip';

export const StatusDot = ({ variant, title }: { variant: ControlIoVariant; title?: string }) => (
  <span aria-hidden="true" className="control-io-dot" data-variant={variant} title={title} />
);

interface EnableSwitchProps {
  /**
   * The button has no text of its own, so this is the whole of its accessible name.
   */
  readonly label: string;
  readonly isOn: boolean;
  /**
   * Busy and disabled look the same on the switch: both set aria-disabled, which leaves the button
   * focusable, unlike the native attribute.
   */
  readonly isBusy?: boolean;
  readonly disabled?: boolean;
  readonly onPress: () => void;
}

const ControlIoEnableSwitch = ({ label, isOn, isBusy, disabled, onPress }: EnableSwitchProps) => (
  <button
    aria-disabled={isBusy || disabled}
    aria-label={label}
    aria-pressed={isOn}
    className="switch"
    onClick={onPress}
    type="button"
  />
);

/** One channel: how it stands, whether it is on, and its settings. */
export function ControlIoCard({
  name,
  help,
  view,
  statusTitle,
  enable,
  children,
}: {
  name: string;
  help?: string;
  view: ControlIoView;
  /**
   * With a title the label stops being announced as it changes, and the title takes its place as
   * the accessible name. Without one, the status role announces changes of the label.
   */
  statusTitle?: string;
  enable: EnableSwitchProps;
  children: ReactNode;
}) {
  return (
    <section className="control-io-card">
      <header>
        <StatusDot variant={view.variant} />
        <h2>{name}</h2>
        {help && <HelpTip text={help} />}
        <span
          aria-label={statusTitle}
          // Figures that rise all the time are read when asked.
          aria-live={statusTitle ? 'off' : undefined}
          className="control-io-status"
          data-variant={view.variant}
          role="status"
          title={statusTitle}
        >
          {view.label}
        </span>
        <ControlIoEnableSwitch {...enable} />
      </header>
      {children}
    </section>
  );
}

/**
 * A false flag becomes undefined so that React leaves the attribute out; false itself would be
 * written as data-on="false" and still match a selector for its presence. Busy alone doesn't mark
 * the row.
 */
export function ControlIoToggleRow({
  name,
  help,
  ...enable
}: EnableSwitchProps & { name: string; help?: string }) {
  return (
    <div
      className="control-io-row"
      data-disabled={enable.disabled || undefined}
      data-on={enable.isOn || undefined}
    >
      <span className="control-io-name">{name}</span>
      {help && <HelpTip text={help} />}
      <ControlIoEnableSwitch {...enable} />
    </div>
  );
}

/** A choice of few, in a column of its like. */
export function ControlIoSelect({
  name,
  label,
  help,
  value,
  options,
  isBusy,
  disabled,
  onChange,
}: {
  name: string;
  /**
   * The accessible name, for when the visible name is too short by itself; without it the name
   * serves for both.
   */
  label?: string;
  help?: string;
  value: string;
  options: readonly { readonly value: string; readonly name: string }[];
  isBusy?: boolean;
  disabled?: boolean;
  onChange: (value: string) => void;
}) {
  return (
    <div className="control-io-row">
      <span className="control-io-name">{name}</span>
      {help && <HelpTip text={help} />}
      <Select
        aria-label={label ?? name}
        className="controls-select"
        disabled={isBusy || disabled}
        onChange={onChange}
        options={options}
        value={value}
      />
    </div>
  );
}

/** What is wrong with a part of the channel; nothing while all is well. */
export const ControlIoError = ({ name, text }: { name: string; text: string | null }) =>
  text && (
    <p className="control-io-error" role="alert">
      {name}: {text}
    </p>
  );
