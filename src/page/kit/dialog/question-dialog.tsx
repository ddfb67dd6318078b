import { type ReactNode, useId } from 'react';
import { Button } from '../button/button';
import { Dialog, DialogActions, DialogTitle, type DialogTitleProps } from './dialog';

export interface QuestionDialogProps extends Pick<DialogTitleProps, 'subtitle' | 'icon' | 'iconTone'> {
  open: boolean;
  title: string;
  /** While the answer is carried out, neither the cancel button nor Escape closes the dialog. */
  busy: boolean;
  cancelLabel: string;
  onCancel: () => void;
  /** The button that says yes, where there is one. */
  action: ReactNode;
  /** A `DialogContent`. */
  children?: ReactNode;
  'data-testid'?: string;
}

/** Asks before something is done. The focus starts on the way out. */
export function QuestionDialog({
  open,
  title,
  busy,
  cancelLabel,
  onCancel,
  action,
  children,
  'data-testid': testId,
  ...heading
}: QuestionDialogProps) {
  const titleId = useId();
  const subtitleId = useId();
  return (
    <Dialog
      open={open}
      labelledBy={titleId}
      describedBy={heading.subtitle ? subtitleId : undefined}
      onEscape={busy ? undefined : onCancel}
      data-testid={testId}
    >
      <DialogTitle {...heading} id={titleId} subtitleId={subtitleId}>
        {title}
      </DialogTitle>
      {children}
      <DialogActions>
        <Button disabled={busy} onClick={onCancel}>
          {cancelLabel}
        </Button>
        {action}
      </DialogActions>
    </Dialog>
  );
}
