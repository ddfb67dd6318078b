import type { BoundComputers, CardAdapterErrorCode } from '@corvel/card-adapter';
import { type CardAccessor, cardError, requireCard } from './card-access';

/** Refusals that the workflow decides on; every other failure is thrown. */
export const BUSINESS_CODES = [
  'NO_MAC_SPACE',
  'MAC_HAS_BIND',
  'GET_MAC_ERR',
  'MAC_NOT_BIND',
  'CARD_NOT_LOGIN',
  'CARD_NOT_EXIST',
  'ADAPTER_CARD_CHANGED',
] as const satisfies readonly CardAdapterErrorCode[];

export type MacBusinessCode = (typeof BUSINESS_CODES)[number];
export type MacResult = { ok: true } | { ok: false; code: MacBusinessCode };

/** The card as the workflow sees it that binds computers to a card. */
export class CardAdapterF44MacPort {
  constructor(private readonly getCard: CardAccessor) {}

  async bindCurrentMac(): Promise<MacResult> {
    const { mac } = requireCard(this.getCard);
    return asResult(() => mac.bindCurrentMac());
  }

  async unbindMac(address: Uint8Array): Promise<MacResult> {
    const { mac } = requireCard(this.getCard);
    return asResult(() => mac.unbindMac(address));
  }

  async queryBindedMac(): Promise<BoundComputers> {
    return requireCard(this.getCard).mac.queryBindedMac();
  }

  async signCardSig(data: Uint8Array): Promise<Uint8Array> {
    return requireCard(this.getCard).key.sm2SignIn(data);
  }

  /** Encrypts a computer's address to the card, for the service to keep without reading it. */
  async sealPcMacForMain(computer: { cardPcBindingId: string; pcMac: Uint8Array }): Promise<string> {
    const { enc } = await requireCard(this.getCard).key.exportPubkeys();
    // Only setup comes here, and loading the curve would slow down every start.
    const { sm2Encrypt } = await import('@corvel/gm-crypto');
    return Buffer.from(sm2Encrypt(enc, encodeSealPayload(computer))).toString('base64url');
  }

  async unsealPcMac(_ciphertext: string): Promise<never> {
    throw new Error('F44_UNSEAL_UNAVAILABLE: 卡内 SM2 解密原语未由 native adapter 提供（ADR-031 carry）');
  }
}

async function asResult(operation: () => Promise<void>): Promise<MacResult> {
  try {
    await operation();
    return { ok: true };
  } catch (error) {
    const code = BUSINESS_CODES.find((known) => known === cardError(error).code);
    if (code === undefined) throw error;
    return { ok: false, code };
  }
}

export function encodeSealPayload({
  cardPcBindingId,
  pcMac,
}: {
  cardPcBindingId: string;
  pcMac: Uint8Array;
}): Uint8Array {
  const mac = Buffer.from(pcMac).toString('base64url');
  return new TextEncoder().encode(JSON.stringify({ id: cardPcBindingId, mac }));
}
