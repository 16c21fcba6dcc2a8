export * from './approachExponentially';
export * from './clamp';
export * from './readNumber';
