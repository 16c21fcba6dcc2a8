export * from './normalizeStructureExportConfig';
export * from './structureExportMaterial';
export * from './structureExportPayload';
export * from './structureExportProjector';
export * from './structureExportResponder';
export * from './structureExportSchema';
