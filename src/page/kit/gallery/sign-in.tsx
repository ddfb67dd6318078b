import { useMemo, useState } from 'react';
import type { AccountActionResult, AccountFailureReason } from '#shared/account';
import type { CvlClient } from '#shared/cvl-client';
import { AuthPage } from '../../auth';
import { Button } from '..';
import { Show } from './show';

/**
 * satisfies checks that each entry is a known reason, but not that every reason is listed.
 */
const ANSWERS = [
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
] as const satisfies readonly ('ok' | AccountFailureReason)[];
type Answer = (typeof ANSWERS)[number];

/** Answers every request after a moment, the way that was chosen last. */
function accountStandIn(answer: () => Answer): Pick<CvlClient, 'account'> {
  const reply = async <Extra,>(extra: Extra): Promise<AccountActionResult<Extra>> => {
    await new Promise((resolve) => setTimeout(resolve, 600));
    // Read after the wait, so a choice made while a request is under way still decides its result.
    const reason = answer();
    return reason === 'ok' ? { ok: true, ...extra } : { ok: false, reason };
  };
  // Both state requests skip the delay and the chosen answer: the account is always signed out,
  // with the same notice.
  const state = async () =>
    ({ authState: 'Unauthenticated', maskedPhone: null, notice: 'remember-expired' }) as const;
  return {
    account: {
      state,
      validate: state,
      login: () => reply({}),
      logout: () => reply({}),
      sendRegisterSms: () => reply({ cooldownSeconds: 60 }),
      verifyRegisterSms: () => reply({ expiresInSeconds: 600 }),
      register: () => reply({}),
      sendRecoverSms: () => reply({ cooldownSeconds: 60 }),
      verifyRecoverSms: () => reply({ expiresInSeconds: 600 }),
      resetPassword: () => reply({}),
    },
  };
}

/** Shown only when asked for: the screens take the focus. */
export function SignInSection() {
  const [answer, setAnswer] = useState<Answer | null>(null);
  // Made once, so AuthPage gets the same dependencies however often the answer changes. The
  // closure reads a property of chosen; had it captured the state value, it would keep the first
  // one.
  const deps = useMemo(() => {
    const chosen = { answer: 'ok' as Answer };
    return { chosen, intentDeps: { bridge: accountStandIn(() => chosen.answer) } };
  }, []);
  return (
    <>
      <Show name="what the server answers next">
        {ANSWERS.map((name) => (
          <Button
            key={name}
            size="sm"
            variant={name === answer ? 'filled' : 'soft'}
            onClick={() => {
              deps.chosen.answer = name;
              setAnswer(name);
            }}
          >
            {name}
          </Button>
        ))}
      </Show>
      {answer && (
        <div className="gallery-auth-card">
          <AuthPage intentDeps={deps.intentDeps} />
        </div>
      )}
    </>
  );
}
