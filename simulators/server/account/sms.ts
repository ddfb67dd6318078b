import { randomInt } from 'node:crypto';
import type { RateLimits } from '../frame/rate-limit';
import { Refusal } from '../frame/refusal';
import { tokenHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';

export interface SmsMessage {
  phone: string;
  /** Six digits. */
  code: string;
  purpose: string;
}

interface SentCode {
  codeHash: string;
  expiresAt: number;
  wrongTries: number;
}

const SMS_COOLDOWN_SECONDS = 60;
const CODE_LIFE_MS = 10 * 60_000;
const MAX_WRONG_TRIES = 5;
/** More than the cooldown lets through by hand, so that only a program meets it. */
const SEND_LIMIT = { times: 20, withinMs: 10 * 60_000 };

/** SMS codes of every area: the last one sent for a purpose holds. */
export class SmsCodes {
  private readonly codes: Collection<SentCode>;

  constructor(
    store: Store,
    private readonly now: () => number,
    private readonly limits: RateLimits,
    private readonly deliver: (message: SmsMessage) => void,
  ) {
    this.codes = store.collection('sms-codes');
  }

  send(phone: string, purpose: string): { cooldownSeconds: number } {
    this.limits.check(`sms ${phone}`, SEND_LIMIT);
    this.limits.count(`sms ${phone}`);
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    this.codes.put(keyOf(phone, purpose), {
      codeHash: hashOf(phone, purpose, code),
      expiresAt: this.now() + CODE_LIFE_MS,
      wrongTries: 0,
    });
    this.deliver({ phone, code, purpose });
    return { cooldownSeconds: SMS_COOLDOWN_SECONDS };
  }

  /**
   * Refuses with `refusalCode` whatever isn't the right code. It holds until `spend`, so that a request whose
   * answer got lost can be sent again.
   */
  check(phone: string, purpose: string, code: string, refusalCode: string): void {
    const sent = this.codes.get(keyOf(phone, purpose));
    const holds = sent && this.now() < sent.expiresAt && sent.wrongTries < MAX_WRONG_TRIES;
    if (holds && sent.codeHash === hashOf(phone, purpose, code)) return;
    if (holds) this.codes.put(keyOf(phone, purpose), { ...sent, wrongTries: sent.wrongTries + 1 });
    throw new Refusal(422, refusalCode, 'the code is wrong or has expired');
  }

  spend(phone: string, purpose: string): void {
    this.codes.delete(keyOf(phone, purpose));
  }
}

function keyOf(phone: string, purpose: string): string {
  return `${purpose} ${phone}`;
}

function hashOf(phone: string, purpose: string, code: string): string {
  return tokenHash(`${purpose} ${phone} ${code}`);
}
