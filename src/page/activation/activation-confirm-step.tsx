import { lookup } from '@corvel/i18n';
import { Alert, ComputerIcon, PersonIcon, PlugDuotoneIcon, Verbatim } from '../kit';
import { Facts, MainAction, OtherAction, StepPage, WayBack } from '../onboard';

export interface ActivationConfirmStepProps {
  accountLabel: string;
  cardLabel: string;
  computerLabel: string;
  replacement?: boolean;
  onConfirm: () => void;
  onBack: () => void;
  onNotMine?: () => void;
}

/** The account, the card and the computer that are about to be tied together. */
export function ActivationConfirmStep({
  accountLabel,
  cardLabel,
  computerLabel,
  replacement = false,
  onConfirm,
  onBack,
  onNotMine,
}: ActivationConfirmStepProps) {
  return (
    <StepPage
      data-testid="activation-confirm"
      data-replacement={replacement || undefined}
      glyph={ComputerIcon}
      title={lookup(replacement ? 'datarecovery.replace.confirm.title' : 'activation.confirm.title')}
      description={!replacement && lookup('activation.confirm.desc')}
      actions={
        <>
          <MainAction onClick={onConfirm} data-testid="activation-confirm-submit">
            {lookup(replacement ? 'datarecovery.replace.start' : 'activation.action.confirm')}
          </MainAction>
          <OtherAction onClick={onBack} data-testid="activation-confirm-back">
            {lookup('activation.action.back')}
          </OtherAction>
          {!replacement && (
            <WayBack size="sm" onClick={onNotMine} data-testid="activation-not-mine">
              {lookup('activation.action.not-mine')}
            </WayBack>
          )}
        </>
      }
    >
      <div className="cvl-step__text">
        <Facts
          label={lookup('activation.confirm.summary')}
          facts={[
            {
              glyph: PersonIcon,
              label: lookup('activation.confirm.account'),
              value: accountLabel,
              testId: 'activation-summary-account',
            },
            {
              glyph: PlugDuotoneIcon,
              label: lookup('activation.confirm.card'),
              value: cardLabel,
              testId: 'activation-summary-card',
            },
            {
              glyph: ComputerIcon,
              label: lookup('activation.confirm.computer'),
              value: <Verbatim>{computerLabel}</Verbatim>,
              testId: 'activation-summary-computer',
            },
          ]}
        />
        <Alert role="note" icon={false} data-testid="activation-rules">
          {replacement ? lookup('datarecovery.replace.confirm.desc') : <Rules />}
        </Alert>
        {!replacement && (
          <p className="cvl-step__small-print" data-testid="activation-disclosure">
            {lookup('activation.confirm.disclosure')}
          </p>
        )}
      </div>
    </StepPage>
  );
}

const Rules = () => (
  <ul className="cvl-step__points">
    <li>{lookup('activation.confirm.rule-card')}</li>
    <li>
      {lookup('activation.confirm.rule-computer')}
      <br />
      {lookup('activation.confirm.rule-no-release')}
    </li>
    <li>{lookup('activation.confirm.own-only')}</li>
  </ul>
);
