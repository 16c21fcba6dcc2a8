import { type CSSProperties, type ReactNode, useRef, useState } from 'react';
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
  const [pendingText, setPendingText] = useState<string | null>(null);
  const leftByWheel = useRef(false);
  const numberRef = useWheelBlur<HTMLInputElement>(() => {
    leftByWheel.current = document.activeElement === numberRef.current;
  });
  const sliderRef = useWheelBlur<HTMLInputElement>();
  const shown = Number(value);

  const send = (text: string) => {
    const typed = Number.parseFloat(text);
    if (Number.isFinite(typed)) onChange(Math.min(max, Math.max(min, typed)));
  };
  const leave = () => {
    if (pendingText !== null && !leftByWheel.current) send(pendingText);
    leftByWheel.current = false;
    setPendingText(null);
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
          onBlur={leave}
          onChange={(event) => {
            setPendingText(event.target.value);
            send(event.target.value);
          }}
          onKeyDown={(event) => {
            if (event.key === 'Enter') event.currentTarget.blur();
          }}
          ref={numberRef}
          step={step}
          type="number"
          value={pendingText ?? shown}
        />
      </div>
      <input
        aria-label={`${label} slider`}
        className="control-slider"
        id={id}
        max={max}
        min={min}
        onChange={(event) => {
          setPendingText(null);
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
