export * from './audioCaptureLease';
export * from './featureAdmission';
export * from './featureProtocol';
export * from './featureValidation';
export { isPositiveProtocolInteger, isRecord } from './fieldChecks';
export * from './readErrorMessage';
