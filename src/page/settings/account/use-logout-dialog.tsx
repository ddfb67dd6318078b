/*
 * Keeps the state of the sign-out question and returns a way to ask it, a way to sign out at once,
 * and the dialog, which the caller has to render. The confirm button and `run` are the same
 * function, so both end by closing the dialog and report a failure in the same way.
 */
import { lookup } from '@corvel/i18n';
import { type ReactNode, useState } from 'react';
import { Alert, Button, useTell } from '../../kit';
import { ClosingWait, useCloseFailure } from '../../space/closing-wait';
import { WarningDialog } from './warning-dialog';

export interface LogoutDialog {
  ask: () => void;
  /** Signs out without asking. */
  run: () => void;
  dialog: ReactNode;
}

/** Signing out closes the drive. After a success the shell leaves for the sign-in screens by itself. */
export function useLogoutDialog(spaceOpen: boolean): LogoutDialog {
  const [open, setOpen] = useState(false);
  const [running, setRunning] = useState(false);
  const tell = useTell();
  const closeFailure = useCloseFailure();
  const close = () => setOpen(false);

  async function run() {
    if (running) return;
    setRunning(true);
    // A rejected call is turned into `ok: false`. Without that, `running` would stay true and the
    // dialog could no longer be cancelled.
    const { ok } = await cvlClient.settings.logout().catch(() => ({ ok: false }));
    setRunning(false);
    close();
    if (!ok) tell('error', closeFailure('settings.acct.logout.failed'));
  }

  // While the request runs, Cancel is disabled and Escape has no handler, because closing the
  // dialog wouldn't stop the sign-out.
  const dialog = (
    <WarningDialog
      open={open}
      titleKey="settings.acct.logout"
      onEscape={running ? undefined : close}
      testId="logout-dialog"
      actions={
        <>
          <Button disabled={running} onClick={close} data-testid="logout-cancel">
            {lookup('common.cancel')}
          </Button>
          <Button variant="filled" color="error" loading={running} onClick={run} data-testid="logout-confirm">
            {lookup('settings.acct.logout')}
          </Button>
        </>
      }
    >
      <p>{lookup('settings.acct.logout.desc')}</p>
      {running && <ClosingWait />}
      {spaceOpen && (
        <Alert severity="warning" role="note">
          {lookup('quitguard.detail')}
        </Alert>
      )}
    </WarningDialog>
  );
  return { ask: () => setOpen(true), run, dialog };
}
