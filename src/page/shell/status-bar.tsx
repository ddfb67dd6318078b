/*
 * Draws the buttons for the card and for the notifications, each of which toggles its drawer. Both
 * work on the one ui.drawer atom, which is compared with a single drawer id, so at most one button
 * is marked as expanded. The drawers are not drawn here; the buttons refer to them by element id.
 */
import { lookup } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { Badge, IconButton } from '../kit';
import { BellIcon, PlugIcon } from '../kit/icons';
import { useNotices } from '../notices/notice-store';
import { NOTIFICATION_DRAWER_ID } from '../notices/notification-drawer';
import type { DrawerId } from '../runtime/atoms';
import { applyDrawerCommand } from '../runtime/drawer-command';
import { type CardIndicator, useCardIndicator } from './card-indicator';
import { CARD_STATUS_DRAWER_ID } from './card-status-drawer';
import './status-bar.css';

/**
 * Keyed by the full DrawerId type, so a newly added drawer doesn't compile until it has an element
 * id here.
 */
const DRAWER_ELEMENTS: Readonly<Record<DrawerId, string>> = {
  'card-status': CARD_STATUS_DRAWER_ID,
  notifications: NOTIFICATION_DRAWER_ID,
};

/** The card and what is new, each with its drawer. */
export function StatusBar() {
  const { atoms } = useRuntime();
  const drawerAtom = atoms.get('ui.drawer');
  const openDrawer = useAtomValue(drawerAtom);
  const card = useCardIndicator();
  const { unseen } = useNotices();

  // With notifications open, the bell gets aria-expanded true and the id of its drawer in
  // aria-controls, while the card button gets false and no aria-controls at all.
  const opens = (drawer: DrawerId) => ({
    'aria-expanded': openDrawer === drawer,
    'aria-controls': openDrawer === drawer ? DRAWER_ELEMENTS[drawer] : undefined,
    onClick: () => applyDrawerCommand({ kind: 'toggle', drawer }, { drawerAtom }),
  });

  return (
    <div className="cvl-status-bar" data-testid="status-bar">
      <IconButton
        {...opens('card-status')}
        data-testid="status-device"
        data-slot="device"
        data-state={card.state}
        data-role={card.role}
        label={cardLabel(card)}
        text={card.shortTextKey && lookup(card.shortTextKey)}
        dot={card.state === 'READY' ? 'success' : undefined}
      >
        <PlugIcon size={16} />
      </IconButton>
      <IconButton
        {...opens('notifications')}
        data-testid="status-unread"
        data-slot="notifications"
        data-unread={unseen}
        label={unseen > 0 ? `${lookup('notify.center.title')} ${unseen}` : lookup('notify.center.title')}
      >
        <Badge color="error" max={99} content={unseen || undefined} data-testid="status-unread-badge">
          <BellIcon size={16} />
        </Badge>
      </IconButton>
    </div>
  );
}

/** The word for a ready card names the card itself. */
function cardLabel({ state, labelKey }: CardIndicator): string {
  // In any state but READY the word for the device goes in front, joined by a full-width colon, so
  // that the label also says what the state belongs to.
  return state === 'READY' ? lookup(labelKey) : `${lookup('state.device.label')}：${lookup(labelKey)}`;
}
