/*
 * Draws an application for data recovery in three views: a form for the problem and the SMS code,
 * a review to acknowledge and submit, and the result. The step held by the application object from
 * useApplication picks the view; the components draw that object and call its methods, but decide
 * no step themselves. A note on the review step tells of an expired code or of an application that
 * did not arrive.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ComponentProps, FormEvent } from 'react';
import { RECOVERY_PROBLEM_TYPES, type RecoveryProblemType } from '#shared/recovery';
import { AuthHeader, Checkbox } from '../auth/kit';
import { Alert, Button, InfoIcon, SelectField, ShieldIcon, WarningIcon } from '../kit';
import { formatRecordTime } from '../lib/format-date';
import { reveal } from '../lib/reveal';
import { useArrival } from '../lib/use-arrival';
import { MainAction, OtherAction, StepPage } from '../onboard';
import './recovery.css';
import { ShownField } from './shown-field';
import { SmsCodeField } from './sms-code';
import {
  type Application,
  type ApplicationResult,
  type RecoveryApi,
  useApplication,
} from './use-application';

export interface DataRecoveryRequestProps {
  /**
   * Display only: it is shown on both forms and is not handed to useApplication.
   */
  maskedPhone: string | null;
  onExit: () => void;
  api?: RecoveryApi;
}

/**
 * The views receive the running application in place of the api, so whatever they start goes
 * through its methods.
 */
interface ViewProps extends Omit<DataRecoveryRequestProps, 'api'> {
  application: Application;
}

/**
 * Typed as a Record over the union, so a problem type added there fails to compile until it has a
 * text here.
 */
const PROBLEM_TEXTS: Record<RecoveryProblemType, TextKey> = {
  lost: 'datarecovery.problem.lost',
  damaged: 'datarecovery.problem.damaged',
  'pin-locked': 'datarecovery.problem.pin-locked',
};

/** Where the owner of a lost, damaged or locked card applies for another. */
export function DataRecoveryRequest({ api = cvlClient.recovery, ...rest }: DataRecoveryRequestProps) {
  // The hook is called here and not in the view, which can therefore be rendered with any
  // application object.
  return <DataRecoveryRequestView {...rest} application={useApplication(api)} />;
}

export function DataRecoveryRequestView(view: ViewProps) {
  const { at } = view.application;
  // What is neither 'apply' nor 'result' goes to ReviewForm, that is, both the review and the
  // submitting step. As the component is the same, the form stays mounted while it is being sent.
  if (at.step === 'apply') return <ApplyForm {...view} />;
  return at.step === 'result' ? (
    <Result {...view} result={at.result} />
  ) : (
    <ReviewForm {...view} note={at.note} />
  );
}

interface FormPageProps extends Pick<ComponentProps<'form'>, 'children'> {
  step: string;
  title: TextKey;
  hint: TextKey;
  onSubmit: () => void;
}

/**
 * Frame shared by both forms. The browser's own validation is off, so what may be submitted
 * depends on the submit button: browsers do not submit on Enter while that button is disabled,
 * which makes canReview and canSubmit hold for the keyboard too.
 */
function FormPage({ step, title, hint, onSubmit, children }: FormPageProps) {
  const arrival = useArrival();

  function submit(event: FormEvent) {
    // Without this the browser would send the form itself and reload the page.
    event.preventDefault();
    onSubmit();
  }

  return (
    <section data-testid="data-recovery" data-step={step}>
      <div className="cvl-recovery-card">
        <div {...arrival}>
          <AuthHeader title={lookup(title)} hint={lookup(hint)} />
        </div>
        <form className="cvl-step__form" noValidate onSubmit={submit}>
          {children}
        </form>
      </div>
    </section>
  );
}

/**
 * The select works with strings, so a missing choice is '' there and null in the application,
 * converted on the way in and back on the way out. This is the first step, so its back button
 * exits altogether.
 */
function ApplyForm({ application, maskedPhone, onExit }: ViewProps) {
  return (
    <FormPage step="apply" title="datarecovery.title" hint="datarecovery.desc" onSubmit={application.review}>
      <Alert role="note">{lookup('datarecovery.server-ability')}</Alert>
      <SelectField<RecoveryProblemType | ''>
        label={lookup('datarecovery.problem')}
        value={application.problemType ?? ''}
        options={RECOVERY_PROBLEM_TYPES.map((value) => ({ value, label: lookup(PROBLEM_TEXTS[value]) }))}
        onChange={(value) => application.setProblemType(value || null)}
        containerTestId="data-recovery-problem"
      />
      <ShownField label="datarecovery.phone" value={maskedPhone} testId="data-recovery-phone" />
      <SmsCodeField sms={application.sms} testId="data-recovery-code" sendTestId="data-recovery-get-code" />
      <div className="cvl-auth-form__actions">
        <Button onClick={onExit} data-testid="data-recovery-back">
          {lookup('datarecovery.back')}
        </Button>
        <Button
          type="submit"
          variant="filled"
          disabled={!application.canReview}
          data-testid="data-recovery-continue"
        >
          {lookup('datarecovery.verify-continue')}
        </Button>
      </div>
    </FormPage>
  );
}

