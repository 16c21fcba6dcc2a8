export * from './updateContract';
export * from './updateStatus';
