/*
 * Answers the account routes, from SMS codes and registration to login, password recovery, profile
 * and sessions. Registration and recovery run in steps: a code is sent, verifying it gives a
 * ticket, and the last step takes that ticket or the code itself as proof. Verifying leaves the
 * code unspent, so that the step can be repeated; the last step spends the proof. Login and the
 * repeated password check share one count of tries per number.
 */
import { z } from 'zod';
import { type Endpoint, endpoint, nothing } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';
import { type Account, maskedPhone, phoneTaken, soundPassword } from './accounts';
import type { OpenedSession } from './sessions';
import { TICKET_LIFE_SECONDS } from './tickets';

const phone = z.string().regex(/^1[3-9]\d{9}$/);
const text = z.string().min(1).max(200);
const installation = { installationId: text, deviceLabel: z.string().max(200) };

const deviceSession = z.object({
  accountDeviceId: z.string(),
  sessionId: z.string(),
  issuedAt: z.number(),
});
const sessionRecord = z.object({
  userId: z.string(),
  phoneNumberMasked: z.string(),
  token: z.string(),
  accountDeviceSession: deviceSession,
  nickname: z.string().nullable(),
  avatarUrl: z.string().nullable(),
  registeredAt: z.string(),
});
const profile = { nickname: z.string().max(50).nullable(), avatarUrl: z.string().max(500).nullable() };

const WRONG_PASSWORDS = { times: 10, withinMs: 15 * 60_000 };

