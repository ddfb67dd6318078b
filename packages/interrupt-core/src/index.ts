export * from './admission';
export * from './continuation';
export * from './severity';
