// Records and protocols that cross a process or a page boundary, one folder a subject, behind one door.

export * from './automation';
export * from './capture';
export * from './changelog';
export * from './desktop';
export * from './desktopApi';
export * from './legal';
export * from './monitor';
export * from './output';
export * from './pageContract';
export * from './probe';
export * from './stage';
export * from './structureExport';
export * from './support';
export * from './update';
