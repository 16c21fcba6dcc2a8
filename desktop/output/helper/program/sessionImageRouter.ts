/*
 * Routes image requests from one consumer role to the program session whose id and producer epoch
 * both match the request. Configuring, activating and deactivating reach only the current session,
 * while a release is also looked for among the retiring ones. The router keeps no state: it asks
 * for the sessions on each call, and reports demand through a callback as consumers come and go.
 */
import type {
  ConsumerRole,
  ImageBinding,
  ImageConsumer,
  ImageConsumerState,
  ImageRequest,
  LentImage,
  MonitorHandoffResult,
  ProgramSession,
  SessionIdentity,
} from '@tessel/vexan';

/** Brings what a consumer of program pictures asks to the session that it means, or to nobody. */
export interface SessionImageRouter {
  configure(request: ImageRequest): Promise<MonitorHandoffResult | null>;
  activate(binding: ImageBinding): boolean;
  deactivate(identity: SessionIdentity & { readonly consumerEpoch: string | null }): boolean;
  /** Reaches sessions on their way out as well: they wait for nobody, but others wait for their memory. */
  release(lease: Omit<LentImage, 'allocationId'>): boolean;
  getState(): ImageConsumerState;
}

export interface SessionImageRouterOptions {
  readonly role: ConsumerRole;
  readonly getSession: () => ProgramSession | null;
  readonly getRetiringSessions: () => Iterable<ProgramSession>;
  /** Whether somebody wants pictures now. */
  readonly onDemandChanged?: (demanded: boolean) => void;
}

const IDLE: ImageConsumerState = Object.freeze({
  program: null,
  active: false,
  demanded: false,
  copyInFlight: false,
  pending: false,
  outstandingReads: 0,
  nativeResources: null,
});

/**
 * Both parts must match, so a request made for an earlier producer epoch of the same session finds
 * nobody. A missing identity fails at the first comparison, before its epoch is read.
 */
const isOf = (identity: SessionIdentity | undefined, session: ProgramSession) =>
  identity?.sessionId === session.sessionId && identity.producerEpoch === session.producerEpoch;

export function createSessionImageRouter({
  role,
  getSession,
  getRetiringSessions,
  onDemandChanged,
}: SessionImageRouterOptions): SessionImageRouter {
  const consumerFor = (identity: SessionIdentity): ImageConsumer | null => {
    const session = getSession();
    return session && isOf(identity, session) ? session.imageConsumer(role) : null;
  };
  return {
    async configure(request) {
      const consumer = consumerFor(request);
      if (!consumer) return null;
      // Demand is withdrawn before the consumer is configured, and only a later successful
      // activation raises it again.
      onDemandChanged?.(false);
      return consumer.configure(request);
    },
    activate(binding) {
      // Anything but true, including no matching session, leaves the demand as it was.
      if (consumerFor(binding)?.activate(binding) !== true) return false;
      onDemandChanged?.(true);
      return true;
    },
    deactivate(identity) {
      if (consumerFor(identity)?.deactivate(identity) !== true) return false;
      onDemandChanged?.(false);
      return true;
    },
    release(lease) {
      const current = getSession();
      // The current session is tried first, then the retiring ones; a lease that matches none of
      // them gives false.
      const lender = [...(current ? [current] : []), ...getRetiringSessions()].find((session) =>
        isOf(lease?.program, session),
      );
      return lender?.imageConsumer(role).release(lease) ?? false;
    },
    getState: () => getSession()?.imageConsumer(role).getState() ?? IDLE,
  };
}
