export * from './authoritativeRequests';
export * from './canonicalAuthoritativeStatus';
export * from './canonicalLive';
export * from './commands';
export {
  type CanonicalLiveSelection,
  normalizeCanonicalLiveSelection,
  normalizeRequestedLiveInputSelection,
  type RequestedLiveSelection,
} from './liveSelection';
export * from './liveTransition';
export * from './outputBridge';
export * from './portProtocol';
export * from './portTransport';
export * from './sourceReplayCache';
export * from './stageMessages';
export * from './stagePageApi';
