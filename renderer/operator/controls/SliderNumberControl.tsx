import { type CSSProperties, type ReactNode, useState } from 'react';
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
  const [typed, setTyped] = useState<{ text: string; before: number; sent: number } | null>(null);
  const numberRef = useWheelBlur<HTMLInputElement>();
  const sliderRef = useWheelBlur<HTMLInputElement>();
  const shown = Number(value);

  // A text stands only for the value that it sent. When something else has changed that, the newer value shows.
  const isTypedCurrent = typed !== null && (shown === typed.sent || shown === typed.before);

  const type = (text: string) => {
    const number = Number.parseFloat(text);
    const sent = Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : shown;
    setTyped({ text, before: shown, sent });
    if (Number.isFinite(number)) onChange(sent);
  };

  return (
    <>
      <div className="control-label-line">
        {children}
        <input
          aria-label={`${label} value`}
          className="control-number"
          inputMode="decimal"
          max={max}
          min={min}
          onBlur={() => setTyped(null)}
          onChange={(event) => type(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter') event.currentTarget.blur();
          }}
          ref={numberRef}
          step={step}
          type="number"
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
