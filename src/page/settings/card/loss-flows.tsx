/*
 * Runs the two flows for a lost card, reporting it and recovering from it. Each flow turns the
 * loss state, the `done` flag and its own `begun` step into a phase, and a section component draws
 * that phase without knowing where it came from. Both share one hook, which holds the step, runs
 * the request and reports success to the parent. The parent keeps `done`, and it wins over the
 * state, because a successful request changes the state that made the flow possible.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useState } from 'react';
import type { CardLossView, LossFailure, LossResult, OwnerProof } from '#shared/settings';
import { Alert, Button } from '../../kit';
import { Actions, Failure, HardwareSection, Note, SettingRow } from '../parts/layout';
import { type SmsCodeControl, useAttempt } from '../parts/use-attempt';
import { OwnerProofForm } from './owner-proof-form';

/**
 * Typed as a full Record, so each failure has a text. 'already-lost' doesn't come here from a
 * report, as `reportLost` turns it into a success.
 */
const LOSS_ERROR_KEYS: Readonly<Record<LossFailure, TextKey>> = {
  'not-ready': 'settings.lost.error.not-ready',
  'sms-required': 'settings.rpin.error.sms-required',
  'sms-invalid': 'settings.rpin.error.sms-invalid',
  'password-invalid': 'settings.rpin.error.password-invalid',
  unreachable: 'settings.rpin.error.unreachable',
  'already-lost': 'settings.lost.error.already-lost',
  failed: 'settings.lost.error.failed',
};

export interface LossFlowProps {
  /** Null until it has been read. */
  state: CardLossView | null;
  /**
   * Set by the parent after `onDone`. It keeps the success message up although the state has moved
   * on, for instance from 'reportable' to 'lost'.
   */
  done: boolean;
  onDone: () => void;
}

/** What reporting and revoking share. A flow that is no longer `possible` goes back to its beginning. */
function useLossFlow(possible: boolean, onDone: () => void) {
  const { busy, error, clearError, run, sms } = useAttempt(LOSS_ERROR_KEYS);
  const [begun, setBegun] = useState(false);
  // Clears the error along with the step, so that a new start doesn't open with the message of the
  // last try.
  function onCancel() {
    setBegun(false);
    clearError();
  }
  // Runs during rendering, so the outdated step isn't shown first. `begun` must be part of the
  // test: it is false after the reset, which ends the repeated rendering. `busy` holds the reset
  // back while a request is under way, since the request itself may change the state.
  if (!possible && !busy && begun) onCancel();

  async function finish(request: () => Promise<LossResult>) {
    // A try that didn't succeed leaves `begun` set, so the user stays at the same step, with the
    // error, and can try again.
    if (!(await run(request))) return;
    setBegun(false);
    onDone();
  }
  // `step` bundles just what both sections take as props, so it can be spread into them.
  return { begun, finish, sms, step: { busy, error, onStart: () => setBegun(true), onCancel } };
}

/** A card that has been lost since the page looked is what was asked for: an earlier answer may have got lost. */
async function reportLost(): Promise<LossResult> {
  const answer = await cvlClient.cardLoss.report();
  // Only this one refusal is turned into a success; the others keep their reason.
  return !answer.ok && answer.reason === 'already-lost' ? { ok: true } : answer;
}

/**
 * Only 'reportable' leads on to the confirmation. A lost card shows nothing here, because
 * recovering is the other flow's part. A card that is 'present' gets an explanation without a
 * button.
 */
export function LossReport({ state, done, onDone }: LossFlowProps) {
  const { begun, finish, step } = useLossFlow(state?.kind === 'reportable', onDone);
  const view = (phase: LossReportPhase) => (
    <LossReportSection {...step} phase={phase} onConfirm={() => finish(reportLost)} />
  );
  if (done) return view('done');
  switch (state?.kind) {
    // `state?.kind` is undefined while the state is null, so nothing is shown before the first
    // read.
    case undefined:
    case 'lost':
      return null;
    case 'unknown':
      return <p data-testid="lost-read-failed">{lookup('settings.lost.read-failed')}</p>;
    case 'none':
      return view('none');
    case 'present':
      return view('present-only');
    case 'reportable':
      return view(begun ? 'confirm' : 'entry');
  }
}

/**
 * The counterpart of LossReport: this flow can begin only once the card is 'lost'. The proof from
 * the form goes straight into the recover request, and the SMS control is built from the same
 * attempt as the request.
 */
