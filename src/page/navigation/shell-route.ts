/*
 * Chooses the shell's view from the account state; the preview flag counts only for 'mock', the
 * hold only for 'Authenticated' and 'Renewing'.
 */
import type { AccountStateView } from '#shared/account';

export type ShellRoute = 'pending' | 'auth' | 'product';

/** What the account's state lets the user see. */
export function resolveShellRoute(
  authState: AccountStateView['authState'],
  authPreview: boolean,
  authHold: boolean,
): ShellRoute {
  switch (authState) {
    case 'pending':
      return 'pending';
    case 'mock':
      return authPreview ? 'auth' : 'product';
    case 'Authenticated':
    case 'Renewing':
      return authHold ? 'auth' : 'product';
    // A state without a case of its own, such as 'LoggingIn', lands here.
    default:
      return 'auth';
  }
}
