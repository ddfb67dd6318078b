/*
 * Shows a card status as one row: the status line with its tone and spinner, a note, and one
 * action at the side. The caller may replace the note and the action, and what it leaves out comes
 * from the view or from the way to what the card needs.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import { Button, PlugDuotoneIcon } from '../../kit';
import { useCardWay } from '../../space/card-way';
import type { CardStatusView } from '../card-status-view';
import { Note, SettingRow, StatusLine } from '../parts/layout';

export interface CardStatusRowProps {
  view: CardStatusView;
  /** In place of the view's own description. */
  noteKey?: TextKey;
  /** In place of the way to what the card needs first. */
  action?: ReactNode;
  testId?: string;
}

export function CardStatusRow({ view, noteKey, action, testId }: CardStatusRowProps) {
  const note = noteKey ?? view.desc;
  // `action || toWay` below tests for truthiness, so a caller can pass the result of a condition:
  // a null or false action falls back to this way, if there is one.
  const way = useCardWay();
  const toWay = way && (
    <Button size="sm" variant="filled" onClick={way.onClick} data-testid="card-way">
      {way.label}
    </Button>
  );
  return (
    <SettingRow icon={<PlugDuotoneIcon />} tone={view.tone} action={action || toWay}>
      <StatusLine tone={view.tone} spinner={view.busy ? 18 : undefined} role="status" data-testid={testId}>
        {lookup(view.title)}
      </StatusLine>
      {note && <Note>{lookup(note)}</Note>}
    </SettingRow>
  );
}

export function VerifyPinButton({ onClick, testId }: { onClick: () => void; testId: string }) {
  return (
    <Button size="sm" variant="filled" onClick={onClick} data-testid={testId}>
      {lookup('settings.hw.verify-pin')}
    </Button>
  );
}
