export * from './binding';
export * from './errors';
export * from './protocol';
export * from './soft-recovery';
