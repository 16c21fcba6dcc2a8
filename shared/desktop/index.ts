export * from './desktopApi';
export * from './desktopChannels';
export * from './desktopPublicConfig';
export * from './makerAddresses';
