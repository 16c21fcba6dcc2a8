import type { CanonicalLive } from './canonicalLive';

export const LIVE_TRANSITION_KINDS = Object.freeze({
  none: 'none',
  liveStart: 'live-start',
  liveStop: 'live-stop',
} as const);
type LiveTransitionKind = (typeof LIVE_TRANSITION_KINDS)[keyof typeof LIVE_TRANSITION_KINDS];

export const STAGE_ACK_STATES = Object.freeze({
  none: 'none',
  accepted: 'accepted',
  renderedActive: 'rendered-active',
  renderedIdle: 'rendered-idle',
} as const);
type StageAckState = (typeof STAGE_ACK_STATES)[keyof typeof STAGE_ACK_STATES];

/** How far the stage has come with the last request to start or stop the live input. */
export interface LiveTransition {
  readonly kind: LiveTransitionKind;
  readonly requestId: number | null;
  readonly stageAck: StageAckState;
}

const NO_TRANSITION: LiveTransition = Object.freeze({ kind: 'none', requestId: null, stageAck: 'none' });

const EXPECTED_ACKS: Readonly<Record<LiveTransitionKind, StageAckState>> = Object.freeze({
  'live-start': 'rendered-active',
  'live-stop': 'rendered-idle',
  none: 'none',
});

export function resolveLiveTransition(
  { requestId, desiredActive, settled }: Pick<CanonicalLive, 'requestId' | 'desiredActive' | 'settled'>,
  { liveInputToggle }: { readonly liveInputToggle: number },
): LiveTransition {
  if (!requestId) return NO_TRANSITION;
  const kind = desiredActive === true ? 'live-start' : 'live-stop';
  if (settled) return { kind, requestId, stageAck: EXPECTED_ACKS[kind] };
  // A stop is accepted as soon as it is known: nothing could refuse it.
  const isAccepted = kind === 'live-stop' || requestId <= liveInputToggle;
  return { kind, requestId, stageAck: isAccepted ? 'accepted' : 'none' };
}
