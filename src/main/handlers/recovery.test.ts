/*
 * Runs the recovery handlers with the real client and the real verifier, replacing only the
 * network call. Each test therefore covers the whole way from an HTTP answer, or a failure to get
 * one, through the client's reading of it to the words the page is told. `served` builds this
 * chain anew for every case, so the handlers' memory of a doubtful application doesn't pass from
 * one case to the next.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { DataRecoveryClient } from '../recovery/data-recovery-client';
import { RecoveryVerifier } from '../recovery/recovery-verifier';
import { NO_CARD_SIGNATURE } from '../server-api/server-api-client';
import { recoveryHandlers } from './recovery';

const CONTEXT = { caller: 'renderer', senderPageId: 1 } as const;
/**
 * Valid in every field: the request id has nine characters, one above the minimum. The refusal
 * cases below each spoil a single field of it.
 */
const APPLICATION = { clientRequestId: 'request-1', smsCode: '123456', problemType: 'lost' };
const CASE = { caseId: 'case', state: 'submitted', createdAt: 'then' };
const NOT_SUBMITTED = { state: 'failed', reason: 'not-submitted' };

afterEach(() => vi.restoreAllMocks());

/** With a service that gives this answer, or fails in this way. */
function served(answer: Response | Error) {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // The same Response object is returned at each fetch, and its body can be read only once, so a
  // case asks one handler a single time.
  const fetchImpl = vi.fn(() =>
    answer instanceof Response ? Promise.resolve(answer) : Promise.reject(answer),
  );
  const client = new DataRecoveryClient({
    baseUrl: 'https://service.test',
    session: () => ({ userId: 'user', accountDeviceId: 'device', authToken: 'token' }),
    signCard: NO_CARD_SIGNATURE,
    fetchImpl,
  });
  const ok = async () => 'ok' as const;
  const verifier = new RecoveryVerifier({
    client,
    // The card still waits for its PIN, which is why the 'verify' entries below report the access
    // 'pin-required'.
    access: () => ({ kind: 'pin-required', afterSleep: false }),
    checks: { space: ok, vault: ok, conversation: ok, cloud: ok },
  });
  return { handlers: recoveryHandlers({ client, verifier }), fetchImpl };
}

// 'request' has seven characters where eight are needed, and 'request+1' is long enough but holds
// a plus sign. The codes are too short and too long, and 'stolen' is no known problem type.
it.each([
  { clientRequestId: 'request' },
  { clientRequestId: 'request+1' },
  { smsCode: '123' },
  { smsCode: '123456789' },
  { problemType: 'stolen' },
])('sends no application with %j', async (flaw) => {
  const { handlers, fetchImpl } = served(Response.json({}));
  expect(await handlers['recovery.submit']({ ...APPLICATION, ...flaw }, CONTEXT)).toEqual(NOT_SUBMITTED);
  expect(fetchImpl).not.toHaveBeenCalled();
});

// The last two rows differ in what is certain. After an abort the application may have arrived, so
// the page is told 'unknown'; a refused connection proves that it never did.
it.each<[string, Response | Error, object]>([
  [
    'another is open',
    Response.json({ outcome: 'open-exists', case: CASE }),
    { state: 'open-exists', caseId: 'case', createdAt: 'then' },
  ],
  [
    'the code is wrong',
    Response.json({ code: 'DATA_RECOVERY_SMS_INVALID' }, { status: 422 }),
    { state: 'failed', reason: 'sms-invalid' },
  ],
  ['no answer comes', new DOMException('aborted', 'AbortError'), { state: 'unknown' }],
  ['it never left', new TypeError('fetch failed', { cause: { code: 'ECONNREFUSED' } }), NOT_SUBMITTED],
])('tells what became of an application: %s', async (_case, answer, told) => {
  expect(await served(answer).handlers['recovery.submit'](APPLICATION, CONTEXT)).toEqual(told);
});

// A 404 has no word of its own for the page and becomes 'failed'. A case without state and date
// can't be read, hence 'unknown'. While a rewrapping case has no rewrap counts its materials are
// 'pending'; with one of one done, that field is gone.
it.each<['recovery.sendSms' | 'recovery.current' | 'recovery.entry', Response, object]>([
  ['recovery.sendSms', new Response(null, { status: 429 }), { ok: false, reason: 'rate-limited' }],
  ['recovery.sendSms', new Response(null, { status: 404 }), { ok: false, reason: 'failed' }],
  ['recovery.current', Response.json({ case: null }), { state: 'none' }],
  ['recovery.current', Response.json({ case: { caseId: 'case' } }), { state: 'unknown' }],
  ['recovery.entry', Response.json({ case: CASE }), { state: 'apply' }],
  [
    'recovery.entry',
    Response.json({ case: { ...CASE, state: 'rewrapping' } }),
    { state: 'verify', access: 'pin-required', materials: 'pending' },
  ],
  [
    'recovery.entry',
    Response.json({
      case: { ...CASE, state: 'rewrapping', rewrap: { total: 1, done: 1, failed: 0 } },
    }),
    { state: 'verify', access: 'pin-required' },
  ],
])("reads the service's answer to %s, row %#", async (method, answer, told) => {
  expect(await served(answer).handlers[method](undefined, CONTEXT)).toEqual(told);
});
