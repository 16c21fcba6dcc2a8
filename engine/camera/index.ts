export * from './cameraCommand';
export * from './cameraIntent';
export * from './cameraOrbit';
export * from './cameraPose';
export * from './cameraPresets';