function ReviewForm({
  application,
  maskedPhone,
  note,
}: ViewProps & { note: 'expired' | 'not-submitted' | undefined }) {
  const { at, problemType, backToApply } = application;
  // While the application is being sent, the acknowledgement and the way back are locked, so what
  // the user agreed to can't change under the running request.
  const submitting = at.step === 'submitting';
  // Goes into the alert for an expired code. A new code is entered on the first step, so this
  // button takes the focus as it appears and leads there.
  const reverify = (
    <Button autoFocus size="sm" color="error" onClick={backToApply}>
      {lookup('datarecovery.review.reverify')}
    </Button>
  );
  return (
    <FormPage
      step={at.step}
      title="datarecovery.review.title"
      hint="datarecovery.review.desc"
      onSubmit={application.submit}
    >
      {note === 'expired' && (
        <Alert severity="error" action={reverify} data-testid="data-recovery-expired">
          {lookup('datarecovery.review.expired')}
        </Alert>
      )}
      {note === 'not-submitted' && (
        <Alert ref={reveal} severity="error" data-testid="data-recovery-not-submitted">
          {lookup('datarecovery.result.not-submitted')}
        </Alert>
      )}
      <ShownField label="datarecovery.phone" value={maskedPhone} />
      <ShownField label="datarecovery.problem" value={problemType && lookup(PROBLEM_TEXTS[problemType])} />
      <ShownField label="datarecovery.review.method" value={lookup('datarecovery.review.method-value')} />
      <div className="cvl-step__check" data-testid="data-recovery-review">
        <Checkbox
          size="sm"
          label={lookup('datarecovery.review.ack')}
          checked={application.acknowledged}
          disabled={submitting}
          onChange={(event) => application.setAcknowledged(event.target.checked)}
          data-testid="data-recovery-ack"
        />
      </div>
      <div className="cvl-auth-form__actions">
        <Button disabled={submitting} onClick={backToApply} data-testid="data-recovery-review-back">
          {lookup('datarecovery.review.back')}
        </Button>
        <Button
          type="submit"
          variant="filled"
          loading={submitting}
          disabled={!application.canSubmit}
          data-testid="data-recovery-submit"
        >
          {lookup(submitting ? 'datarecovery.submitting' : 'datarecovery.review.submit')}
        </Button>
      </div>
    </FormPage>
  );
}

/**
 * Indexed by the kind of result. An unknown outcome is a warning and not an error, since the
 * application may have arrived.
 */
const RESULT_LOOKS = {
  created: { title: 'datarecovery.result.created', glyph: ShieldIcon, tone: 'success' },
  open: { title: 'datarecovery.result.open', glyph: InfoIcon, tone: 'primary' },
  unknown: { title: 'datarecovery.result.unknown', glyph: WarningIcon, tone: 'warning' },
} as const;

/**
 * With an unknown outcome the check is the main action and leaving becomes the secondary one. For
 * the other kinds there is nothing to check, so leaving is the main action.
 */
function Result({ application, onExit, result }: ViewProps & { result: ApplicationResult }) {
  // The title is split off because it is a text key that still has to be looked up; glyph and tone
  // are passed on unchanged.
  const { title, ...look } = RESULT_LOOKS[result.kind];
  const unknown = result.kind === 'unknown';
  // The capital letter matters: JSX would take a lowercase name for an HTML tag.
  const Done = unknown ? OtherAction : MainAction;
  return (
    <StepPage
      {...look}
      data-testid="data-recovery"
      data-step="result"
      data-result={result.kind}
      title={lookup(title)}
      actions={
        <>
          {unknown && (
            <MainAction
              loading={application.checking}
              onClick={application.checkResult}
              data-testid="data-recovery-check"
            >
              {lookup('datarecovery.result.check')}
            </MainAction>
          )}
          <Done onClick={onExit} data-testid="data-recovery-done">
            {lookup('datarecovery.done')}
          </Done>
        </>
      }
    >
      {result.kind === 'created' && <Receipt {...result} />}
    </StepPage>
  );
}

function Receipt({ caseId, createdAt }: { caseId: string; createdAt: string }) {
  // The '-' separates the parts of the date, as in 2026-01-05 09:07. If formatting gives nothing,
  // the line is left out and the case number still shows.
  const time = formatRecordTime(createdAt, '-');
  return (
    <div className="cvl-step__text">
      <div className="cvl-recovery-receipt">
        <p>{lookup('datarecovery.result.case-id', { id: caseId })}</p>
        {time && <p>{lookup('datarecovery.result.time', { time })}</p>}
      </div>
      <p>{lookup('datarecovery.result.followup')}</p>
    </div>
  );
}
