export {
  type ActivationIntent,
  type ActivationIntentStore,
  InMemoryActivationIntentStore,
} from './activation-intent';
export {
  type ActivationOutcome,
  CardActivationClient,
  type CardSessionState,
  type F42CardPort,
  F42Error,
} from './card-activation-client';
