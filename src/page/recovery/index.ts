export { DataRecoveryEntry } from './data-recovery-entry';
