/*
 * Pins down which followers an account state wakes and in what order, once for a change of state
 * and once for a session restored at the start.
 */
import { expect, it } from 'vitest';
import type { AccountStateView } from '#shared/account';
import { type AccountFollowers, followAccountState, followRestoredSession } from './account-changes';

function woken(follow: typeof followAccountState, authState: AccountStateView['authState']): string {
  const calls: string[] = [];
  // Each follower only notes its name, so the joined text shows both the selection and the order;
  // an empty text means that nobody was woken.
  const note = (call: string) => () => void calls.push(call);
  const followers: AccountFollowers = {
    publish: note('publish'),
    resetActivation: note('reset'),
    onAccountChanged: note('space'),
    push: { start: note('push on'), stop: note('push off') },
    refreshConversations: note('conversations'),
    syncTasks: note('tasks'),
  };
  follow({ authState, maskedPhone: null }, followers);
  return calls.join(', ');
}

// Only Unauthenticated adds the reset, and it comes before the space is told. Renewing keeps the
// push on after a change, yet wakes nobody at the start.
it.each([
  ['Authenticated', 'publish, space, push on, conversations, tasks', 'push on, conversations'],
  ['Renewing', 'publish, space, push on, conversations, tasks', ''],
  ['LoggingIn', 'publish, space, push off, conversations, tasks', ''],
  ['mock', 'publish, space, push off, conversations, tasks', ''],
  ['Unauthenticated', 'publish, reset, space, push off, conversations, tasks', ''],
] as const)('a change to %s wakes: %s; at the start: %s', (authState, onChange, onStart) => {
  expect(woken(followAccountState, authState)).toBe(onChange);
  // The same followers object serves both functions, though this one's type admits only the push
  // and the conversations.
  expect(woken(followRestoredSession, authState)).toBe(onStart);
});
