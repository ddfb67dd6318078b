export * from './grants';
export * from './interaction';
export * from './os-modal';
export * from './presentation';
export * from './safe-exit';
