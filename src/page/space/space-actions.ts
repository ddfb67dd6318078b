/*
 * Holds the button text for each drive action and runs the two rechecks; the parameter's type
 * shuts out `open`, so a caller has to branch on that action before it comes here.
 */
import type { TextKey } from '@corvel/i18n';
import type { SpaceStatus } from '#shared/space';
import type { SpaceStateAction } from '../kit';

export const SPACE_ACTION_KEYS: Readonly<Record<SpaceStateAction, TextKey>> = {
  open: 'space.action.open',
  'recheck-connection': 'space.action.recheck-connection',
  'recheck-status': 'space.action.recheck-status',
};

/** The new status arrives through its atom as well. */
export function recheckSpace(kind: Exclude<SpaceStateAction, 'open'>): Promise<SpaceStatus> {
  return kind === 'recheck-connection'
    ? cvlClient.space.recheckConnection()
    : cvlClient.space.recheckStatus();
}
