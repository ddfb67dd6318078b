/*
 * Takes one application from the form through review and submission to its result, with the
 * current step held in `at`. review() moves on without a request, submit() turns the service's
 * answer into a result or a return to the review with a note, and checkResult() looks up the
 * current case instead of sending again. The SMS code lives in useSmsCode, and both the review
 * check and the submission read it there.
 */
import { useState } from 'react';
import type { CvlClient } from '#shared/cvl-client';
import type { RecoveryProblemType } from '#shared/recovery';
import { useSmsCode } from './sms-code';

export type RecoveryApi = CvlClient['recovery'];

export type ApplicationResult =
  | { kind: 'created'; caseId: string; createdAt: string }
  | { kind: 'open' | 'unknown' };

export type DataRecoveryStep =
  | { step: 'apply' }
  | { step: 'review' | 'submitting'; note?: 'expired' | 'not-submitted' }
  | { step: 'result'; result: ApplicationResult };

const UNKNOWN = { state: 'unknown' } as const;

/** One application for data recovery. However often it is sent, the service makes one case of it. */
export function useApplication(api: RecoveryApi) {
  // Passed as an initialiser: the id is made once and stays the same for every submit(), also
  // after a failed one.
  const [clientRequestId] = useState(newClientRequestId);
  const [at, setAt] = useState<DataRecoveryStep>({ step: 'apply' });
  const [problemType, setProblemType] = useState<RecoveryProblemType | null>(null);
  const [acknowledged, setAcknowledged] = useState(false);
  const [checking, setChecking] = useState(false);
  const sms = useSmsCode(() => api.sendSms());
  const canReview = problemType !== null && sms.isWellFormed;
  // An expired code bars sending until backToApply() has cleared it; after `not-submitted` the
  // same data may go again.
  const canSubmit = at.step === 'review' && at.note !== 'expired' && acknowledged;

  const show = (result: ApplicationResult) => setAt({ step: 'result', result });

  /** Nothing is sent: the service checks the code together with the application. */
  function review() {
    if (canReview) setAt({ step: 'review' });
  }

  function backToApply() {
    sms.setCode('');
    setAt({ step: 'apply' });
  }

  async function submit() {
    if (!canSubmit || problemType === null) return;
    setAt({ step: 'submitting' });
    // A rejected call ends as `unknown`, not as failed, because the application may have arrived.
    const answer = await api.submit({ clientRequestId, smsCode: sms.code, problemType }).catch(() => UNKNOWN);
    switch (answer.state) {
      case 'failed':
        return setAt({ step: 'review', note: answer.reason === 'sms-invalid' ? 'expired' : 'not-submitted' });
      case 'unknown':
        return show({ kind: 'unknown' });
      case 'open-exists':
        return show({ kind: 'open' });
      default:
        return show({ kind: 'created', caseId: answer.caseId, createdAt: answer.createdAt });
    }
  }

  async function checkResult() {
    setChecking(true);
    const answer = await api.current().catch(() => UNKNOWN);
    setChecking(false);
    // `unknown` matches neither branch: the step stays, and the user can ask again.
    if (answer.state === 'found')
      show({ kind: 'created', caseId: answer.caseId, createdAt: answer.createdAt });
    else if (answer.state === 'none') setAt({ step: 'review', note: 'not-submitted' });
  }

  return {
    at,
    sms,
    problemType,
    setProblemType,
    acknowledged,
    setAcknowledged,
    checking,
    canReview,
    canSubmit,
    review,
    backToApply,
    submit,
    checkResult,
  };
}

export type Application = ReturnType<typeof useApplication>;

/** Only a secure context has `randomUUID`. */
function newClientRequestId(): string {
  // Elsewhere the time and up to eight random characters make the id.
  return crypto.randomUUID?.() ?? `req-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`;
}
