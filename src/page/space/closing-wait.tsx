import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { spaceStatusToView } from '../kit';

/** For work that has the drive closed first: says so once that takes longer than a moment. */
export function ClosingWait() {
  const status = useRuntime().atoms.get('space.status');
  const isClosing = useAtomSelector(status, (space) => spaceStatusToView(space).state === 'closing');
  return (
    <div role="status" data-testid="closing-wait">
      {isClosing && lookup('space.closing.long')}
    </div>
  );
}
