import type { ReactNode } from 'react';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import { resolveViewportClass, useViewportWidth } from '../../page/viewport';
import { DiagnosticsHud } from './DiagnosticsHud';
import type { DiagnosticsCell } from './diagnosticsModel';
import { PerformanceHud } from './PerformanceHud';
import type { PerformanceHudChannel } from './performanceHudChannel';
import './hudColumn.css';

/** The displays that follow the renderer's figures, without anything around them hearing of each. */
function HudStack({
  performanceHudChannel,
  showPerformanceHud,
  showDiagnosticsHud,
  diagnosticsHudExtraItems = null,
}: {
  performanceHudChannel: PerformanceHudChannel;
  showPerformanceHud: boolean;
  showDiagnosticsHud: boolean;
  diagnosticsHudExtraItems?: readonly DiagnosticsCell[] | null;
}) {
  const snapshot = useExternalStoreSnapshot(performanceHudChannel);
  return (
    <>
      {showPerformanceHud && snapshot && <PerformanceHud metrics={snapshot} stacked />}
      {showDiagnosticsHud && (
        <DiagnosticsHud
          diagnosticsHudExtraItems={diagnosticsHudExtraItems}
          postProcessMetrics={snapshot}
          stacked
        />
      )}
    </>
  );
}

/** The window's top right corner: what the application puts there, and below it the displays that have room. */
export function HudColumn({
  topRightOverlay,
  isDockOpen,
  performanceHudEnabled,
  ...stack
}: {
  topRightOverlay: ReactNode;
  isDockOpen: boolean;
  performanceHudEnabled: boolean;
  performanceHudChannel: PerformanceHudChannel;
  diagnosticsHudExtraItems: readonly DiagnosticsCell[] | null;
}) {
  const viewport = useViewportWidth(resolveViewportClass);
  const hasRoom = viewport === 'desktop' || (viewport === 'tablet' && !isDockOpen);
  return (
    <div className="hud-column" data-viewport={viewport}>
      {topRightOverlay && <div className="hud-column-overlay">{topRightOverlay}</div>}
      <HudStack
        {...stack}
        showDiagnosticsHud={viewport === 'desktop'}
        showPerformanceHud={performanceHudEnabled && hasRoom}
      />
    </div>
  );
}
