export * from './decision';
export * from './destination';
export * from './facts';
export * from './navigation';
export * from './policy';
export * from './predicate';
export * from './tri-state';