export function LossRecover({ state, done, onDone }: LossFlowProps) {
  const lost = state?.kind === 'lost';
  const { begun, finish, sms, step } = useLossFlow(lost, onDone);
  const view = (phase: LossRecoverPhase) => (
    <LossRecoverSection
      {...step}
      phase={phase}
      sms={sms(cvlClient.cardLoss.requestRecoverSms)}
      onRecover={(proof) => finish(() => cvlClient.cardLoss.recover(proof))}
    />
  );
  if (done) return view('done');
  // Nothing is shown for an unknown state, as LossReport already tells that the read failed.
  if (state === null || state.kind === 'unknown') return null;
  // Reached with 'none', 'present' or 'reportable', which all mean that there is nothing to
  // recover from yet.
  if (!lost) return view('none');
  return view(begun ? 'form' : 'entry');
}

/**
 * What `useLossFlow` returns as `step`. `error` is a text key and not a reason, so the sections
 * needn't know the failures.
 */
interface StepProps {
  busy: boolean;
  error: TextKey | undefined;
  onStart: () => void;
  onCancel: () => void;
}

export type LossReportPhase = 'not-ready' | 'none' | 'present-only' | 'entry' | 'confirm' | 'done';

/**
 * Reporting takes two clicks. The start button exists only in 'entry' and merely opens the
 * warning; `onConfirm` can be reached only from 'confirm'. During the request Cancel is disabled
 * and the confirm button shows that it is loading.
 */
export function LossReportSection(props: StepProps & { phase: LossReportPhase; onConfirm: () => void }) {
  const { phase, busy, error, onStart, onCancel, onConfirm } = props;
  const start = (
    <Button size="sm" variant="soft" color="error" onClick={onStart} data-testid="lost-report-start">
      {lookup('settings.lost.report.action')}
    </Button>
  );
  return (
    <HardwareSection nested titleKey="settings.lost.report.title" phase={phase} data-testid="lost-report">
      <SettingRow action={phase === 'entry' && start}>
        <Note>{lookup('settings.lost.report.desc')}</Note>
        {phase === 'not-ready' && <p>{lookup('settings.action.not-ready')}</p>}
        {phase === 'none' && <p>{lookup('settings.lost.report.none')}</p>}
        {phase === 'present-only' && (
          <p data-testid="lost-report-unavailable">{lookup('settings.lost.report.present-only')}</p>
        )}
        {phase === 'entry' && <p>{lookup('settings.lost.report.scope')}</p>}
      </SettingRow>
      {phase === 'confirm' && (
        <>
          <Alert severity="warning">{lookup('settings.lost.report.body')}</Alert>
          <Failure error={error} />
          <Actions>
            <Button disabled={busy} onClick={onCancel} data-testid="lost-report-cancel">
              {lookup('common.cancel')}
            </Button>
            <Button
              variant="filled"
              color="error"
              loading={busy}
              onClick={onConfirm}
              data-testid="lost-report-confirm"
            >
              {lookup('settings.lost.report.confirm')}
            </Button>
          </Actions>
        </>
      )}
      {phase === 'done' && (
        <Alert severity="success" data-testid="lost-report-done">
          {lookup('settings.lost.report.done')}
        </Alert>
      )}
    </HardwareSection>
  );
}

export type LossRecoverPhase = 'not-ready' | 'none' | 'entry' | 'form' | 'done';

interface LossRecoverSectionProps extends StepProps {
  phase: LossRecoverPhase;
  sms: SmsCodeControl;
  onRecover: (proof: OwnerProof) => void;
}

/**
 * `step` collects the remaining props, `busy`, `error`, `onCancel` and `sms`, and hands them to
 * the form unchanged. A prop added to this component would therefore reach the form too, unless it
 * is taken out here.
 */
export function LossRecoverSection({ phase, onStart, onRecover, ...step }: LossRecoverSectionProps) {
  const start = (
    <Button size="sm" variant="soft" onClick={onStart} data-testid="lost-recover-start">
      {lookup('settings.lost.recover.action')}
    </Button>
  );
  return (
    <HardwareSection nested titleKey="settings.lost.recover.title" phase={phase} data-testid="lost-recover">
      <SettingRow action={phase === 'entry' && start}>
        <Note>{lookup('settings.lost.recover.desc')}</Note>
        {phase === 'not-ready' && <p>{lookup('settings.action.not-ready')}</p>}
        {phase === 'none' && <p>{lookup('settings.lost.recover.none')}</p>}
      </SettingRow>
      {phase === 'form' && (
        <OwnerProofForm
          {...step}
          bodyKey="settings.lost.recover.body"
          submitKey="settings.lost.recover.action"
          testIds={{
            sms: 'lost-recover-sms',
            getCode: 'lost-recover-get-code',
            password: 'lost-recover-password',
            cancel: 'lost-recover-cancel',
            submit: 'lost-recover-submit',
          }}
          onSubmit={onRecover}
        />
      )}
      {phase === 'done' && (
        <Alert severity="success" data-testid="lost-recover-done">
          {lookup('settings.lost.recover.done')}
        </Alert>
      )}
    </HardwareSection>
  );
}
