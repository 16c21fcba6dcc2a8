export * from './audioCaptureLease';
export * from './deferred';
export * from './featureAdmission';
export * from './featureProtocol';
export * from './featureValidation';
export { isPositiveProtocolInteger, isRecord, nonnegativeInteger } from './fieldChecks';
export * from './readErrorMessage';
