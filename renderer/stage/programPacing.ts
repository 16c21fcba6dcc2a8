import { resolveOutputDisplayFrameRate } from '#engine';
import { startRenderPacing } from './renderPacing';
import type { StageRenderRequestQueue } from './renderRequestQueue';
import type { StageView } from './stageView';

/** Asks for the program's frames at the rate of its profile, from the first bootstrap on. */
export function createProgramPacing({
  view,
  renders,
  requestFrame,
  usesTimers,
}: {
  readonly view: StageView;
  readonly renders: StageRenderRequestQueue;
  readonly requestFrame: () => void;
  readonly usesTimers: boolean;
}): { dispose(): void } {
  let stop = () => {};
  let framesPerSecond: number | null = null;
  let isPresenting = true;

  // A frame that nobody sees is no frame of the program, so it isn't accounted for.
  const tick = () =>
    isPresenting ? renders.requestStageRender('authoritative-render-loop') : requestFrame();

  function follow() {
    const { authoritativeRuntimeActive, presentationEnabled, resolvedRenderProfile } = view.read();
    const rate = authoritativeRuntimeActive ? resolveOutputDisplayFrameRate(resolvedRenderProfile) : null;
    if (rate === framesPerSecond && presentationEnabled === isPresenting) return;
    const isBack = presentationEnabled && !isPresenting;
    framesPerSecond = rate;
    isPresenting = presentationEnabled;
    stop();
    stop = () => {};
    if (rate === null) return;
    stop = startRenderPacing({ framesPerSecond: rate, usesTimers, tick });
    if (isBack && renders.getPendingRequest()) requestFrame();
    else tick();
  }

  const unsubscribe = view.subscribe(follow);
  return {
    dispose() {
      unsubscribe();
      stop();
    },
  };
}
