// Records and protocols that cross a process or a page boundary, behind one door.

export * from './automation';
export * from './captureApplication';
export * from './desktopApi';
export * from './desktopChannels';
export * from './desktopPublicConfig';
export * from './makerAddresses';
export * from './monitor';
export * from './output';
export * from './stage';
