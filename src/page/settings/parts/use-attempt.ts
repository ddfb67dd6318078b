import type { TextKey } from '@corvel/i18n';
import { useState } from 'react';
import { useCountdown } from '../../lib/use-countdown';

type Refusal<Reason> = { ok: false; reason: Reason | 'failed' };

const FAILED = { ok: false, reason: 'failed' } as const;
const USUAL_COOLDOWN_SEC = 60;

export interface SmsCodeControl {
  sending: boolean;
  /** Seconds before another code may be asked for. */
  cooldown: number;
  onGetCode: () => void;
}

export interface Attempt<Reason> {
  busy: boolean;
  error: TextKey | undefined;
  clearError: () => void;
  /** Gives the answer of a request that succeeded; a refusal becomes `error`. */
  run: <Done extends { ok: true }>(request: () => Promise<Done | Refusal<Reason>>) => Promise<Done | null>;
  sms: (request: () => Promise<{ ok: true; cooldownSec: number } | Refusal<Reason>>) => SmsCodeControl;
}

/** The requests of one flow and why the last of them failed. A rejected call counts as "failed". */
export function useAttempt<Reason extends string>(
  errorKeys: Readonly<Record<Reason | 'failed', TextKey>>,
): Attempt<Reason> {
  const [busy, setBusy] = useState(false);
  const [sending, setSending] = useState(false);
  const [cooldown, setCooldown] = useCountdown();
  const [error, setError] = useState<TextKey>();

  async function send<Done extends { ok: true }>(
    request: () => Promise<Done | Refusal<Reason>>,
    setRunning: (running: boolean) => void,
  ): Promise<Done | null> {
    setRunning(true);
    setError(undefined);
    const answer = await request().catch(() => FAILED);
    setRunning(false);
    if (answer.ok) return answer;
    setError(errorKeys[answer.reason]);
    return null;
  }

  return {
    busy,
    error,
    clearError: () => setError(undefined),
    run: async (request) => (busy ? null : send(request, setBusy)),
    sms: (request) => ({
      sending,
      cooldown,
      // One at a time: a second code would void the one that comes first.
      async onGetCode() {
        if (sending) return;
        const sent = await send<{ ok: true; cooldownSec: number }>(request, setSending);
        if (sent) setCooldown(sent.cooldownSec || USUAL_COOLDOWN_SEC);
      },
    }),
  };
}
