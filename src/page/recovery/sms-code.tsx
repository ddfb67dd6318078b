import { lookup, type TextKey } from '@corvel/i18n';
import { type ChangeEvent, useRef, useState } from 'react';
import { RECOVERY_SMS_CODE_RE, type RecoverySmsResult } from '#shared/recovery';
import { Button, OutlineInput } from '../kit';
import { useCountdown } from '../lib/use-countdown';

const RESEND_SECONDS = 60;

/** The code that proves the account's phone number, for an application and for a card's arrival. */
export function useSmsCode(request: () => Promise<RecoverySmsResult>) {
  const [code, setCode] = useState('');
  const [countdown, setCountdown] = useCountdown();
  const [note, setNote] = useState<TextKey>();
  const [sending, setSending] = useState(false);

  async function send() {
    setSending(true);
    const answer = await request().catch(() => ({ ok: false, reason: 'unknown' }) as const);
    setSending(false);
    const sent = answer.ok || answer.reason === 'rate-limited';
    setNote(sent ? 'datarecovery.sms-sent' : 'datarecovery.sms-unknown');
    // A message that may be on its way is waited for, too.
    if (sent || answer.reason === 'unknown') setCountdown(RESEND_SECONDS);
  }

  return { code, setCode, isWellFormed: RECOVERY_SMS_CODE_RE.test(code), countdown, note, sending, send };
}

interface SmsCodeFieldProps {
  sms: ReturnType<typeof useSmsCode>;
  /** Shown in place of the note about the message. */
  error?: TextKey | undefined;
  /** The code is being checked. */
  busy?: boolean;
  testId: string;
  sendTestId: string;
}

export function SmsCodeField({ sms, error, busy = false, testId, sendTestId }: SmsCodeFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const helper = error ?? sms.note;
  const keepDigits = (text: string) => sms.setCode(text.replace(/[^0-9]/g, ''));

  /** What an input method is still composing must stay as it is. */
  function change({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
    if ((nativeEvent as InputEvent).isComposing) sms.setCode(target.value);
    else keepDigits(target.value);
  }

  function send() {
    // The button can't keep the focus while it counts, and the code comes next.
    input.current?.focus();
    void sms.send();
  }

  return (
    <OutlineInput
      ref={input}
      label={lookup('datarecovery.code')}
      placeholder={lookup('auth.register.placeholder.sms-code')}
      inputMode="numeric"
      autoComplete="one-time-code"
      maxLength={8}
      value={sms.code}
      readOnly={busy}
      error={error !== undefined}
      helperText={helper && <span role={error ? 'alert' : 'status'}>{lookup(helper)}</span>}
      onChange={change}
      onCompositionEnd={(event) => keepDigits(event.currentTarget.value)}
      data-testid={testId}
      rightIcon={
        <Button
          size="sm"
          className="cvl-auth-form__send"
          loading={sms.sending}
          disabled={sms.countdown > 0 || busy}
          onClick={send}
          data-testid={sendTestId}
        >
          {sms.countdown > 0
            ? lookup('datarecovery.resend', { n: sms.countdown })
            : lookup('datarecovery.get-code')}
        </Button>
      }
    />
  );
}
