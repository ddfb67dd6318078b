export { type BindJournal, type BindJournalStore, InMemoryBindJournalStore } from './bind-journal';
export { CardPcBindingClient } from './card-pc-binding-client';
export { type CommitCardSigner, createCommitSigner } from './commit-signer';
export { F44Error } from './f44-error';
export { type F44CardPort, maskMac, type ServerPcBinding } from './pc-binding-steps';
