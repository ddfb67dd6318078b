export * from './binding';
export * from './errors';
export * from './protocol';
