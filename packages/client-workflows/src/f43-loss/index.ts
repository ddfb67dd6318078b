export { CardLossClient, F43Error } from './card-loss-client';
export type { CardLossState, LossGateDecision } from './loss-gate-decision';
