export * from './crashReports';
export * from './supportContract';
export * from './supportDiagnostics';
export * from './supportReport';
export * from './textBytes';
