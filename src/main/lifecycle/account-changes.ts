import type { AccountStateView } from '#shared/account';

export interface AccountFollowers {
  publish(view: AccountStateView): void;
  /** The card setup under way belongs to the account that was signed in. */
  resetActivation(): void;
  onAccountChanged(): void;
  push: { start(): void; stop(): void } | null;
  refreshConversations(): void;
  syncTasks(): void;
}

/** What follows each change of the account's state, in this order. */
export function followAccountState(view: AccountStateView, followers: AccountFollowers): void {
  followers.publish(view);
  if (view.authState === 'Unauthenticated') followers.resetActivation();
  followers.onAccountChanged();
  if (view.authState === 'Authenticated' || view.authState === 'Renewing') followers.push?.start();
  else followers.push?.stop();
  followers.refreshConversations();
  followers.syncTasks();
}

/** A session restored at the start raises no change, so its followers are woken once here. */
export function followRestoredSession(
  view: AccountStateView,
  followers: Pick<AccountFollowers, 'push' | 'refreshConversations'>,
): void {
  if (view.authState !== 'Authenticated') return;
  followers.push?.start();
  followers.refreshConversations();
}
