import { notifyMirrorObserver, type OutputBridge, type OutputStatus } from '#shared';
import { publishExternalOutputDiagnostics } from '../status/externalOutputDiagnostics';
import { publishOutputMetrics } from '../status/outputMetrics';
import { type DecoratedOutputStatus, mergeDecoratedOutputStatus } from '../status/outputStatusProjection';
import type { FollowOutput } from './outputState';

/** Tells the page's displays and the main process how the output fares, and no more often than they can use it. */
interface OutputDiagnosticsPublisher {
  takeStatus(status: OutputStatus | null): void;
  /** Of several in one turn, the main process gets the newest. */
  pushRendererDiagnostics(snapshot: object): void;
  start(follow: FollowOutput): readonly (() => void)[];
}

export function createOutputDiagnosticsPublisher(
  outputApi: Pick<OutputBridge, 'pushRendererDiagnostics'> | null,
): OutputDiagnosticsPublisher {
  let decorated: DecoratedOutputStatus | null = null;
  let latest: OutputStatus | null = null;
  let revision = 0;
  let newestSnapshot: object | null = null;
  let isStopped = false;

  function flush() {
    const snapshot = newestSnapshot;
    newestSnapshot = null;
    if (snapshot && !isStopped) notifyMirrorObserver(outputApi?.pushRendererDiagnostics, snapshot);
  }

  return {
    takeStatus(status) {
      latest = status;
      revision += 1;
      publishExternalOutputDiagnostics(mergeDecoratedOutputStatus(status, decorated));
      publishOutputMetrics({ externalOutputDiagnosticsRevision: revision }, undefined, {
        dispatchEvent: 'throttled',
      });
    },
    pushRendererDiagnostics(snapshot) {
      if (!newestSnapshot) queueMicrotask(flush);
      newestSnapshot = { ...snapshot };
    },
    start: (follow) => [
      follow(
        ({ decoratedStatus }) => [decoratedStatus],
        ([next]) => {
          decorated = next;
          publishExternalOutputDiagnostics(mergeDecoratedOutputStatus(latest, decorated));
        },
      ),
      follow(
        ({ stageSyncEnabled, performerActive, decoratedStatus }) => {
          if (!stageSyncEnabled) return [0];
          return [performerActive ? (decoratedStatus?.runtime?.renderCount ?? null) : null];
        },
        ([stageActivityCount]) => {
          if (stageActivityCount !== null) publishOutputMetrics({ stageActivityCount });
        },
      ),
      follow(
        ({ performerAudio }) => [
          performerAudio.outputPhase,
          performerAudio.livePhase,
          performerAudio.canStartLive,
          performerAudio.canStopLive,
          performerAudio.selectedDeviceId,
          performerAudio.selectedLiveInputKind,
        ],
        ([outputPhase, livePhase, canStartLive, canStopLive, selectedDeviceId, selectedLiveInputKind]) =>
          publishOutputMetrics({
            authoritativePerformerModel: {
              outputPhase,
              livePhase,
              canStartLive,
              canStopLive,
              selectedDeviceId,
              selectedLiveInputKind,
            },
          }),
      ),
      () => {
        isStopped = true;
      },
    ],
  };
}
