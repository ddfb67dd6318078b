export {
  CardPinResetClient,
  F45_FACTORY_DEFAULT_PIN,
  type F45CardPort,
  F45Error,
  validatePinFormat,
} from './card-pin-reset-client';
export type { ResetJournal, ResetJournalStore } from './reset-journal';
