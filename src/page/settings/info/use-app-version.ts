/*
 * Gives the app's version as being read, failed or known, with a text for the first two.
 */
import { lookup } from '@corvel/i18n';
import { useAnswer } from '../../lib/use-answer';

export type AppVersion = { kind: 'reading' } | { kind: 'failed' } | { kind: 'known'; text: string };

export function useAppVersion(): AppVersion {
  const text = useAnswer('shown', cvlClient.app.getVersion);
  if (text === null) return { kind: 'reading' };
  // An empty answer counts as failed, so `known` comes with a text that can be shown.
  return text === '' || text === 'failed' ? { kind: 'failed' } : { kind: 'known', text };
}

/** What stands in the place of a version that isn't known. */
export const noVersionText = ({ kind }: AppVersion): string =>
  lookup(kind === 'reading' ? 'settings.v12.loading' : 'settings.upd.version-failed');
