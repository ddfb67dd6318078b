/*
 * Takes a computer off a card and off the server's list, be it the computer at hand or another
 * one. The one at hand is found by its address on the card and matched with the server's row,
 * which is revoked once the card has forgotten the address. Another one is reached through a
 * random handle from `issueHandle`, passed to `requestSmsCode` and then to `unbindOther`. Handles
 * live in the instance's memory, so the same `PcUnbinding` must issue and resolve them.
 */
import { randomUUID } from 'node:crypto';
import { XCARDSIG_HEADERS } from '@corvel/contract';
import type { AuthedRequest } from '../frame/call-authed';
import { base64url, fieldsToSign } from '../frame/encodings';
import { pathWith } from '../frame/workflow-frame';
import { cardRefusal, F44_DEFAULT_CODE, F44Error } from './f44-error';
import type { PcBindingSteps, ServerPcBinding } from './pc-binding-steps';

export const F44_REVOKE_OTHER_SIG_DOMAIN = 'blz:i51:uvdefw-klzwo-kzge-mna:n3';

const MUTATING = 'pc-binding-owner-mutating';

export interface PcUnbound {
  cardId: string;
  ok: true;
  /** The card has forgotten the computer; the server may still list it. */
  pendingServerRevoke?: true;
}

/** What stands behind a handle: another computer's full address never leaves the client. */
interface PcBindingCapability {
  handle: string;
  cardId: string;
  targetCardPcBindingId: string;
  targetBindingEpoch: number;
  targetMac: Uint8Array;
  expiresAt: number;
  used: boolean;
}

interface RevokeOther {
  phase: 'authorize' | 'commit';
  accountDeviceId: string;
  cardId: string;
  targetCardPcBindingId: string;
}

/**
 * The phase is among the signed fields, so authorize and commit each need a signature of their
 * own. The order of the fields is part of what is signed.
 */
export function buildRevokeOtherCardSigData(step: RevokeOther): Uint8Array {
  const { phase, accountDeviceId, cardId, targetCardPcBindingId } = step;
  return fieldsToSign([F44_REVOKE_OTHER_SIG_DOMAIN, phase, accountDeviceId, cardId, targetCardPcBindingId]);
}

/** Ends a computer's binding, always on the card first: that holds at once, whatever the server does. */
export class PcUnbinding {
  private readonly handles = new Map<string, PcBindingCapability>();

  constructor(
    private readonly steps: PcBindingSteps,
    private readonly handleTtlMs = 2 * 60_000,
  ) {}

  async unbindCurrent(cardId: string): Promise<PcUnbound> {
    const mac = await this.requireOwnMac(cardId);
    // Matched while the card still knows the address: a missing row or a failed lookup ends it
    // here, before the card has changed.
    const row = await this.steps.serverBindingOf(cardId, mac);
    if (!row) throw new F44Error('F44_NOT_BOUND', 0, 'no server binding for current PC');
    await this.unbindOnCard('unbindMac', mac);
    return unbound(cardId, await this.revoke(row));
  }

  async unbindCurrentLocalFirst(cardId: string): Promise<PcUnbound> {
    const mac = await this.requireOwnMac(cardId);
    // A failed lookup counts as no row, so the card forgets the computer even with the server out
    // of reach. The revocation is then skipped and the result is pending, as it is when `revoke`
    // throws or gets a status other than 200.
    const row = await this.steps.serverBindingOf(cardId, mac).catch(() => null);
    await this.unbindOnCard('unbindMac', mac);
    return unbound(cardId, row !== null && (await this.revoke(row).catch(() => false)));
  }

  issueHandle(cardId: string, row: ServerPcBinding, targetMac: Uint8Array): string {
    const handle = randomUUID();
    this.handles.set(handle, {
      handle,
      cardId,
      targetCardPcBindingId: row.cardPcBindingId,
      targetBindingEpoch: row.bindingEpoch,
      targetMac,
      expiresAt: this.steps.frame.nowMs() + this.handleTtlMs,
      used: false,
    });
    return handle;
  }

