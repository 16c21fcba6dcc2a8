import { useEffect, useRef, useState } from 'react';
import { type CameraPose, DEFAULT_CAMERA_POSE } from '#engine';
import { LAST_PICTURE_MS, type MonitorConsumerState } from '#shared';
import type { CameraPoseChange } from '../../visualizer/scene/useSceneCamera';
import { useLasting } from '../showBar/useLasting';
import { createProgramMonitorOrbitCamera, type ProgramMonitorOrbitCamera } from './programMonitorOrbitCamera';

const PROGRAM_MONITOR_STATUS_TEXTS: Partial<Record<MonitorConsumerState['phase'], string>> = {
  waiting: 'Preparing preview',
  'waiting-resources': 'Waiting for preview resources',
  stale: 'Preview delayed',
  unavailable: 'Preview unavailable',
};

const VIEWPORT_REPORT_DELAY_MS = 150;

const readMonitor = () => globalThis.desktopApi?.output?.programMonitor ?? null;

/** Tells the monitor how large the picture is shown, in the screen's own pixels, once the size has come to rest. */
function watchViewport(container: HTMLElement): () => void {
  let devicePixels: { width: number; height: number } | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function report() {
    clearTimeout(timer);
    const { clientWidth, clientHeight } = container;
    const { width, height } = devicePixels ?? {
      width: Math.round(clientWidth * devicePixelRatio),
      height: Math.round(clientHeight * devicePixelRatio),
    };
    const visible = !document.hidden && clientWidth > 0 && clientHeight > 0;
    readMonitor()
      ?.setViewport({ width, height, visible })
      .catch(() => {});
  }
  function schedule() {
    clearTimeout(timer);
    timer = setTimeout(report, VIEWPORT_REPORT_DELAY_MS);
  }
  const followWindow = () => {
    devicePixels = null;
    schedule();
  };
  const followVisibility = () => (document.hidden ? report() : schedule());

  const observer = new ResizeObserver(([entry]) => {
    const box = entry?.devicePixelContentBoxSize?.[0];
    devicePixels = box ? { width: box.inlineSize, height: box.blockSize } : null;
    schedule();
  });
  observer.observe(container, { box: 'device-pixel-content-box' });
  window.addEventListener('resize', followWindow);
  document.addEventListener('visibilitychange', followVisibility);
  schedule();
  return () => {
    clearTimeout(timer);
    observer.disconnect();
    window.removeEventListener('resize', followWindow);
    document.removeEventListener('visibilitychange', followVisibility);
  };
}

/** The program itself, as the audience gets it. Drags over it move the show's camera. */
export function ProgramMonitorPreview({
  canvasId,
  cameraPose,
  streamedCameraPoseRef,
  cameraResetNonce,
  cameraLocked,
  onCameraPoseChange,
}: {
  readonly canvasId: string;
  readonly cameraPose: CameraPose | null;
  readonly streamedCameraPoseRef: { readonly current: CameraPose | null };
  readonly cameraResetNonce: number;
  readonly cameraLocked: boolean;
  readonly onCameraPoseChange: (change: CameraPoseChange) => void;
}) {
  const containerRef = useRef<HTMLDivElement>(null);
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const orbitRef = useRef<ProgramMonitorOrbitCamera | null>(null);
  const appliedNonce = useRef(cameraResetNonce);
  const latest = useRef({ cameraPose, onCameraPoseChange });
  latest.current = { cameraPose, onCameraPoseChange };
  const [phase, setPhase] = useState<MonitorConsumerState['phase']>('waiting');

  useEffect(() => {
    const orbit = createProgramMonitorOrbitCamera({
      element: canvasRef.current!,
      initialPose: latest.current.cameraPose ?? DEFAULT_CAMERA_POSE,
      onPoseChange: (change) => latest.current.onCameraPoseChange(change),
      readStreamedPose: () => streamedCameraPoseRef.current,
    });
    orbitRef.current = orbit;
    return orbit.dispose;
  }, [streamedCameraPoseRef]);

  useEffect(() => {
    orbitRef.current?.setLocked(cameraLocked);
    orbitRef.current?.applyPose(cameraPose, appliedNonce.current !== cameraResetNonce);
    appliedNonce.current = cameraResetNonce;
  }, [cameraPose, cameraResetNonce, cameraLocked]);

  useEffect(() => {
    const monitor = readMonitor();
    if (!monitor) {
      setPhase('unavailable');
      return;
    }
    const stopWatching = watchViewport(containerRef.current!);
    let losing: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = monitor.subscribe(({ phase }) => {
      if (phase !== 'unavailable') {
        clearTimeout(losing);
        losing = undefined;
        setPhase(phase);
      } else if (losing === undefined) {
        // Most of what stays away comes back by itself, and slow pictures come late: until then the last one stays.
        losing = setTimeout(() => setPhase(phase), LAST_PICTURE_MS);
        setPhase('stale');
      }
    });
    monitor.attach(canvasId).catch(() => {});
    return () => {
      clearTimeout(losing);
      stopWatching();
      unsubscribe();
      monitor.detach(canvasId);
    };
  }, [canvasId]);

  const isDelayed = useLasting(phase === 'stale' ? phase : null);
  const text = phase === 'stale' && !isDelayed ? null : PROGRAM_MONITOR_STATUS_TEXTS[phase];
  return (
    <div
      className="program-monitor"
      data-phase={phase}
      data-preview-mode="program-monitor"
      data-testid="program-monitor"
      ref={containerRef}
    >
      <canvas data-testid="operator-preview-canvas" id={canvasId} ref={canvasRef} />
      {text && (
        // A delay may come and go every few seconds, and says nothing to who doesn't see the preview.
        <div aria-live={isDelayed ? 'off' : undefined} className="preview-status" role="status">
          {text}
          {phase === 'unavailable' && (
            <button
              className="text-button"
              onClick={() =>
                void readMonitor()
                  ?.retry()
                  .catch(() => {})
              }
              type="button"
            >
              Retry preview
            </button>
          )}
        </div>
      )}
    </div>
  );
}
