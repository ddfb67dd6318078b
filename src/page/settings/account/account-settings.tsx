/*
 * Gathers the sign-in state, the drive and conversation status, the card's verification and two
 * reads through the client into the props of the account view. It also owns what the view only
 * triggers: copying the handle, the sign-out dialog and the question before a password reset.
 * Without a verified card the profile is 'restricted' and both reads get a null key. Actions that
 * aren't possible at the moment are passed as undefined, which removes their buttons.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { MyProfileRead } from '#shared/profile';
import { Button, useTell } from '../../kit';
import { avatarDataUrl } from '../../lib/avatar-data-url';
import { type Answer, useAnswer } from '../../lib/use-answer';
import { useCardStatusView } from '../card-status-view';
import { type AccountItem, AccountSettingsView, type Block, type ProfileData } from './account-settings-view';
import { useLogoutDialog } from './use-logout-dialog';
import { WarningDialog } from './warning-dialog';

export interface AccountSettingsProps {
  item: AccountItem;
  onEditProfile?: () => void;
  onResetPassword?: () => void;
}

export function AccountSettings({ item, onEditProfile, onResetPassword }: AccountSettingsProps) {
  const { atoms } = useRuntime();
  const { authState, maskedPhone } = useAtomValue(atoms.get('account.state'));
  const status = useAtomValue(atoms.get('space.status'));
  const conversations = useAtomSelector(atoms.get('conversation.status'), ({ kind }) => kind);
  const { verified } = useCardStatusView();
  const named = useAnswer(verified ? 'verified' : null, cvlClient.settings.accountHandle);
  // A failed read, one without an answer yet and an answer without a handle all end as null. The
  // page then shows a dash for the handle and no copy button, while the rest of the account facts
  // stay.
  const handle = named === 'failed' ? null : (named?.handle ?? null);
  // The key is 'false' before the conversations are ready and 'true' afterwards, which keeps an
  // early "not-ready" answer apart from the one that counts.
  const profile = useAnswer(
    verified ? String(conversations === 'ready') : null,
    cvlClient.conversation.myProfile,
  );
  const logout = useLogoutDialog(status.kind === 'open');
  const [asksReset, setAsksReset] = useState(false);
  const tell = useTell();

  // The success message waits for the clipboard to accept the text, so a refused write is never
  // reported as copied.
  async function copyHandle() {
    if (handle === null) return;
    try {
      await navigator.clipboard.writeText(handle);
      tell('success', 'settings.acct.copied');
    } catch {
      // The number stands on the page, to be copied by hand.
    }
  }

  return (
    <>
      <AccountSettingsView
        item={item}
        account={
          authState === 'pending' ? { kind: 'loading' } : { kind: 'ready', data: { handle, maskedPhone } }
        }
        profile={verified ? profileBlock(profile, conversations === 'read-failed') : { kind: 'restricted' }}
        onCopyAccount={copyHandle}
        // The editor closes at once while conversations aren't open.
        onEditProfile={verified && conversations === 'ready' ? onEditProfile : undefined}
        onResetPassword={onResetPassword && (() => setAsksReset(true))}
        onLogout={logout.ask}
      />
      {logout.dialog}
      <ResetPasswordDialog
        open={asksReset}
        onCancel={() => setAsksReset(false)}
        onContinue={() => {
          // The question is closed before control goes to the caller, so it doesn't stay open over
          // whatever the caller shows next.
          setAsksReset(false);
          onResetPassword?.();
        }}
      />
    </>
  );
}

/** "not-ready" lasts until the conversations are open; when they can't be opened, there is nothing to wait for. */
function profileBlock(read: Answer<MyProfileRead>, conversationsFailed: boolean): Block<ProfileData> {
  // Null means no answer yet and becomes 'loading'; 'failed' is itself a valid kind and passes
  // through.
  if (read === null || read === 'failed') return { kind: read ?? 'loading' };
  // For example, "not-ready" gives 'loading' while the conversations may still open, but 'failed'
  // once they are known to be unreadable. The reason 'failed' gives 'failed' either way.
  if (!read.ok) return { kind: read.reason === 'failed' || conversationsFailed ? 'failed' : 'loading' };
  const { displayName: name, avatar, company, department, title } = read.profile;
  // An avatar without data leaves the source undefined, so no data URL is built from nothing.
  const avatarSrc = avatar?.data ? avatarDataUrl(avatar.data) : undefined;
  return { kind: 'ready', data: { name, avatarSrc, company, department, title } };
}

interface ResetPasswordDialogProps {
  open: boolean;
  onCancel: () => void;
  onContinue: () => void;
}

function ResetPasswordDialog({ open, onCancel, onContinue }: ResetPasswordDialogProps) {
  return (
    <WarningDialog
      open={open}
      titleKey="settings.acct.reset-password"
      onEscape={onCancel}
      testId="reset-dialog"
      actions={
        <>
          <Button onClick={onCancel} data-testid="reset-cancel">
            {lookup('common.cancel')}
          </Button>
          <Button variant="filled" onClick={onContinue} data-testid="reset-continue">
            {lookup('common.continue')}
          </Button>
        </>
      }
    >
      <p>{lookup('settings.acct.reset.desc')}</p>
    </WarningDialog>
  );
}
