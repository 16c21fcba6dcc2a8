// The engine's one door: every operation and constant that another room uses.
export * from './acoustics';
export * from './analysis';
export * from './camera';
export * from './contracts';
export * from './controls';
export * from './numbers';
export * from './render';
export * from './sources';
export * from './table';
