/*
 * Serves the data recovery requests: the client talks to the service, and the verifier answers for
 * entry and verification. An application is checked here before anything is sent, and the
 * service's failures are reduced to the few reasons the page knows. Submitting and asking for the
 * current case share one flag, which lives as long as this set of handlers.
 */
import { RECOVERY_PROBLEM_TYPES, RECOVERY_SMS_CODE_RE, type RecoveryApplication } from '#shared/recovery';
import { strOf } from '../fields';
import type { DataRecovery } from '../recovery/wiring';
import type { Handlers } from './frame';

const CLIENT_REQUEST_ID = /^[A-Za-z0-9_-]{8,64}$/;

export function recoveryHandlers({
  client,
  verifier,
}: Pick<DataRecovery, 'client' | 'verifier'>): Handlers<'recovery'> {
  /** The last application brought no answer, so whoever asks for the current case asks whether it has arrived. */
  let applicationInDoubt = false;

  return {
    'recovery.sendSms': async () => {
      const sent = await client.sendSms();
      if (sent.ok) return { ok: true };
      const { reason } = sent;
      // Just these three reasons reach the page by name; the rest are told as 'failed'.
      const told = reason === 'rate-limited' || reason === 'network' || reason === 'unknown';
      return { ok: false, reason: told ? reason : 'failed' };
    },
    'recovery.submit': async (params) => {
      const application = applicationOf(params);
      // Nothing was sent, so the flag keeps what the previous application left in it.
      if (application === null) return { state: 'failed', reason: 'not-submitted' };
      const answer = await client.submitCase(application);
      // Set anew by each application sent: a timeout raises it, and a later clear answer, good or
      // bad, lowers it. While it is up, a current case in the state 'completed' is reported as
      // 'none'.
      applicationInDoubt = !answer.ok && answer.reason === 'unknown';
      if (answer.ok) {
        const { caseId, createdAt } = answer.value.case;
        return { state: answer.value.outcome, caseId, createdAt };
      }
      if (applicationInDoubt) return { state: 'unknown' };
      return { state: 'failed', reason: answer.reason === 'invalid' ? 'sms-invalid' : 'not-submitted' };
    },
    'recovery.current': async () => {
      const current = await client.currentCase();
      if (!current.ok) return { state: 'unknown' };
      // An earlier recovery is no sign that a new application has arrived.
      if (current.value === null || (applicationInDoubt && current.value.state === 'completed'))
        return { state: 'none' };
      const { caseId, createdAt } = current.value;
      return { state: 'found', caseId, createdAt };
    },
    'recovery.entry': () => verifier.entry(),
    'recovery.verify': () => verifier.verify(),
  };
}

function applicationOf(params: unknown): RecoveryApplication | null {
  const clientRequestId = strOf(params, 'clientRequestId');
  const smsCode = strOf(params, 'smsCode');
  // An unknown type gives undefined, which makes `valid` falsy and the whole application null.
  const problemType = RECOVERY_PROBLEM_TYPES.find((type) => type === strOf(params, 'problemType'));
  const valid = problemType && CLIENT_REQUEST_ID.test(clientRequestId) && RECOVERY_SMS_CODE_RE.test(smsCode);
  return valid ? { clientRequestId, smsCode, problemType } : null;
}
