// The engine's one door: all of its operations and constants.
export * from './acoustics';
export * from './analysis';
export * from './camera';
export * from './contracts';
export * from './controls';
export * from './numbers';
export * from './render';
export * from './sources';
export * from './table';
