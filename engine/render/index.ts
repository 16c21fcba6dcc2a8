export * from './displayRadiance';
export * from './observerCalibration';
export * from './observerClock';
export * from './observerExposure';
export * from './performanceProfile';
export * from './raymarchSteps';
export * from './renderQualityProfile';
export * from './sheetProfile';
