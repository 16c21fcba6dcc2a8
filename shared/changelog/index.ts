export * from './changelogContract';
export * from './changelogEntry';
