export * from './captureApplication';
