export * from './event-bridge';
export * from './native-host-spawner';
export * from './window-factory';
