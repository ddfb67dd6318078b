/*
 * Draws the status bar and the card drawer side by side for a list of card states. Each state gets
 * a private runtime whose atoms are filled by hand, so the examples can differ on one page without
 * scenes or scripted steps.
 */
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { SpaceStatus } from '#shared/space';
import { createClientRuntime } from '../../runtime/create-client-runtime';
import { CardStatusDrawer } from '../../shell/card-status-drawer';
import { StatusBar } from '../../shell/status-bar';
import type { Section } from '../section';
import { Show } from '../show';

/** One for each state of the card indicator that a status leads to. */
const STATUSES: readonly SpaceStatus[] = [
  { kind: 'open', drive: 'M:', capacity: null },
  { kind: 'no-card' },
  { kind: 'no-card', notice: 'closing' },
  { kind: 'checking' },
  { kind: 'needs-setup', reason: 'activation' },
  { kind: 'account-mismatch' },
  { kind: 'needs-setup', reason: 'computer' },
  { kind: 'pin-required' },
  { kind: 'pin-locked' },
  { kind: 'multi-card' },
  { kind: 'card-lost' },
  { kind: 'card-fault' },
  { kind: 'unknown' },
];

/** The card in the title bar and its drawer, each over a runtime of its own. */
function CardStatusSection() {
  // The key is the whole status, since the kind alone repeats: two entries are 'no-card' and
  // differ only in their notice.
  return (
    <div className="gallery-grid">
      {STATUSES.map((status) => (
        <CardStatus key={JSON.stringify(status)} status={status} />
      ))}
    </div>
  );
}

function CardStatus({ status }: { status: SpaceStatus }) {
  // The lazy initialiser keeps one runtime across renders and fills both atoms before the bar and
  // drawer first read them.
  const [runtime] = useState(() => {
    const made = createClientRuntime();
    made.atoms.get('space.status').set(status);
    made.atoms.get('ui.drawer').set('card-status');
    return made;
  });
  // The values joined make the label, as in "no-card closing"; a null capacity adds only an empty
  // string.
  return (
    <Show name={Object.values(status).join(' ')} column>
      <RuntimeProvider runtime={runtime}>
        <StatusBar />
        <div className="gallery-work-area gallery-work-area--drawer">
          <CardStatusDrawer />
        </div>
      </RuntimeProvider>
    </Show>
  );
}

export const section: Section = { title: 'Card in the title bar', Content: CardStatusSection };
