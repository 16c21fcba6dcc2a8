/*
 * Edits a preset's slot as a text draft, which is offered to `onSlotChange` only when the field
 * loses focus. Enter gets there by blurring; Escape puts the stored slot back and keeps the focus.
 */
import { useEffect, useRef, useState } from 'react';
import { normalizePresetSlot, type PresetRecord } from '#engine';
import { writePlainDigits } from '../../page/readTypedNumber';

/**
 * "1a2b34" becomes "123".
 */
const keepDigits = (text: string) => writePlainDigits(text).replace(/\D/g, '').slice(0, 3);

/** The number by which controllers recall a preset. A slot in use trades places. */
export function PresetSlotInput({
  preset,
  onSlotChange,
}: {
  preset: PresetRecord;
  onSlotChange: (name: string, slot: number) => boolean;
}) {
  const shown = preset.slot === undefined ? '' : String(preset.slot);
  const [text, setText] = useState(shown);
  // A ref, so that a blur right after Escape sees it at once, even if `commit` still holds the old
  // text. Typing again clears it.
  const restored = useRef(false);
  // Follows changes from outside, such as a trade of slots.
  useEffect(() => setText(shown), [shown]);

  const commit = () => {
    const slot = normalizePresetSlot(text === '' ? null : Number(text));
    const isWanted = !restored.current && slot !== null && slot !== preset.slot;
    restored.current = false;
    // An unchanged, invalid or refused slot gives way to the stored one.
    if (!isWanted || !onSlotChange(preset.name, slot)) setText(shown);
  };

  return (
    <input
      aria-label={`Slot for ${preset.name}`}
      autoComplete="off"
      className="preset-slot"
      inputMode="numeric"
      onBlur={commit}
      onChange={(event) => {
        restored.current = false;
        // An input method that is still at work would lose its place.
        const { isComposing } = event.nativeEvent as InputEvent;
        setText(isComposing ? event.target.value : keepDigits(event.target.value));
      }}
      onCompositionEnd={(event) => setText(keepDigits(event.currentTarget.value))}
      onFocus={(event) => event.target.select()}
      onKeyDown={(event) => {
        if (event.key === 'Enter') event.currentTarget.blur();
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        restored.current = true;
        setText(shown);
      }}
      placeholder="–"
      title="Slot 1–128: the number MIDI and OSC use to recall this preset. A slot already in use trades places."
      value={text}
    />
  );
}
