export * from './approachExponentially';
export * from './clamp';
