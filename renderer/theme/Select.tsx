import type { ComponentProps } from 'react';
import { openWithKeys } from '../page/openWithKeys';

interface SelectOption<Value extends string> {
  readonly value: Value;
  readonly name: string;
  readonly disabled?: boolean;
}

export interface SelectProps<Value extends string>
  extends Omit<ComponentProps<'select'>, 'children' | 'onChange' | 'value'> {
  readonly value: Value;
  readonly options: readonly SelectOption<Value>[];
  readonly onChange: (value: Value) => void;
}

/** A choice of few. It keeps the keyboard's focus while it can't be changed. */
export function Select<Value extends string>({
  options,
  disabled = false,
  onChange,
  ...rest
}: SelectProps<Value>) {
  return (
    <select
      {...rest}
      aria-disabled={disabled}
      // It may have been open since before.
      onChange={({ target }) => disabled || onChange(target.value as Value)}
      onKeyDown={openWithKeys}
    >
      {options.map(({ value, name, disabled: isClosed }) => (
        <option disabled={isClosed} key={value} value={value}>
          {name}
        </option>
      ))}
    </select>
  );
}
