export * from './atom-registry';
export type { BusEventName, BusEvents } from './bus-events';
export * from './event-bus';
export * from './lifecycle-host';
export * from './runtime';
export * from './state-atom';
