// Finished frames of the program, and who shows them: the preview in the main window and the page on a screen.
export * from './imageLease';
export * from './monitorChannels';
export * from './monitorDelivery';
export * from './monitorHealth';
export * from './monitorState';
export * from './programFrame';
export * from './programMonitor';
export * from './resolveMonitorSize';
export * from './uint64';
