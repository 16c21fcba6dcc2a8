/** A setting that is on or off. */
export function Switch({
  checked,
  onChange,
  ...rest
}: {
  checked: boolean;
  onChange: (checked: boolean) => void;
  id?: string;
  disabled?: boolean;
  'aria-label'?: string;
  'aria-labelledby'?: string;
}) {
  return (
    <button
      aria-checked={checked}
      className="switch"
      onClick={() => onChange(!checked)}
      role="switch"
      type="button"
      {...rest}
    />
  );
}
