import type { ReactNode } from 'react';
import { DialogContent, QuestionDialog, type QuestionDialogProps, TrashIcon } from '../kit';
import './delete-dialog.css';

export interface DeleteDialogProps extends Omit<QuestionDialogProps, 'icon' | 'iconTone'> {
  /** Of what is about to go. */
  name?: string | null;
  /** Under the name: a warning, or why it is still there. */
  children?: ReactNode;
}

export function DeleteDialog({ name, children, ...question }: DeleteDialogProps) {
  return (
    <QuestionDialog {...question} icon={<TrashIcon />} iconTone="error">
      {(name || children) && (
        <DialogContent>
          <p className="cvl-delete-dialog__name cvl-verbatim">{name}</p>
          {children}
        </DialogContent>
      )}
    </QuestionDialog>
  );
}
