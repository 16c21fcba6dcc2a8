import type { PerformanceHudMetrics } from './outputHudMetrics';
import { buildPerformanceHudLines, describeHudProfile, formatRenderSurfaceSize } from './performanceHudLines';
import './hud.css';

/** How fast the picture is drawn, and what it costs; lets every press through. */
export function PerformanceHud({
  metrics,
  top = '1rem',
  right = '1rem',
  stacked = false,
  showPublishSummary = false,
}: {
  metrics: PerformanceHudMetrics | null;
  top?: string;
  right?: string;
  /** Placed by its host's column instead of in the window's corner. */
  stacked?: boolean;
  showPublishSummary?: boolean;
}) {
  if (!metrics) return null;
  const profile = describeHudProfile(metrics);
  const canvasSize = formatRenderSurfaceSize(metrics.renderSurface);
  return (
    <section
      aria-label="Performance"
      className="performance-hud panel"
      style={stacked ? undefined : { position: 'fixed', top, right, zIndex: 10_000 }}
    >
      <h2>Performance{profile && <em> · {profile}</em>}</h2>
      {buildPerformanceHudLines(metrics, showPublishSummary).map(([label, value]) => (
        <p key={label} title={value}>
          {label}: {value}
        </p>
      ))}
      {canvasSize && (
        <>
          <hr />
          <p>Canvas: {canvasSize}</p>
        </>
      )}
    </section>
  );
}
