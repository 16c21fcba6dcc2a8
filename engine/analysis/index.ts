export * from './audioSourceSession';
export * from './liveInputError';
export * from './liveInputKinds';
export * from './liveInputSelection';
export * from './liveInputStatus';
