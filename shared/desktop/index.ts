export * from './desktopContracts';
export * from './desktopPublicConfig';
export * from './desktopRecords';
export * from './makerAddresses';
