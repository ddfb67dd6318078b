import { asciiHexLowercase } from '../frame/encodings';
import { type CardChangingOptions, WorkflowFrame } from '../frame/workflow-frame';
import { F44_DEFAULT_CODE, F44Error, facadeOf, type MacRefusalCode } from './f44-error';

type MacAnswer = { ok: true } | { ok: false; code: MacRefusalCode };

/** The three operations on the card's list of computers need a login. */
export interface F44CardPort {
  bindCurrentMac(): Promise<MacAnswer>;
  unbindMac(mac: Uint8Array): Promise<MacAnswer>;
  queryBindedMac(): Promise<{
    /** 0 when this computer isn't among them. */
    currentMacIndexOneBased: number;
    boundCount: number;
    remainingCount: number;
    macs: readonly Uint8Array[];
  }>;
  sealPcMacForMain(computer: { cardPcBindingId: string; pcMac: Uint8Array }): Promise<string>;
  unsealPcMac(sealed: string): Promise<{ pcMac: Uint8Array }>;
  signCardSig(data: Uint8Array): Promise<Uint8Array>;
}

/** A computer of a card, as the server lists it. */
export type ServerPcBinding = {
  cardPcBindingId: string;
  /** "active" while the binding lives. */
  bindingStatus: string;
  bindingEpoch: number;
  /** The computer's address, sealed to the card. */
  encryptedPcMacForMain: string;
  pcMacMasked: string;
  deviceLabel?: string;
  accountDeviceId?: string;
  boundAt?: unknown;
};

export const isActive = (row: ServerPcBinding): boolean => row.bindingStatus === 'active';

/** The first and the last byte of an address. */
export function maskMac(mac: Uint8Array): string {
  if (mac.length < 6) return '**';
  return `${asciiHexLowercase(mac.subarray(0, 1))}:**:**:${asciiHexLowercase(mac.subarray(5, 6))}`;
}

export function macEqual(one: Uint8Array, other: Uint8Array): boolean {
  return Buffer.compare(one, other) === 0;
}

/** Reads the two lists of a card's computers, the card's own and the server's. */
export class PcBindingSteps {
  readonly frame: WorkflowFrame;
  readonly card: F44CardPort;

  constructor(options: CardChangingOptions & { card: F44CardPort }) {
    const bindingRevoked = (status: number) =>
      new F44Error('F44_CARD_PC_BINDING_REVOKED', status, 'pc binding revoked');
    this.frame = new WorkflowFrame(
      { prefix: 'F44', ErrorClass: F44Error, translate: facadeOf, bindingRevoked },
      options,
    );
    this.card = options.card;
  }

  async fetchServerBindings(cardId: string): Promise<ServerPcBinding[]> {
    const request = { method: 'GET', path: '/pc-bindings', query: { cardId } };
    const reply = await this.frame.ask('pc-binding-owner-readonly', request, F44_DEFAULT_CODE);
    return reply.list('bindings').map((row) => ({
      cardPcBindingId: row.text('cardPcBindingId'),
      bindingStatus: row.text('bindingStatus'),
      bindingEpoch: row.number('bindingEpoch'),
      encryptedPcMacForMain: row.text('encryptedPcMacForMain'),
      pcMacMasked: row.text('pcMacMasked'),
      deviceLabel: row.optionalText('deviceLabel'),
      accountDeviceId: row.optionalText('accountDeviceId'),
      boundAt: row.fields.boundAt,
    }));
  }

  async currentLocalMac(): Promise<{ mac: Uint8Array; indexOneBased: number } | null> {
    const { currentMacIndexOneBased: indexOneBased, macs } = await this.card.queryBindedMac();
    const mac = macs[indexOneBased - 1];
    return mac ? { mac, indexOneBased } : null;
  }

  /** The server's row of the computer with that address. Needs a card that can unseal, once there is any row. */
  async serverBindingOf(cardId: string, mac: Uint8Array): Promise<ServerPcBinding | null> {
    for (const row of await this.fetchServerBindings(cardId)) {
      if (macEqual((await this.card.unsealPcMac(row.encryptedPcMacForMain)).pcMac, mac)) return row;
    }
    return null;
  }

  async joinCurrentServerBinding(cardId: string): Promise<ServerPcBinding | null> {
    const local = await this.currentLocalMac();
    return local && this.serverBindingOf(cardId, local.mac);
  }

  /** The card's refusal; none when it has forgotten the address, or never knew it. */
  async forgetMac(mac: Uint8Array): Promise<MacRefusalCode | null> {
    const answer = await this.card.unbindMac(mac);
    return answer.ok || answer.code === 'MAC_NOT_BIND' ? null : answer.code;
  }
}
