/*
 * Checks the input patterns and the wrapper that lets callers share one running request. The
 * patterns run against tables of good and bad texts. The wrapper runs against promises that the
 * test settles by hand, which fixes the order of events.
 */
import { expect, it } from 'vitest';
import type { AccountActionResult } from '#shared/account';
import {
  hasOtherCharacters,
  MOBILE_PHONE_PATTERN,
  PASSWORD_PATTERN,
  SMS_CODE_PATTERN,
  singleFlight,
} from '.';

// The full-width digits fail because `\d` matches only ASCII 0 to 9 in JavaScript.
it.each([
  [MOBILE_PHONE_PATTERN, [' 13800138000 ', '19912345678'], ['12800138000', '138001380001', '138 0013 8000']],
  [SMS_CODE_PATTERN, [' 123456 '], ['12345', '1234567', '１２３４５６']],
  [PASSWORD_PATTERN, ['abcd1234', '1234567Z'], ['abcdefgh', '12345678', 'abcd12345', ' abcd123']],
])('%s', (pattern, good, bad) => {
  // Filtering both lists at once proves that the good texts pass and that the bad ones fail.
  expect([...good, ...bad].filter((text) => pattern.test(text))).toEqual(good);
});

it('knows a password with characters it may not hold', () => {
  expect(['abcd1234', 'abcd 123', 'abcd-123', 'äbcd1234'].map(hasOtherCharacters)).toEqual([
    false,
    true,
    true,
    true,
  ]);
});

it('joins a request that is under way and never throws', async () => {
  const calls: { code: string; settle: (answer: AccountActionResult | Error) => void }[] = [];
  const verifyOnce = singleFlight(
    (_deps: null, { code }: { code: string }) =>
      new Promise<AccountActionResult>((resolve, reject) => {
        calls.push({
          code,
          settle: (answer) => (answer instanceof Error ? reject(answer) : resolve(answer)),
        });
      }),
  );
  const first = verifyOnce(null, { code: '1' });
  // Code 2 never reaches `calls`: this call gets the answer to code 1.
  const joined = verifyOnce(null, { code: '2' });
  calls[0]?.settle({ ok: true });
  expect([await first, await joined, calls.length]).toEqual([{ ok: true }, { ok: true }, 1]);

  // Code 3 becomes `calls[1]`. After the reset it is still pending but can no longer be joined, so
  // code 4 starts a request of its own.
  const forgotten = verifyOnce(null, { code: '3' });
  verifyOnce.reset();
  const next = verifyOnce(null, { code: '4' });
  calls[1]?.settle(new Error('gone'));
  expect(await forgotten).toEqual({ ok: false, reason: 'unknown' });
  // The late failure of code 3 must not clear the place that code 4 now holds, so code 5 gets the
  // very same promise.
  expect(verifyOnce(null, { code: '5' })).toBe(next);
});
