/*
 * Draws the drawer that reports the card's state and offers at most one action for it. One
 * indicator from useCardIndicator supplies the tone, the texts, the confirmed rows and the action,
 * while the shared ui.drawer atom decides whether the drawer is open. A click goes through act,
 * which either works on the spot (a recheck or the PIN dialog, with the drawer left open) or
 * closes the drawer first and then leads on to settings or along the way from useCardWay.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { Drawer } from '../kit';
import { CheckIcon, PlugIcon } from '../kit/icons';
import { requestSettingsItem } from '../kit/signals';
import { StatusCard } from '../kit/status-card';
import { useBusy } from '../lib/use-busy';
import { useNavigate } from '../navigation/nav-intent';
import { applyDrawerCommand } from '../runtime/drawer-command';
import { useCardWay } from '../space/card-way';
import { recheckSpace } from '../space/space-actions';
import { useHardwarePinDialog } from '../space/use-hardware-pin-dialog';
import {
  type CardDrawerAction,
  confirmedRowsOf,
  drawerActionOf,
  ROLE_TONES,
  useCardIndicator,
} from './card-indicator';
import './card-status-drawer.css';

export const CARD_STATUS_DRAWER_ID = 'card-status-drawer';

/** How the card stands, why, and the one thing to do about it. */
export function CardStatusDrawer() {
  const { atoms } = useRuntime();
  const drawerAtom = atoms.get('ui.drawer');
  const open = useAtomSelector(drawerAtom, (drawer) => drawer === 'card-status');
  const navigate = useNavigate();
  const { openPin, pinDialog } = useHardwarePinDialog();
  const [isRechecking, during] = useBusy();

  const indicator = useCardIndicator();
  const { state, role, drawerMainKey, drawerDetailKey } = indicator;
  const action = drawerActionOf(indicator);
  // Derived from the same action as the button, since useCardWay calls drawerActionOf on the
  // indicator too. It is there for activate, set-pin and recovery, none of which has a case of its
  // own in act.
  const way = useCardWay();
  const confirmed = confirmedRowsOf(indicator);

  const close = () => applyDrawerCommand({ kind: 'close' }, { drawerAtom });

  function leave() {
    // The keyboard goes on where the button leads, not where the drawer was opened.
    (document.activeElement as HTMLElement).blur();
    close();
  }

  function act(kind: CardDrawerAction['kind']) {
    // A click during a recheck is dropped, so rechecks don't overlap and no other action starts in
    // the middle of one.
    if (isRechecking) return;
    switch (kind) {
      case 'recheck-connection':
      case 'recheck-status':
        return during(recheckSpace(kind));
      case 'verify-pin':
        return openPin();
      case 'settings':
        // The item is requested before navigation starts, so that it is already waiting when the
        // settings open.
        requestSettingsItem('card');
        leave();
        return void navigate('settings');
      default:
        leave();
        way?.onClick();
    }
  }

  return (
    <>
      <Drawer
        open={open}
        id={CARD_STATUS_DRAWER_ID}
        data-testid="card-status-drawer"
        title={lookup('drawer.card-status.title')}
        closeLabel={lookup('drawer.close')}
        onClose={close}
      >
        <StatusCard
          className="cvl-card-status"
          tone={ROLE_TONES[role]}
          icon={<PlugIcon size={56} />}
          title={lookup(drawerMainKey)}
          description={drawerDetailKey ? lookup(drawerDetailKey) : ''}
          busy={role === 'progress'}
          state={state}
          action={
            action && {
              label: lookup(action.label),
              onClick: () => act(action.kind),
              loading: isRechecking,
            }
          }
        >
          {confirmed.length > 0 && (
            <ul className="cvl-card-status__rows" data-testid="card-status-confirmed-rows">
              {confirmed.map((key) => (
                <li key={key}>
                  <CheckIcon aria-hidden="true" />
                  {lookup(key)}
                </li>
              ))}
            </ul>
          )}
        </StatusCard>
      </Drawer>
      {pinDialog}
    </>
  );
}
