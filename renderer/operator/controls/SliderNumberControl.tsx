import { type CSSProperties, type KeyboardEvent, type ReactNode, useState } from 'react';
import { clamp } from '#engine';
import { readTypedNumber } from '../../page/readTypedNumber';
import { useWheelBlur } from './useWheelBlur';

interface Range {
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

function resolveFill(value: number, min: number, max: number): number {
  if (!Number.isFinite(value) || max <= min) return 0;
  return Math.min(100, Math.max(0, ((value - min) / (max - min)) * 100));
}

/** A number to drag or to type. What is typed counts at once, held to the bounds but not to the slider's steps. */
export function SliderNumberControl({
  id,
  label,
  binding: { min = 0, max = 100, step = 1 } = {},
  value,
  onChange,
  children,
}: {
  id: string;
  label: string;
  binding?: Range;
  value: number;
  onChange: (value: number) => void;
  /** Stands before the number field, in the label's line. */
  children?: ReactNode;
}) {
  const [typed, setTyped] = useState<{ text: string; first: number; before: number; sent: number } | null>(
    null,
  );
  const numberRef = useWheelBlur<HTMLInputElement>();
  const sliderRef = useWheelBlur<HTMLInputElement>();
  const shown = Number(value);

  // A text stands only for the value that it sent. When something else has changed that, the newer value shows.
  const isTypedCurrent = typed !== null && (shown === typed.sent || shown === typed.before);

  const type = (text: string) => {
    const number = readTypedNumber(text);
    // What turns out to be no number takes back what its beginning has changed.
    const first = isTypedCurrent ? typed.first : shown;
    const sent = number === null ? first : clamp(number, min, max);
    setTyped({ text, first, before: shown, sent });
    if (text) onChange(sent);
  };
  const stepWithArrows = (event: KeyboardEvent<HTMLInputElement>) => {
    const direction = event.key === 'ArrowUp' ? 1 : event.key === 'ArrowDown' ? -1 : 0;
    if (direction === 0) return;
    event.preventDefault();
    const next = (readTypedNumber(event.currentTarget.value) ?? shown) + direction * step;
    type(String(clamp(Number(next.toPrecision(12)), min, max)));
  };

  return (
    <>
      <div className="control-label-line">
        {children}
        <input
          aria-label={`${label} value`}
          aria-valuemax={max}
          aria-valuemin={min}
          aria-valuenow={shown}
          autoComplete="off"
          className="control-number"
          inputMode="decimal"
          onBlur={() => setTyped(null)}
          onChange={(event) => type(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter') event.currentTarget.blur();
            stepWithArrows(event);
          }}
          ref={numberRef}
          role="spinbutton"
          spellCheck={false}
          value={isTypedCurrent ? typed.text : shown}
        />
      </div>
      <input
        aria-label={`${label} slider`}
        className="control-slider"
        id={id}
        max={max}
        min={min}
        onChange={(event) => {
          setTyped(null);
          onChange(Number(event.target.value));
        }}
        ref={sliderRef}
        step={step}
        style={{ '--fill': `${resolveFill(shown, min, max)}%` } as CSSProperties}
        type="range"
        value={Number.isFinite(shown) ? shown : min}
      />
    </>
  );
}
