export * from './directDisplay';
export * from './outputConfig';
export * from './outputMode';
export * from './outputResolution';
export * from './outputStageAddress';
export * from './structureExportSettings';
