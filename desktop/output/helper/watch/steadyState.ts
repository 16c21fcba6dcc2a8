import type { PaintContext } from '../program/paintContext';
import type { RequestedPaintContext } from '../program/paintState';
import type { SharedTextureState } from '../program/sharedTextureHandle';
import type { SinkDeliveryState, SteadyStateTarget } from '../program/sinkDeliveryState';

/** Why no paint is asked for now. */
type SuppressionReason =
  | 'requested-target-pending'
  | 'awaiting-texture-target-pending'
  | 'awaiting-texture-followup-paint-pending'
  | 'awaiting-texture-no-newer-render'
  | 'no-newer-rendered-frame';

/** A render that the stage has reported. */
export type RenderedFrame = Pick<SteadyStateTarget, 'renderCount' | 'frameSequence'>;

/** What a steady show calls for next. Null where a step is expected: nothing. */
export type SteadyStateStep =
  | { readonly type: 'suppress'; readonly reason: SuppressionReason }
  | { readonly type: 'request'; readonly frame: RenderedFrame }
  /** The frame is out; nothing is owed. */
  | { readonly type: 'served' }
  | { readonly type: 'await-texture' };

type SteadySink = Pick<
  SinkDeliveryState,
  | 'steadyStateTarget'
  | 'paintedSinceAwaitingTexture'
  | 'lastServedRenderCount'
  | 'latestSeenRenderCount'
  | 'latestSeenFrameSequence'
>;

const suppress = (reason: SuppressionReason): SteadyStateStep => ({ type: 'suppress', reason });
const request = (frame: RenderedFrame): SteadyStateStep => ({ type: 'request', frame });

/** A texture that lacks nothing but its handle still shows that the paint came. */
const lacksTexture = (state: SharedTextureState) =>
  state === 'missing-texture' || state === 'missing-texture-info';

/** The stage has rendered. At most one paint is asked for at a time, and newer renders wait for it. */
export function followRenderedFrame(sink: SteadySink, frame: RenderedFrame): SteadyStateStep | null {
  const { steadyStateTarget: target } = sink;
  if (!(frame.renderCount > sink.lastServedRenderCount)) return null;
  if (!target) return request(frame);
  if (target.state === 'requested') return suppress('requested-target-pending');
  if (frame.renderCount <= target.renderCount) return suppress('awaiting-texture-target-pending');
  if (!sink.paintedSinceAwaitingTexture) return suppress('awaiting-texture-followup-paint-pending');
  return request(frame);
}

/** The stage window has painted. */
export function followPaint(
  { steadyStateTarget: target, lastServedRenderCount }: SteadySink,
  paint: Pick<PaintContext, 'renderCount' | 'textureState'>,
): SteadyStateStep | null {
  if (!target) {
    return paint.textureState === 'ok' && paint.renderCount > lastServedRenderCount
      ? { type: 'served' }
      : null;
  }
  if (!(paint.renderCount >= target.renderCount)) return null;
  if (!lacksTexture(paint.textureState)) return { type: 'served' };
  return paint.renderCount === target.renderCount && target.state === 'requested'
    ? { type: 'await-texture' }
    : null;
}

/** Nothing has reached the outputs for too long. */
export function followStall(sink: SteadySink): SteadyStateStep {
  const { steadyStateTarget: target } = sink;
  if (target?.state === 'requested') return request(target);
  const latest = { renderCount: sink.latestSeenRenderCount, frameSequence: sink.latestSeenFrameSequence };
  if (latest.renderCount > (target?.renderCount ?? sink.lastServedRenderCount)) return request(latest);
  return suppress(target ? 'awaiting-texture-no-newer-render' : 'no-newer-rendered-frame');
}

/** Whether a paint answers the request that was pending when it came. */
export function answersRequest(
  { steadyStateTarget: target }: SteadySink,
  pending: RequestedPaintContext | null,
  { renderCount, textureState }: Pick<PaintContext, 'renderCount' | 'textureState'>,
): boolean {
  if (pending?.category !== 'steady-state') return pending !== null;
  return !lacksTexture(textureState) && target !== null && renderCount >= target.renderCount;
}

/** Whether a paint that nobody asked for is too old, or too bare, to go out. */
export function isUnwelcomePaint(
  sink: SteadySink &
    Pick<SinkDeliveryState, 'bootstrapped' | 'hasCompletedProgram' | 'lastProgramCompletedRenderCount'>,
  pending: RequestedPaintContext | null,
  { renderCount, textureState }: Pick<PaintContext, 'renderCount' | 'textureState'>,
): boolean {
  if (!sink.bootstrapped || !sink.hasCompletedProgram || pending) return false;
  if (!(renderCount > sink.lastProgramCompletedRenderCount)) return false;
  const target = sink.steadyStateTarget;
  return target ? renderCount < target.renderCount : textureState !== 'ok';
}