  async requestSmsCode(cardId: string, handle: string): Promise<{ cooldownSec: number }> {
    // Looks the handle up without using it up or prolonging it; `unbindOther` needs it afterwards.
    const { targetCardPcBindingId } = this.resolveHandle(cardId, handle);
    const path = pathWith`/pc-bindings/${targetCardPcBindingId}/revoke-other/sms-code`;
    const reply = await this.steps.frame.ask(
      MUTATING,
      { method: 'POST', path, body: { cardId } },
      F44_DEFAULT_CODE,
    );
    return { cooldownSec: reply.cooldownSec() };
  }

  async unbindOther(cardId: string, handle: string, smsCode: string): Promise<PcUnbound> {
    const { frame } = this.steps;
    frame.assertLossAllowed(cardId);
    const target = this.resolveHandle(cardId, handle);
    const { accountDeviceId } = frame.requireSession();
    const revocation = { accountDeviceId, cardId, targetCardPcBindingId: target.targetCardPcBindingId };
    // The server's leave comes before the card's change: if authorize is refused, `ask` throws and
    // the card keeps the computer. Commit then sends the permit from this reply in place of the
    // SMS code.
    const authorize = await this.signRevokeOther({ ...revocation, phase: 'authorize' }, { cardId, smsCode });
    const revokeOtherPermit = (await frame.ask(MUTATING, authorize, F44_DEFAULT_CODE)).text(
      'revokeOtherPermit',
    );
    await this.unbindOnCard('unbindMac(target)', target.targetMac);
    const commit = await this.signRevokeOther(
      { ...revocation, phase: 'commit' },
      { cardId, revokeOtherPermit },
    );
    const { status } = await frame.call(MUTATING, commit);
    // Reached with any status of the commit. If the call throws instead, the handle stays good
    // until it expires, and on another try a card that has already forgotten the address counts as
    // done.
    target.used = true;
    return unbound(cardId, status === 200);
  }

  private resolveHandle(cardId: string, handle: string): PcBindingCapability {
    const target = this.handles.get(handle);
    // Unknown, foreign, used and expired handles get the same error. The last millisecond still
    // counts: issued at 1,000 with the default 120,000, a handle is good at 121,000 and refused at
    // 121,001.
    if (target?.cardId === cardId && !target.used && this.steps.frame.nowMs() <= target.expiresAt)
      return target;
    throw new F44Error('F44_NOT_BOUND', 0, 'invalid/expired target binding handle');
  }

  /** The request of that step, with the card's bare signature. */
  private async signRevokeOther(step: RevokeOther, body: object): Promise<AuthedRequest> {
    const signature = await this.steps.card.signCardSig(buildRevokeOtherCardSigData(step));
    const path = pathWith`/pc-bindings/${step.targetCardPcBindingId}/revoke-other/${step.phase}`;
    return { method: 'POST', path, headers: { [XCARDSIG_HEADERS.cardSig]: base64url(signature) }, body };
  }

  private async requireOwnMac(cardId: string): Promise<Uint8Array> {
    this.steps.frame.assertLossAllowed(cardId);
    const local = await this.steps.currentLocalMac();
    if (!local) throw new F44Error('F44_NOT_BOUND', 0, 'no current PC MAC bound');
    return local.mac;
  }

  private async unbindOnCard(step: string, mac: Uint8Array): Promise<void> {
    const refusal = await this.steps.forgetMac(mac);
    if (refusal) throw cardRefusal(step, refusal);
  }

  private async revoke({ cardPcBindingId, bindingEpoch }: ServerPcBinding): Promise<boolean> {
    const { status } = await this.steps.frame.call('card-scoped', {
      method: 'POST',
      path: pathWith`/pc-bindings/${cardPcBindingId}/revoke`,
      headers: {
        [XCARDSIG_HEADERS.cardPcBindingId]: cardPcBindingId,
        [XCARDSIG_HEADERS.bindingEpoch]: String(bindingEpoch),
      },
      body: { reason: 'unbind-current-pc' },
    });
    return status === 200;
  }
}

function unbound(cardId: string, revoked: boolean): PcUnbound {
  return revoked ? { cardId, ok: true } : { cardId, ok: true, pendingServerRevoke: true };
}
