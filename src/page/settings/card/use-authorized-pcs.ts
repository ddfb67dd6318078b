import type { AuthorizedPcsView } from '#shared/settings';
import { useAnswer } from '../../lib/use-answer';

export type AuthorizedPcsState = { kind: 'idle' } | { kind: 'loading' } | AuthorizedPcsView;

/** Read once each time the card comes to be verified; "idle" while it isn't. */
export function useAuthorizedPcs(verified: boolean): AuthorizedPcsState {
  const pcs = useAnswer(verified ? 'verified' : null, cvlClient.settings.authorizedPcs);
  if (pcs === 'failed') return { kind: 'unknown' };
  return pcs ?? { kind: verified ? 'loading' : 'idle' };
}

export const holdsThisPc = (pcs: AuthorizedPcsState): boolean =>
  pcs.kind === 'known' && pcs.computers.some(({ current }) => current);
