export * from './f40-account';
