export * from './dispatch';
export * from './envelope';
export * from './page-security';
export * from './routing';
export * from './seq-deduper';
export * from './topic';
export * from './window-manager';