export function accountEndpoints({ accounts, sessions, sms, tickets, limits, store }: World): Endpoint[] {
  const record = (account: Readonly<Account>, session: OpenedSession) => ({
    ...account,
    ...session,
    phoneNumberMasked: maskedPhone(account.phone),
  });

  /** Either a ticket from the step before or, for clients without it, the SMS code itself. */
  const proveNumber = (
    purpose: 'register' | 'recover',
    number: string,
    proof: { ticket?: string; smsCode?: string },
    refusal: string,
  ): (() => void) => {
    // A ticket goes first when both are given, and the code is then not looked at. Purpose and
    // number must match those it was issued for, so a recovery ticket registers nobody.
    if (proof.ticket !== undefined) {
      const { ticket } = proof;
      if (!tickets.holds(ticket, purpose, number)) {
        throw new Refusal(422, refusal, 'the number has to be verified again');
      }
      // Verifying left the code in place, so it goes along with the ticket; otherwise it could
      // still prove the number until it ran out.
      return () => {
        tickets.spend(ticket);
        sms.spend(number, purpose);
      };
    }
    // Each wrong code counts against the one sent, which stops holding after five.
    sms.check(number, purpose, proof.smsCode ?? '', refusal);
    return () => sms.spend(number, purpose);
  };

  const checkPassword = async (account: Readonly<Account> | undefined, number: string, password: string) => {
    // Keyed by number, not by account, so tries at a number without an account count as well. The
    // recovery route clears the same key, so the two texts must stay alike.
    const tries = `password ${number}`;
    limits.check(tries, WRONG_PASSWORDS, 'F50_RATE_LIMITED');
    // Counted before the slow comparison, so that tries made at once count too.
    limits.count(tries);
    const fits = await accounts.hasPassword(account, password);
    if (fits) limits.forget(tries);
    return fits;
  };

  return [
    endpoint({
      method: 'POST',
      path: '/account/send-sms',
      needs: 'nothing',
      body: z.object({ phone, purpose: z.enum(['register', 'recover']) }),
      answer: z.object({ cooldownSeconds: z.number() }),
      // Alike for every number: whether it has an account shows only to whoever holds the phone.
      handle: ({ body }) => sms.send(body.phone, body.purpose),
    }),
    endpoint({
      method: 'POST',
      path: '/account/register/verify-sms',
      needs: 'nothing',
      body: z.object({ phone, smsCode: z.string() }),
      answer: z.object({ registrationTicket: z.string(), expiresInSeconds: z.number() }),
      handle: ({ body }) => {
        // The code is checked before the account is looked up, so that only a request with the
        // right code learns that the number is taken.
        sms.check(body.phone, 'register', body.smsCode, 'F50_SMS_CODE_INVALID');
        if (accounts.byPhone(body.phone)) throw phoneTaken();
        const registrationTicket = tickets.issue('register', body.phone);
        return { registrationTicket, expiresInSeconds: TICKET_LIFE_SECONDS };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/account/register',
      needs: 'nothing',
      body: z.object({
        phone,
        password: z.string(),
        registrationTicket: z.string().optional(),
        smsCode: z.string().optional(),
        nickname: z.string().max(50).optional(),
        ...installation,
      }),
      answer: sessionRecord,
      handle: async ({ body }) => {
        const proof = { ticket: body.registrationTicket, smsCode: body.smsCode };
        const prove = () => proveNumber('register', body.phone, proof, 'F50_REGISTRATION_EXPIRED');
        // Refuses a bad proof before the slow hashing. The function it returns is dropped, so
        // nothing is spent yet and a weak password leaves the proof usable.
        prove();
        const password = await soundPassword(body.password);
        return store.atomically(() => {
          // Proved again because the ticket or code may have run out or been spent by another
          // request while the hash was awaited. The second pair of brackets runs the returned
          // function, which spends the proof.
          prove()();
          // A nickname of nothing but blanks is stored as null.
          const account = accounts.create(body.phone, password, body.nickname?.trim() || null);
          return record(account, sessions.open(account.userId, body.installationId, body.deviceLabel));
        });
      },
    }),
    endpoint({
      method: 'POST',
      path: '/account/login',
      needs: 'nothing',
      body: z.object({ phone: z.string(), password: z.string(), ...installation }),
      answer: sessionRecord,
      handle: async ({ body }) => {
        const account = accounts.byPhone(body.phone);
        // Without an account `checkPassword` still counts the try and gives false, so an unknown
        // number and a wrong password get the same refusal. `!account` merely tells the compiler
        // that there is one below.
        if (!(await checkPassword(account, body.phone, body.password)) || !account) {
          throw new Refusal(401, 'F50_BAD_CREDENTIALS', 'number or password is wrong');
        }
        return record(account, sessions.open(account.userId, body.installationId, body.deviceLabel));
      },
    }),
    endpoint({
      method: 'POST',
      path: '/account/recover-password/verify-sms',
      needs: 'nothing',
      body: z.object({ phone, smsCode: z.string() }),
      answer: z.object({ recoveryTicket: z.string(), expiresInSeconds: z.number() }),
      handle: ({ body }) => {
        sms.check(body.phone, 'recover', body.smsCode, 'F50_RESET_CODE_INVALID');
        if (!accounts.byPhone(body.phone)) {
          throw new Refusal(404, 'F50_PHONE_NOT_REGISTERED', 'this number has no account');
        }
        const recoveryTicket = tickets.issue('recover', body.phone);
        return { recoveryTicket, expiresInSeconds: TICKET_LIFE_SECONDS };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/account/recover-password',
      needs: 'nothing',
      body: z.object({
        phone,
        newPassword: z.string(),
        recoveryTicket: z.string().optional(),
        smsCode: z.string().optional(),
      }),
      answer: nothing,
      handle: async ({ body }) => {
        const proof = { ticket: body.recoveryTicket, smsCode: body.smsCode };
        const prove = () => proveNumber('recover', body.phone, proof, 'F50_RECOVERY_EXPIRED');
        prove();
        const password = await soundPassword(body.newPassword);
        return store.atomically(() => {
          prove()();
          // Looked up here too, since a client that proves the number with the code itself may
          // have skipped the verifying step.
          const account = accounts.byPhone(body.phone);
          if (!account) throw new Refusal(404, 'F50_PHONE_NOT_REGISTERED', 'this number has no account');
          accounts.update(account.userId, { password });
          // Live sessions opened with the old password end as well, and their clients are told
          // that the device was revoked.
          sessions.closeAll(account.userId);
          // Wrong tries at the old password would otherwise still count against a login with the
          // new one.
          limits.forget(`password ${body.phone}`);
          return {};
        });
      },
    }),
    endpoint({
      method: 'GET',
      path: '/account/me',
      needs: 'session',
      answer: sessionRecord.omit({ token: true, accountDeviceSession: true }).extend({ handle: z.string() }),
      handle: ({ caller }) => {
        const account = accounts.get(caller.userId);
        return { ...account, phoneNumberMasked: maskedPhone(account.phone) };
      },
    }),
    endpoint({
      method: 'PATCH',
      path: '/account/me',
      needs: 'session',
      body: z.object(profile).partial(),
      answer: z.object(profile),
      // A key left out stays as it is, while null clears it.
      handle: ({ caller, body }) => accounts.update(caller.userId, body),
    }),
    endpoint({
      method: 'POST',
      path: '/account/password-reauth',
      needs: 'session',
      body: z.object({ password: z.string(), reauthContext: z.enum(['pin-reset', 'card-loss-recover']) }),
      answer: z.object({ passwordReauthProof: z.string() }),
      handle: async ({ caller, body }) => {
        const account = accounts.get(caller.userId);
        if (!(await checkPassword(account, account.phone, body.password))) {
          throw new Refusal(401, 'F40_BAD_CREDENTIALS', 'the password is wrong');
        }
        // Made out to the user, not the phone number, and for one context: a proof for `pin-reset`
        // does not hold for `card-loss-recover`.
        return { passwordReauthProof: tickets.issue(body.reauthContext, caller.userId) };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/account/refresh-token',
      needs: 'session',
      answer: z.object({ token: z.string(), accountDeviceSession: deviceSession }),
      // The token that came with this request stops working, since the session then keeps only the
      // hash of the new one.
      handle: ({ caller }) => sessions.renew(caller),
    }),
    endpoint({
      method: 'POST',
      path: '/account/logout',
      needs: 'session',
      answer: nothing,
      handle: ({ caller }) => {
        sessions.close(caller);
        return {};
      },
    }),
  ];
}
