export * from './displayRadiance';
export * from './observerCalibration';
export * from './performanceProfile';
export * from './raymarchSteps';
export * from './renderQualityProfile';
