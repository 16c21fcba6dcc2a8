// The engine's one door: every operation and constant that another room uses.
export * from './clamp';
export * from './analysis';
