/*
 * Sums up the card in four sections: its status, its PIN, the authorized computers and what to do
 * about a loss. One status view drives the first three, so they agree with each other. Only
 * rechecking and entering the PIN happen here; the other buttons call `onNavigate` with the item
 * to open. The link about a loss is there in each state, since it must be reachable without a
 * card.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { Button, ComputerIcon, PinPadIcon, ShieldIcon } from '../../kit';
import { useBusy } from '../../lib/use-busy';
import { recheckSpace } from '../../space/space-actions';
import { useHardwarePinDialog } from '../../space/use-hardware-pin-dialog';
import { type CardStatusView, useCardStatusView } from '../card-status-view';
import { Lead, Note, SettingRow, SettingsItem, SettingsSection } from '../parts/layout';
import type { SettingsItemId } from '../settings-items';
import { CardStatusRow, VerifyPinButton } from './card-status-row';
import { type AuthorizedPcsState, holdsThisPc, useAuthorizedPcs } from './use-authorized-pcs';

/** Null: the card's own state says why there is nothing to tell. */
const PIN_STATUS_KEYS: Readonly<Record<CardStatusView['pin'], TextKey | null>> = {
  unavailable: 'settings.hw.pin.unavailable',
  required: 'settings.hw.pin-required',
  reset: 'settings.rpin.forced.title',
  verified: 'settings.hw.pin.verified',
  locked: 'settings.hw.pin-locked',
  unknown: null,
};

/** The card at a glance. The work is done in the items that it leads to. */
export function HardwareSettings({ onNavigate }: { onNavigate: (item: SettingsItemId) => void }) {
  const view = useCardStatusView();
  // Without a verified card there is no list to expect, and `computersLine` has a text for that
  // idle state.
  const pcs = useAuthorizedPcs(view.verified);
  const { openPin, pinDialog } = useHardwarePinDialog();
  // The recheck button passes its promise to `during`, and `rechecking` drives its loading state.
  const [rechecking, during] = useBusy();
  // When this is null no recheck button is passed, and CardStatusRow falls back to the way to what
  // the card needs. A 'no-card' status, for example, gives 'recheck-connection', so its button
  // takes that place instead.
  const { recheck } = view;

  // Builds the buttons that lead to other items, so they look alike and differ only in target,
  // label and test id. The PIN and computers links are offered for a verified card only; for a
  // card whose PIN is 'required', the verify button stands where the link to change it would be.
  const link = (item: SettingsItemId, labelKey: TextKey, testId: string) => (
    <Button size="sm" variant="soft" onClick={() => onNavigate(item)} data-testid={testId}>
      {lookup(labelKey)}
    </Button>
  );

  return (
    <SettingsItem data-testid="settings-hardware">
      <SettingsSection titleKey="settings.hw.section.card" data-testid="hw-card">
        <CardStatusRow
          view={view}
          testId="hw-card-status"
          action={
            recheck && (
              <Button
                size="sm"
                variant="soft"
                loading={rechecking}
                onClick={() => during(recheckSpace(recheck))}
                data-testid="hw-recheck"
              >
                {lookup('settings.hw.recheck')}
              </Button>
            )
          }
        />
      </SettingsSection>
      <SettingsSection titleKey="settings.hw.section.pin" data-testid="hw-pin">
        <SettingRow
          icon={<PinPadIcon />}
          action={
            view.pin === 'required' ? (
              <VerifyPinButton onClick={openPin} testId="hw-verify-pin" />
            ) : (
              view.verified && link('pin', 'settings.hw.change-pin', 'hw-change-pin')
            )
          }
        >
          <Lead data-testid="hw-pin-status">{lookup(PIN_STATUS_KEYS[view.pin] ?? view.title)}</Lead>
          <Note>{lookup('settings.hw.pin.never-shown')}</Note>
        </SettingRow>
      </SettingsSection>
      <SettingsSection titleKey="settings.hw.section.computers" data-testid="hw-computers">
        <SettingRow
          icon={<ComputerIcon />}
          action={view.verified && link('computers', 'settings.hw.manage-computers', 'hw-manage-computers')}
        >
          <Lead data-testid="hw-computers-status">{computersLine(pcs)}</Lead>
          {holdsThisPc(pcs) && <Note>{lookup('settings.pc.current-authorized')}</Note>}
        </SettingRow>
      </SettingsSection>
      <SettingsSection titleKey="settings.hw.section.loss" data-testid="hw-loss">
        <SettingRow icon={<ShieldIcon />} action={link('loss', 'settings.hw.loss-learn', 'hw-loss-learn')}>
          <Note>{lookup('settings.hw.loss-desc')}</Note>
        </SettingRow>
      </SettingsSection>
      {pinDialog}
    </SettingsItem>
  );
}

/**
 * Gives one line for each state of the read. 'idle' says that the list isn't available, while
 * 'unknown' and 'not-verified' share the text for a list that couldn't be determined. Only 'known'
 * has a count, and 0 is a valid one. There is no default, so a new kind needs a case here.
 */
function computersLine(pcs: AuthorizedPcsState): string {
  switch (pcs.kind) {
    case 'idle':
      return lookup('settings.hw.computers-unavailable');
    case 'loading':
      return lookup('settings.v12.loading');
    case 'known':
      return lookup('settings.pc.count', { n: pcs.computers.length });
    case 'unknown':
    case 'not-verified':
      return lookup('settings.hw.computers-unknown');
  }
}
