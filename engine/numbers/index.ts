export * from './approachExponentially';
export * from './clamp';
export * from './eventRate';
export * from './readNumber';
