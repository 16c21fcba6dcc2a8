export * from './devPerfProbe';
