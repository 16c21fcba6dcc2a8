import type { CSSProperties } from 'react';
import type { DiagnosticsCell } from './diagnosticsModel';

interface MetricHover {
  onMetricEnter: (element: HTMLElement, label: string) => void;
  onMetricLeave: () => void;
}

const readLevel = (level: number | undefined) =>
  Number.isFinite(level) ? Math.min(1, Math.max(0, level!)) : 0;

/** Figures side by side: as rows, as signals with their levels, small, or dense. */
export function DiagnosticsGrid({
  items,
  columns = 2,
  variant = 'rows',
  onMetricEnter,
  onMetricLeave,
}: MetricHover & {
  items: readonly DiagnosticsCell[];
  columns?: number;
  variant?: 'rows' | 'signals' | 'mini' | 'dense';
}) {
  return (
    <div
      className="diagnostics-grid"
      data-variant={variant}
      style={{ '--columns': columns } as CSSProperties}
    >
      {items.map(({ label, value, level, span = 1 }) => (
        <div
          aria-label={`${label}: ${value}`}
          key={label}
          onPointerEnter={({ currentTarget }) => onMetricEnter(currentTarget, label)}
          onPointerLeave={onMetricLeave}
          role="group"
          style={{ gridColumn: `span ${span}` }}
        >
          <small>{label}</small>
          <span>{value}</span>
          {variant === 'signals' && <meter max={1} min={0} value={readLevel(level)} />}
        </div>
      ))}
    </div>
  );
}
