/*
 * Binds and unbinds computers on the card and lists those already bound. Each operation passes the
 * login fence, so it needs a PIN verified for the card inserted now; the two that change the card
 * ask the sensitive gate first. The driver gives the list as one run of bytes, which is cut into
 * addresses here.
 */
import { checkBytes } from './checks';
import type { AdapterCore } from './core';

const MAC_BYTES = 6;

export interface BoundComputers {
  /** This computer's place in `macs`, from 1; 0 when it is not bound. */
  currentMacIndexOneBased: number;
  boundCount: number;
  remainingCount: number;
  macs: Uint8Array[];
}

/** The computers bound to the card, each known by its MAC address. */
export function createMac(core: AdapterCore) {
  return {
    async bindCurrentMac(): Promise<void> {
      // The gate may take its time, so the fence comes after it: a card swapped meanwhile is
      // noticed before the call.
      await core.runSensitiveGate('bindCurrentMac');
      await core.ensureLoginFence();
      await core.rawCall({ fn: 'QCRDBindCurMac' }, 'cardMutating');
    },

    async unbindMac(mac: Uint8Array): Promise<void> {
      checkBytes('mac', mac, MAC_BYTES);
      await core.runSensitiveGate('unbindMac');
      await core.ensureLoginFence();
      await core.rawCall({ fn: 'QCRDUnbindMac', mac }, 'cardMutating');
    },

    async queryBindedMac(): Promise<BoundComputers> {
      await core.ensureLoginFence();
      const found = await core.rawCall({ fn: 'QCRDQueryBindedMac' }, 'read');
      return {
        currentMacIndexOneBased: found.curMacIndexOneBased,
        boundCount: found.hasBindedCnt,
        remainingCount: found.leftBindedCnt,
        macs: splitMacs(found.bindedMac, found.hasBindedCnt),
      };
    },
  };
}

function splitMacs(bytes: Uint8Array, count: number): Uint8Array[] {
  // With a count of 2, bytes 0 to 5 and 6 to 11 become the two entries; a count of zero or less
  // gives an empty list.
  return Array.from({ length: Math.max(0, count) }, (_, i) =>
    bytes.slice(i * MAC_BYTES, (i + 1) * MAC_BYTES),
  );
}
