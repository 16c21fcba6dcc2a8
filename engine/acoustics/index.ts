export * from './audioFeatureBasis';
export * from './modalTransition';
