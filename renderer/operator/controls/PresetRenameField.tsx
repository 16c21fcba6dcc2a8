import { useEffect, useRef } from 'react';

/** Edits a preset's name in its row. Enter keeps what was typed, or the field with its error; Escape gives up. */
export function PresetRenameField({
  name,
  text,
  isInvalid,
  onChange,
  onCommit,
  onCancel,
}: {
  name: string;
  text: string;
  isInvalid: boolean;
  onChange: (text: string) => void;
  onCommit: (options: { keepOpenOnError: boolean }) => void;
  onCancel: () => void;
}) {
  const ref = useRef<HTMLInputElement>(null);
  useEffect(() => {
    ref.current?.focus();
    ref.current?.select();
  }, []);
  return (
    <input
      aria-invalid={isInvalid}
      aria-label={`Rename ${name}`}
      autoComplete="off"
      className="preset-rename"
      onBlur={() => onCommit({ keepOpenOnError: false })}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => {
        if (event.key === 'Enter') onCommit({ keepOpenOnError: true });
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        onCancel();
      }}
      ref={ref}
      spellCheck={false}
      value={text}
    />
  );
}
