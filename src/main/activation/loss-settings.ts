/*
 * Lets the account report its card lost and have it back with a text message code and a password.
 * No state is kept here: each call first asks for the account's card, then for whatever else it
 * needs to know of it. Inside, the actions may throw; the returned methods turn every rejection
 * into a result or "unknown".
 */
import type { CardLossClient } from '@corvel/client-workflows';
import type { CardLossView, LossResult, LossSmsResult } from '#shared/settings';
import type { CardSettings } from './activation-host';
import { lossFailure } from './settings-failures';

export interface LossSettingsDeps {
  loss: Pick<CardLossClient, 'isLost' | 'reportLost' | 'requestRecoverSmsCode' | 'recover'>;
  /** The account's card, wherever it is. Fails when nobody is signed in. */
  boundCardId(): Promise<string | null>;
  /** The service's id of the inserted card. */
  presentCardId(): Promise<string | null>;
  passwordProof(password: string): Promise<string>;
}

/**
 * Only "none" comes without a card id, so checking the kind is enough to use the id.
 */
type Whereabouts = { kind: 'none' } | { kind: 'lost' | 'present' | 'reportable'; cardId: string };

const NOT_READY = { ok: false, reason: 'not-ready' } as const;

/** Reporting the account's card lost, and having it back. The service alone remembers how that stands. */
export function lossSettings({
  loss,
  boundCardId,
  presentCardId,
  passwordProof,
}: LossSettingsDeps): Pick<
  CardSettings,
  'lossState' | 'lossReport' | 'lossRecoverSms' | 'lossRecover' | 'accountCard'
> {
  async function whereabouts(): Promise<Whereabouts> {
    const cardId = await boundCardId();
    if (cardId === null) return { kind: 'none' };
    // Loss comes before presence: a lost card that is inserted still counts as "lost".
    if (await loss.isLost(cardId)) return { kind: 'lost', cardId };
    // A failed reading becomes null, which can't equal the card id here, so the card stays
    // "reportable" when the reader gives no answer.
    const present = (await presentCardId().catch(() => null)) === cardId;
    return { kind: present ? 'present' : 'reportable', cardId };
  }

  async function report(): Promise<LossResult> {
    // Looked up anew at the moment of reporting, so a card inserted or reported since the last
    // view is noticed.
    const card = await whereabouts();
    if (card.kind === 'lost') return { ok: false, reason: 'already-lost' };
    // Covers both "none" and "present": a card that is in the reader can't be reported lost.
    if (card.kind !== 'reportable') return NOT_READY;
    await loss.reportLost(card.cardId);
    return { ok: true };
  }

  async function sendSms(): Promise<LossSmsResult> {
    const cardId = await boundCardId();
    // A code is requested only for a card that is lost at this moment.
    if (cardId === null || !(await loss.isLost(cardId))) return NOT_READY;
    return { ok: true, cooldownSec: (await loss.requestRecoverSmsCode(cardId)).cooldownSec };
  }

  async function recover(smsCode: string, password: string): Promise<LossResult> {
    const cardId = await boundCardId();
    if (cardId === null) return NOT_READY;
    // The proof is awaited before recover is called, so if it fails, the service gets no recovery
    // request.
    await loss.recover(cardId, smsCode, await passwordProof(password));
    return { ok: true };
  }

  return {
    lossState: () =>
      whereabouts().then(
        ({ kind }): CardLossView => ({ kind }),
        () => ({ kind: 'unknown' }),
      ),
    lossReport: () => report().catch(lossFailure),
    lossRecoverSms: () => sendSms().catch(lossFailure),
    lossRecover: (smsCode, password) => recover(smsCode, password).catch(lossFailure),
    // Says only whether the account has a card; one that is reported lost still counts as "bound".
    accountCard: () =>
      boundCardId().then(
        (cardId) => (cardId === null ? 'none' : 'bound'),
        () => 'unknown',
      ),
  };
}
