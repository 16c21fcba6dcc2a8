// The engine's one door: every operation and constant that another room uses.

export * from './analysis';
export * from './clamp';
