/*
 * Lays out the warning dialogs of the account pages: a title with a warning icon, the text, and
 * the actions given by the caller. It holds no open state of its own.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type ReactNode, useId } from 'react';
import { Dialog, DialogActions, DialogContent, DialogTitle, WarningIcon } from '../../kit';
import './account.css';

export interface WarningDialogProps {
  open: boolean;
  titleKey: TextKey;
  /**
   * Undefined while the dialog mustn't be dismissed, as during a running sign-out.
   */
  onEscape: (() => void) | undefined;
  /** The way back stands first, and so has the focus. */
  actions: ReactNode;
  testId: string;
  children: ReactNode;
}

export function WarningDialog({ open, titleKey, onEscape, actions, testId, children }: WarningDialogProps) {
  // Generated ids keep the label and description references apart when several of these dialogs
  // are mounted together.
  const title = useId();
  const text = useId();
  return (
    <Dialog open={open} labelledBy={title} describedBy={text} onEscape={onEscape} data-testid={testId}>
      <DialogTitle id={title} icon={<WarningIcon />} iconTone="warning">
        {lookup(titleKey)}
      </DialogTitle>
      <DialogContent id={text} className="cvl-account-warning">
        {children}
      </DialogContent>
      <DialogActions>{actions}</DialogActions>
    </Dialog>
  );
}
