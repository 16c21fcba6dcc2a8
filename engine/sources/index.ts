export * from './audioDefaults';
export * from './audioSourceSession';
export * from './liveInputAnalysis';
export * from './liveInputCapture';
export * from './liveInputError';
export * from './liveInputKinds';
export * from './liveInputSelection';
export * from './liveInputStatus';
