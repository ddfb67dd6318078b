/*
 * Puts the data recovery service's answers into the few states and reasons that the setup steps
 * can show. Nothing is kept between calls: readiness is asked for anew, and the case is looked up
 * at the moment a delivery is verified. Failures end in `stepResultOf`, except where a step first
 * gives one reason a meaning of its own.
 */
import type { RecoveryStepResult } from '#shared/activation';
import { RECOVERY_SMS_CODE_RE } from '#shared/recovery';
import { type DataRecoveryClient, RECOVERY_DISCLOSURE_VERSION } from '../recovery/data-recovery-client';
import type { ServerApiResult } from '../server-api/server-api-client';
import type { RecoverySteps } from './activation-host';

/** `replacementCaseId`: of the data recovery that the detected card was sent for. */
export function recoverySteps(
  client: Pick<DataRecoveryClient, 'readiness' | 'consent' | 'sendSms' | 'verifyDelivery'>,
  replacementCaseId: () => string | null,
): RecoverySteps {
  return {
    async recoveryDisclosure() {
      const readiness = await client.readiness();
      if (!readiness.ok) return { state: 'unknown' };
      const { disclosureVersion, consentAt } = readiness.value;
      // A consent to an older wording has to be given again.
      return {
        state: disclosureVersion === RECOVERY_DISCLOSURE_VERSION && consentAt ? 'confirmed' : 'required',
      };
    },

    confirmRecoveryDisclosure: async () => stepResultOf(await client.consent()),

    async recoveryReadiness() {
      const readiness = await client.readiness();
      if (!readiness.ok) return { state: 'unknown' };
      const { state, missing } = readiness.value;
      // What is missing is passed on only while the state is something other than ready.
      return state === 'ready' ? { state } : { state, missing };
    },

    async recoverySendSms() {
      const sent = await client.sendSms();
      // The code that was sent a moment ago still holds.
      return !sent.ok && sent.reason === 'rate-limited' ? { ok: true } : stepResultOf(sent);
    },

    async recoveryVerifyDelivery(smsCode) {
      const caseId = replacementCaseId();
      if (caseId === null) return { ok: false, reason: 'failed' };
      // A code of the wrong shape is refused here and costs no request.
      if (!RECOVERY_SMS_CODE_RE.test(smsCode)) return { ok: false, reason: 'invalid' };
      const answer = await client.verifyDelivery(caseId, smsCode);
      // Has to come before `stepResultOf`, which would turn `invalid` into `failed` and hide that
      // only the code was wrong.
      return !answer.ok && answer.reason === 'invalid'
        ? { ok: false, reason: 'invalid' }
        : stepResultOf(answer);
    },
  };
}

function stepResultOf(answer: ServerApiResult<unknown>): RecoveryStepResult {
  if (answer.ok) return { ok: true };
  const { reason } = answer;
  // Only `network` and `unknown` keep their names; a `rate-limited` consent, for instance, becomes
  // `failed`.
  return { ok: false, reason: reason === 'network' || reason === 'unknown' ? reason : 'failed' };
}
