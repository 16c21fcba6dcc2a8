import { useId } from 'react';
import { Select, type SelectProps } from '../../theme/Select';

/** One setting of a sheet, with its name. */
export function SelectRow<Value extends string>({
  label,
  ...select
}: SelectProps<Value> & { readonly label: string }) {
  const id = useId();
  return (
    <div className="input-setting">
      <label htmlFor={id}>{label}</label>
      <Select id={id} {...select} />
    </div>
  );
}
