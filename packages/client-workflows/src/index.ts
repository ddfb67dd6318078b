export * from './f40-account';
export * from './f41-binding';
export * from './f42-activation';
export * from './f43-loss';
export * from './f44-pc-binding';
export * from './f45-pin-reset';
export * from './f50-card-sig';
export * from './frame';
