/*
 * Shows the settings as a list beside a pane, and decides what the pane holds: a password recovery
 * comes before the profile editor, and that before the selected item. Clicks, breadcrumbs and
 * requests from other screens all go through `select`, which closes the editor and, unless a reset
 * forbids it, the recovery. The progress of a reset is kept in a ref beside the state, because
 * callbacks that outlast a render must read its present value.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { AccountActionResult } from '#shared/account';
import { PasswordRecoveryPage } from '../auth';
import {
  PageCard,
  PageFrame,
  SettingsModuleIcon,
  takeSettingsItem,
  useSettingsItem,
  useSnackbar,
} from '../kit';
import { ProfileScreen } from '../profile';
import { SpaceCapacitySettings } from '../space/space-capacity-settings';
import { AccountSettings } from './account/account-settings';
import { useLogoutDialog } from './account/use-logout-dialog';
import { ComputersSettings } from './card/computers-settings';
import { HardwareSettings } from './card/hardware-settings';
import { LossSettings } from './card/loss-settings';
import { PinSettings } from './card/pin-settings';
import { AboutSettings, LegalSettings, SiteLinkSection } from './info/about-settings';
import { SelfCheckSettings } from './info/self-check-settings';
import { SupportInfoSettings } from './info/support-info-settings';
import { ThirdPartyNoticesSettings } from './info/third-party-notices-settings';
import { UpdateSettings } from './info/update-settings';
import { SettingsItem } from './parts/layout';
import { isSettingsItemId, SETTINGS_PLACES, type SettingsItemId } from './settings-items';
import { SettingsList } from './settings-list';
import './settings-page.css';
import { focusPane, usePaneFocus } from './use-pane-focus';

export function SettingsPage() {
  // Takes a request made before the page was mounted. None, or one that names no item, leads to
  // 'account-info'.
  const [selected, setSelected] = useState(() => isSettingsItemId(takeSettingsItem()) ?? 'account-info');
  const [profileEditorOpen, setProfileEditorOpen] = useState(false);
  const [recoveryOpen, setRecoveryOpen] = useState(false);
  /** While a reset is under way its result must not be lost, and after one the only way on is to sign out. */
  const recovery = useRef({ resetting: false, finished: false });
  const spaceOpen = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind === 'open');
  const logout = useLogoutDialog(spaceOpen);
  const pane = useRef<HTMLDivElement>(null);
  usePaneFocus(pane, selected);
  const snackbar = useSnackbar();

  // Stays the same function for the life of the page, as it uses state setters and a ref alone.
  // The selection changes even where the recovery has to stay, so the list can mark an item that
  // the pane doesn't show yet.
  const select = useCallback((item: SettingsItemId) => {
    if (!recovery.current.resetting && !recovery.current.finished) setRecoveryOpen(false);
    setProfileEditorOpen(false);
    setSelected(item);
  }, []);
  useSettingsItem(
    useCallback(
      (asked) => {
        const item = isSettingsItemId(asked);
        // An unknown name is ignored, so it neither moves the selection nor closes an open editor.
        if (item !== null) select(item);
      },
      [select],
    ),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: each item begins at its top
  useLayoutEffect(() => {
    // Done before the browser paints, so new content isn't seen at the old scroll position first.
    pane.current!.scrollTop = 0;
  }, [selected, profileEditorOpen, recoveryOpen]);

  // Tracks a reset from sending to answer. The flag is raised before the wait, so a selection made
  // meanwhile can't close the recovery. While the page is mounted the recovery tells the result
  // itself. React empties the pane's ref on unmounting, and the result then goes to a snackbar.
  async function followReset(sent: Promise<AccountActionResult>) {
    recovery.current.resetting = true;
    const answer = await sent;
    recovery.current.resetting = false;
    // The rail has led to another module meanwhile, and taken the result's page with it.
    if (pane.current === null) snackbar.show(resetNotice(answer));
  }

  // Before a reset is finished this leads back to the credentials, which also closes the recovery.
  // After one it signs out, and asks first if the space is open. The recovery is left standing
  // there, so it is still shown when the sign-out fails.
  function leaveRecovery() {
    if (!recovery.current.finished) select('credentials');
    else if (spaceOpen) logout.ask();
    else logout.run();
  }

  function content(): ReactNode {
    // A new item needs a case here: without one the function returns undefined and the frame stays
    // empty.
    switch (selected) {
      case 'account-info':
      case 'profile':
      case 'credentials':
      case 'privacy':
        return (
          <AccountSettings
            item={selected}
            onEditProfile={() => setProfileEditorOpen(true)}
            onResetPassword={() => setRecoveryOpen(true)}
          />
        );
      case 'card':
        return <HardwareSettings onNavigate={select} />;
      case 'pin':
        return <PinSettings />;
      case 'computers':
        return <ComputersSettings />;
      case 'space-capacity':
        return <SpaceCapacitySettings />;
      case 'loss':
        return <LossSettings />;
      case 'update':
        return <UpdateSettings />;
      case 'check':
        return <SelfCheckSettings />;
      case 'support-info':
        return <SupportInfoSettings />;
      case 'faq':
        return (
          <SettingsItem data-testid="settings-faq">
            <SiteLinkSection link="faq" />
          </SettingsItem>
        );
      case 'contact':
        return (
          <SettingsItem data-testid="settings-contact">
            <SiteLinkSection link="contact" />
          </SettingsItem>
        );
      case 'about':
        return <AboutSettings />;
      case 'legal':
        return <LegalSettings />;
      case 'third-party':
        return <ThirdPartyNoticesSettings />;
    }
  }

  return (
    <div className="cvl-settings" data-testid="settings-page" data-item={selected}>
      <SettingsList selected={selected} onSelect={select} onEnterPane={() => focusPane(pane.current!)} />
      <div ref={pane} className="cvl-settings__pane">
        {recoveryOpen ? (
          <div className="cvl-settings__recovery" data-testid="settings-reset">
            <PageCard>
              <PasswordRecoveryPage
                onBackToLogin={leaveRecovery}
                onResetSent={followReset}
                onResult={() => {
                  // Not set back anywhere, so from here on `select` leaves the recovery open until
                  // the page is unmounted.
                  recovery.current.finished = true;
                }}
              />
            </PageCard>
          </div>
        ) : profileEditorOpen ? (
          <ProfileScreen mode="edit" source="settings" onClose={() => select('profile')} />
        ) : (
          <ItemFrame item={selected} onSelect={select}>
            {content()}
          </ItemFrame>
        )}
      </div>
      {logout.dialog}
    </div>
  );
}

