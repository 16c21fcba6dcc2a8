export * from './authoritativeSession';
export * from './helperProtocol';
export * from './mirrorObserver';
export * from './orchestrationPhase';
export * from './outputDisplay';
