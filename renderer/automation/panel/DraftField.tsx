import { type ReactNode, useEffect, useId, useRef, useState } from 'react';

/**
 * A field whose every edit is sent, one at a time and the newest next, at the latest when the field goes. What is typed
 * stays as it is typed, whatever the settings make of it, until the field is left.
 */
export function DraftField({
  name,
  label,
  value,
  isPort = false,
  isBusy,
  disabled = false,
  onEdit,
  children,
}: {
  name: string;
  label?: string;
  /** What is stored. */
  value: string | number;
  isPort?: boolean;
  /** An edit can't be sent now, but soon. */
  isBusy: boolean;
  /** Nothing can be changed now; a field with the focus waits for it to end. */
  disabled?: boolean;
  onEdit: (text: string) => void;
  /** Stands inside the field, at its end. */
  children?: ReactNode;
}) {
  const id = useId();
  const [isFocused, setIsFocused] = useState(false);
  const [draft, setDraft] = useState<string | null>(null);
  const [unsent, setUnsent] = useState<string | null>(null);
  const isSettled = !isFocused && unsent === null && !isBusy;

  useEffect(() => {
    if (unsent === null || isBusy) return;
    // The next key may have come already.
    setUnsent((newest) => (newest === unsent ? null : newest));
    onEdit(unsent);
  }, [unsent, isBusy, onEdit]);
  useEffect(() => {
    if (isSettled) setDraft(null);
  }, [isSettled]);

  const leftRef = useRef({ unsent, onEdit });
  leftRef.current = { unsent, onEdit };
  useEffect(
    () => () => {
      const left = leftRef.current;
      if (left.unsent !== null) left.onEdit(left.unsent);
    },
    [],
  );

  return (
    <div className="control-io-field" data-port={isPort || undefined}>
      <label htmlFor={id}>{name}</label>
      <span className="control-io-input">
        <input
          aria-label={label}
          autoComplete="off"
          disabled={disabled && !isFocused}
          id={id}
          max={isPort ? 65535 : undefined}
          min={isPort ? 1 : undefined}
          onBlur={() => setIsFocused(false)}
          onChange={({ target }) => {
            setDraft(target.value);
            // A port that is being typed anew is none for a moment.
            if (target.value || !isPort) setUnsent(target.value);
          }}
          onFocus={() => setIsFocused(true)}
          spellCheck={false}
          type={isPort ? 'number' : 'text'}
          value={draft ?? value}
        />
        {children}
      </span>
    </div>
  );
}
