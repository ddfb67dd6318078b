/*
 * Lays out the settings for a lost, damaged or found card as a list of questions, with data
 * recovery, local data and the wiping of the card around them. useCardLossState joins the card's
 * status with the service's answer, and LossSettings works out from it which question comes first
 * and which is left out. The two flows, report and recover, get the same state and call back on
 * success, which records the latest one and has the service asked again.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { CardLossView } from '#shared/settings';
import { Alert, Button, openDataRecovery } from '../../kit';
import { useAnswer } from '../../lib/use-answer';
import { Note, SettingRow, SettingsItem, SettingsSection } from '../parts/layout';
import { AdoptLocalDataSection } from './adopt-local-data-section';
import { LossRecover, LossReport } from './loss-flows';
import { UnbindCardSection } from './unbind-card-section';

const LOSS_QUESTIONS = [
  // The card can be reported just below.
  { key: 'lost', question: 'settings.loss.q.lost', answer: null },
  { key: 'damaged', question: 'settings.loss.q.damaged', answer: 'settings.loss.a.damaged' },
  { key: 'pin', question: 'settings.loss.q.pin', answer: 'settings.loss.a.pin' },
  { key: 'found', question: 'settings.loss.q.found', answer: 'settings.loss.a.found' },
] as const;

/** Read again whenever the card's status changes its kind: only a card that isn't inserted can be reported. */
function useCardLossState(): { state: CardLossView | null; reload: () => void } {
  // A lost card that has been retired keeps the kind 'card-lost', so it gives another key than
  // 'lost' and isn't taken for a reported one while the answer is pending.
  const card = useAtomSelector(useRuntime().atoms.get('space.status'), (status) =>
    status.kind === 'card-lost' && !status.retired ? 'lost' : status.kind,
  );
  const [reloads, setReloads] = useState(0);
  // The count is part of the key, so reload() turns 'lost 0' into 'lost 1' and a new answer is due
  // though the card's status is the same.
  const state = useAnswer(`${card} ${reloads}`, cvlClient.cardLoss.state);
  return {
    // Nothing moves on the page once the service has answered.
    state: state === 'failed' ? { kind: 'unknown' } : (state ?? (card === 'lost' ? { kind: 'lost' } : null)),
    reload: () => setReloads((count) => count + 1),
  };
}

export function LossSettings() {
  const { state, reload } = useCardLossState();
  // Only the latest success is told: each of the two undoes the other.
  const [done, setDone] = useState<'report' | 'recover' | null>(null);
  // The success is held by the page and not by the flows, because it can move the 'found' section
  // from the lower list to the upper one, where React mounts it afresh.
  const flow = (name: 'report' | 'recover') => ({
    state,
    done: done === name,
    onDone() {
      setDone(name);
      reload();
    },
  });

  // Once a report succeeds, the state read again may be 'lost', which would hide the section just
  // used. The second condition keeps it, and the outcome it shows, on the page.
  const isLost = state?.kind === 'lost' && done !== 'report';
  const hidden = isLost ? 'lost' : null;
  // Whoever has found a lost card comes for that. It stays there once it is done.
  const first = isLost || done === 'recover' ? 'found' : null;
  const help = ({ key, question, answer }: (typeof LOSS_QUESTIONS)[number]) => (
    <SettingsSection key={key} titleKey={question} data-testid={`loss-${key}`}>
      {answer && <Note>{lookup(answer)}</Note>}
      {key === 'lost' && <LossReport {...flow('report')} />}
      {key === 'found' && <LossRecover {...flow('recover')} />}
    </SettingsSection>
  );

  return (
    <SettingsItem data-testid="settings-loss">
      <SettingsSection titleKey="settings.loss.title">
        <p>{lookup('settings.hw.loss-desc')}</p>
        <Alert severity="warning" role="note">
          {lookup('settings.loss.reminder')}
        </Alert>
      </SettingsSection>
      {LOSS_QUESTIONS.filter(({ key }) => key === first).map(help)}
      <SettingsSection titleKey="datarecovery.settings.title" data-testid="loss-data-recovery">
        <SettingRow
          action={
            <Button
              size="sm"
              variant="filled"
              onClick={openDataRecovery}
              data-testid="loss-data-recovery-start"
            >
              {lookup('datarecovery.settings.action')}
            </Button>
          }
        >
          <Note>{lookup('datarecovery.settings.desc')}</Note>
        </SettingRow>
      </SettingsSection>
      <AdoptLocalDataSection />
      {LOSS_QUESTIONS.filter(({ key }) => key !== first && key !== hidden).map(help)}
      <UnbindCardSection phase="unavailable" />
    </SettingsItem>
  );
}
