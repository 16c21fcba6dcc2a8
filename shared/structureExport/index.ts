export * from './normalizeStructureExportConfig';