/**
 * Puts the outcome of a reset into words for a user who has left the page. 'unknown' gets a
 * warning of its own, since the password may have changed; other reasons are told as a plain
 * failure.
 */
function resetNotice(answer: AccountActionResult) {
  if (answer.ok) {
    const message = `${lookup('auth.recover.success-title')}。${lookup('auth.recover.success-hint')}`;
    return { severity: 'success', message } as const;
  }
  if (answer.reason === 'unknown') {
    const message = lookup('auth.recover.unknown-line1') + lookup('auth.recover.unknown-line2');
    return { severity: 'warning', message } as const;
  }
  return { severity: 'error', message: lookup('auth.recover.error.reset-failed') } as const;
}

interface ItemFrameProps {
  item: SettingsItemId;
  onSelect: (item: SettingsItemId) => void;
  children: ReactNode;
}

/**
 * Builds title and breadcrumbs from the item's entry in SETTINGS_PLACES, so they can't differ from
 * the list's labels.
 */
function ItemFrame({ item, onSelect, children }: ItemFrameProps) {
  const { labelKey, group } = SETTINGS_PLACES[item];
  const title = lookup(labelKey);
  // The icon carries no text, so the label gives this crumb its name.
  const module = (
    <span role="img" aria-label={lookup('settings.v12.title')}>
      <SettingsModuleIcon size={18} />
    </span>
  );
  const items = [
    { key: 'module', label: module },
    { key: 'group', label: lookup(group.labelKey), onClick: () => onSelect(group.items[0].key) },
    { key: 'item', label: title },
  ];
  return (
    <PageFrame pane title={title} crumbs={{ 'aria-label': lookup('settings.v12.breadcrumb'), items }}>
      {children}
    </PageFrame>
  );
}
