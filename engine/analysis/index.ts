export * from './liveInputKinds';
