import { hasTransportOutput } from '#shared';
import { PerformanceHud } from '../../operator/hud/PerformanceHud';
import type { PerformanceHudChannel } from '../../operator/hud/performanceHudChannel';
import { useExternalStoreSnapshot } from '../../page/externalStoreSnapshot';
import { useControlsSelector } from '../../state/controlsContext';
import type { DesktopOutputController } from '../controller/desktopOutputController';
import { useProgramFigures } from '../status/useProgramFigures';

/** The figures of what the operator is watching: the program's own, or those of the picture that is drawn here. */
export function OperatorPerformanceHud({
  controller,
  programMonitorActive,
  previewChannel,
}: {
  readonly controller: DesktopOutputController;
  readonly programMonitorActive: boolean;
  readonly previewChannel: PerformanceHudChannel;
}) {
  const isEnabled = useControlsSelector(({ controlsState }) => controlsState.performanceHudEnabled === true);
  const isTransported = useExternalStoreSnapshot(controller, (output) =>
    hasTransportOutput(output!.outputStatus),
  );
  const isRendering = useExternalStoreSnapshot(controller, (output) => output!.previewState.rendering);
  const isProgram = programMonitorActive || isTransported;
  const program = useProgramFigures(isEnabled && isProgram);
  const preview = useExternalStoreSnapshot(isEnabled && !isProgram && isRendering ? previewChannel : null);
  const metrics = isProgram ? program : preview;
  return metrics && <PerformanceHud metrics={metrics} showPublishSummary={isTransported} stacked />;
}
