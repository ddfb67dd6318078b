/*
 * Makes a sign-in scene for each scripted reply, and two more for a slow answer and for a notice.
 * `answering` fills in whatever a script leaves out.
 */
import { type AccountScript, accountAnswers } from '../../auth/account-answers';
import type { Scene, Section } from '../section';

const REPLIES: readonly AccountScript['reply'][] = [
  'ok',
  'bad-credentials',
  'code-invalid',
  'phone-taken',
  'phone-not-registered',
  'verification-expired',
  'weak-password',
  'rate-limited',
  'network',
  'unknown',
  'failed',
];

const answering = (script: Partial<AccountScript>): Scene => ({
  answers: accountAnswers({ reply: 'ok', delayMs: 600, ...script }),
});

/**
 * `slow` overrides the 600 ms and leaves 15 seconds to look at the waiting state.
 */
export const section: Section = {
  title: 'Sign-in screens',
  scenes: {
    ...Object.fromEntries(REPLIES.map((reply) => [reply, answering({ reply })])),
    slow: answering({ reply: 'unknown', delayMs: 15_000 }),
    'remember-expired': answering({ notice: 'remember-expired' }),
  },
};
