import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { spaceStatusToView } from '../kit';

/** Stands beside work that has the drive closed first, and says so once that takes longer than a moment. */
export function ClosingWait() {
  const status = useRuntime().atoms.get('space.status');
  const isClosing = useAtomSelector(status, (space) => spaceStatusToView(space).state === 'closing');
  return isClosing && <p role="alert">{lookup('space.closing.long')}</p>;
}

/** For work that has failed since the drive could not be closed: the cause where it is known, or else that text. */
export function useCloseFailure(): (otherwise: TextKey) => TextKey {
  const status = useRuntime().atoms.get('space.status');
  return (otherwise) =>
    spaceStatusToView(status.get()).state === 'close-failed-disk-full'
      ? 'space.state.close-failed.disk-full'
      : otherwise;
}
