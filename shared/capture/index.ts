export * from './captureApplication';
export * from './captureContract';
export * from './captureControl';
export * from './captureFailure';
export * from './captureLease';
