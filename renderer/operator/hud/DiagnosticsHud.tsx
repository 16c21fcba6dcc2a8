import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { isRecord } from '#engine';
import { useWindowPointer } from '../../page/useWindowPointer';
import { DiagnosticsGrid } from './DiagnosticsGrid';
import { readDiagnosticMetricHelp } from './diagnosticMetricHelp';
import {
  buildChangeMixItems,
  buildContextChips,
  buildFieldPipelineItems,
  buildPostProcessItems,
  buildRenderItems,
  buildSignalItems,
  type DiagnosticsCell,
  describeFieldRepresentation,
  humanizeDiagnosticToken,
  readRaymarchDebug,
} from './diagnosticsModel';
import type { PerformanceHudMetrics } from './outputHudMetrics';
import './hud.css';

const POLL_MS = 150;

interface DiagnosticsHudProps {
  top?: string;
  right?: string;
  stacked?: boolean;
  /** Figures of an output beyond this window. */
  diagnosticsHudExtraItems?: readonly DiagnosticsCell[] | null;
  postProcessMetrics?: PerformanceHudMetrics | null;
}

/** The audit snapshot while auditing is on, read again a few times a second. */
function useAuditSnapshot(): Readonly<Record<string, unknown>> | null {
  const [snapshot, setSnapshot] = useState<unknown>(null);
  useEffect(() => {
    const poll = () => {
      const isEnabled = Boolean(globalThis.__tesselControls?.getState().auditEnabled);
      setSnapshot((isEnabled && globalThis.__tesselAuditSnapshot) || null);
    };
    poll();
    const timer = setInterval(poll, POLL_MS);
    return () => clearInterval(timer);
  }, []);
  return isRecord(snapshot) ? snapshot : null;
}

/** Moves the panel with the pointer, from the first pixel on. */
function useHeaderDrag(onMove: () => void) {
  const [offset, setOffset] = useState({ x: 0, y: 0 });
  const press = useRef<{ x: number; y: number } | null>(null);
  useWindowPointer(
    ({ clientX, clientY }) => {
      if (!press.current) return;
      setOffset({ x: clientX - press.current.x, y: clientY - press.current.y });
      onMove();
    },
    () => {
      press.current = null;
    },
  );
  return {
    offset,
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      event.preventDefault();
      onMove();
      press.current = { x: event.clientX - offset.x, y: event.clientY - offset.y };
    },
    onDoubleClick: () => setOffset({ x: 0, y: 0 }),
  };
}

interface Tooltip {
  readonly label: string;
  readonly left: number;
  readonly top: number;
  readonly opensUp: boolean;
}

function placeMetricTooltip(panel: HTMLElement, cell: HTMLElement, label: string): Tooltip {
  const bounds = panel.getBoundingClientRect();
  const { left, top, bottom, width } = cell.getBoundingClientRect();
  const halfWidth = Math.min(112, Math.max(56, 0.3 * bounds.width));
  const center = left - bounds.left + width / 2;
  const opensUp = top - bounds.top > 0.55 * bounds.height;
  return {
    label,
    left: Math.min(Math.max(center, halfWidth), bounds.width - halfWidth),
    top: opensUp ? top - bounds.top - 8 : bottom - bounds.top + 8,
    opensUp,
  };
}

/** What the renderer knows of itself, for those who build it. */
export function DiagnosticsHud(props: DiagnosticsHudProps) {
  return DEV_BUILD ? <DiagnosticsPanel {...props} /> : null;
}

function DiagnosticsPanel({
  top = '1rem',
  right = '1rem',
  stacked = false,
  diagnosticsHudExtraItems = null,
  postProcessMetrics = null,
}: DiagnosticsHudProps) {
  const panelRef = useRef<HTMLElement>(null);
  const snapshot = useAuditSnapshot();
  const [tooltip, setTooltip] = useState<Tooltip | null>(null);
  const hideTooltip = () => setTooltip(null);
  const { offset, ...dragHandle } = useHeaderDrag(hideTooltip);
  if (!snapshot) return null;

  const debug = readRaymarchDebug(snapshot);
  const field = describeFieldRepresentation(debug);
  const hover = {
    onMetricEnter: (cell: HTMLElement, label: string) => {
      if (panelRef.current) setTooltip(placeMetricTooltip(panelRef.current, cell, label));
    },
    onMetricLeave: hideTooltip,
  };
  return (
    <section
      aria-label="Live diagnostics"
      className="diagnostics-hud panel"
      data-stacked={stacked || undefined}
      ref={panelRef}
      style={{
        translate: `${offset.x}px ${offset.y}px`,
        ...(!stacked && { position: 'fixed', top, right, zIndex: 10_001 }),
      }}
    >
      <header {...dragHandle} title="Drag to move. Double-click to reset.">
        <h2>Diagnostics</h2>
        <span className="diagnostics-state" data-active={debug.fieldState === 'active' || undefined}>
          {humanizeDiagnosticToken(debug.fieldState)}
        </span>
      </header>
      <div className="diagnostics-chips">
        {buildContextChips(snapshot).map(({ label, value }) => (
          <span key={label}>
            <small>{label}</small> {value}
          </span>
        ))}
      </div>
      <DiagnosticsGrid columns={3} items={buildSignalItems(snapshot)} variant="signals" {...hover} />
      {isRecord(debug.changeBreakdown) && (
        <>
          <h3>Change mix</h3>
          <DiagnosticsGrid
            columns={6}
            items={buildChangeMixItems(debug.changeBreakdown)}
            variant="mini"
            {...hover}
          />
        </>
      )}
      <h3>Render + Post Process</h3>
      <DiagnosticsGrid
        columns={4}
        items={[...buildPostProcessItems(postProcessMetrics), ...buildRenderItems(debug)]}
        variant="dense"
        {...hover}
      />
      <h3>Field Pipeline</h3>
      <div className="diagnostics-field">
        <div>
          <small>Representation</small>
          <strong>{field.title}</strong>
          <span className="diagnostics-chips">
            {field.attributes.map((attribute) => (
              <span key={attribute}>{attribute}</span>
            ))}
          </span>
        </div>
        <DiagnosticsGrid columns={2} items={buildFieldPipelineItems(debug)} variant="dense" {...hover} />
      </div>
      {diagnosticsHudExtraItems && diagnosticsHudExtraItems.length > 0 && (
        <>
          <h3>External Output</h3>
          <DiagnosticsGrid
            columns={4}
            items={diagnosticsHudExtraItems.map((cell) => ({
              ...cell,
              value: humanizeDiagnosticToken(cell.value),
            }))}
            variant="dense"
            {...hover}
          />
        </>
      )}
      {tooltip && (
        <div
          className="diagnostics-tooltip"
          role="tooltip"
          style={{
            left: tooltip.left,
            top: tooltip.top,
            translate: `-50% ${tooltip.opensUp ? '-100%' : '0'}`,
          }}
        >
          <strong>{tooltip.label}</strong> {readDiagnosticMetricHelp(tooltip.label)}
        </div>
      )}
    </section>
  );
}
