/** Where the output stands on its way from nothing to a live program. */
export const OUTPUT_ORCHESTRATION_PHASES = Object.freeze({
  idle: 'idle',
  configuring: 'configuring',
  bootstrapping: 'bootstrapping',
  ready: 'ready',
  transitioningLive: 'transitioning-live',
  live: 'live',
  recovering: 'recovering',
  shuttingDown: 'shutting-down',
  disposed: 'disposed',
});
export type OutputOrchestrationPhase =
  (typeof OUTPUT_ORCHESTRATION_PHASES)[keyof typeof OUTPUT_ORCHESTRATION_PHASES];
