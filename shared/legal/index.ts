export * from './legalContract';
export * from './legalTerms';
