export * from './authoritativeSession';
export * from './mirrorObserver';
export * from './orchestrationPhase';
