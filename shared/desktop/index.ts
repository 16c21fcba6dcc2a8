export * from './desktopApi';
export * from './desktopContracts';
export * from './desktopPublicConfig';
export * from './makerAddresses';
