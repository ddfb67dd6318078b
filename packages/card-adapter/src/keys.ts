/*
 * Offers the calls that work with keys: the card's own keys, whole files encrypted by the driver,
 * and session keys named by slot number. A method checks its arguments if it has any, asks the
 * sensitive gate where one is set, then makes a single raw call and picks the fields it needs.
 * None of them runs a login or presence fence, so whether the card accepts the call is learned
 * from the driver's status.
 */
import {
  checkBytes,
  checkChunk,
  checkDistinctPaths,
  checkFirstUnit,
  checkPath,
  checkSignData,
  checkSlot,
  checkUnitData,
  GM_SM3_CTX_LEN,
} from './checks';
import type { AdapterCore } from './core';

const IMPORTED_KEY_BYTES = 128;
const PUBLIC_KEY_BYTES = 64;
const WRAP_BYTES = 128;

/** The card's own keys. */
export function createKey(core: AdapterCore) {
  return {
    /** Activates the card. */
    async importKey(key: Uint8Array): Promise<void> {
      checkBytes('importKey material', key, IMPORTED_KEY_BYTES);
      await core.runSensitiveGate('importKey');
      // The check above is what makes the fixed `keyLen` true for `key`. As a `cardMutating` call,
      // a lost answer is reported with `stateUnknown`, so the card's status has to be read before
      // another try.
      await core.rawCall({ fn: 'QCRDImportKey', key, keyLen: IMPORTED_KEY_BYTES }, 'cardMutating');
    },

    /** 64 bytes each: X, then Y. */
    async exportPubkeys(): Promise<{ sign: Uint8Array; enc: Uint8Array }> {
      const { pubkeySign, pubkeyEnc } = await core.rawCall({ fn: 'QCRDExportPubkeys' }, 'read');
      return { sign: pubkeySign, enc: pubkeyEnc };
    },

    /** 64 bytes: r, then s. */
    async sm2SignIn(data: Uint8Array): Promise<Uint8Array> {
      checkSignData(data);
      await core.runSensitiveGate('sm2SignIn');
      // Passed as a `read`, so a lost answer carries no `stateUnknown` mark.
      return (await core.rawCall({ fn: 'QCRDSm2SignIn', data }, 'read')).sign;
    },
  };
}

/** Whole files encrypted by the driver. */
export function createEnvelope(core: AdapterCore) {
  return {
    async encryptFile(recipient: Uint8Array, plainPath: string, cipherPath: string): Promise<void> {
      checkBytes('recipientEncPubkey', recipient, PUBLIC_KEY_BYTES);
      checkPath('plainPath', plainPath);
      checkPath('cipherPath', cipherPath);
      // With one path for both, the output could overwrite the input while it is still being read.
      checkDistinctPaths(plainPath, cipherPath);
      await core.runSensitiveGate('encryptFile');
      // The driver gets paths, not contents. After a lost answer the failure says `stateUnknown`,
      // as the output file may or may not be there.
      await core.rawCall({ fn: 'QCRDEvEncFile_FPGA', pke: recipient, plainPath, cipherPath }, 'envelope');
    },

    // The source comes first here as in `encryptFile`, so the two paths change places. Swapped
    // arguments would pass the checks, since both are plain strings.
    async decryptFile(cipherPath: string, plainPath: string): Promise<void> {
      checkPath('cipherPath', cipherPath);
      checkPath('plainPath', plainPath);
      checkDistinctPaths(plainPath, cipherPath);
      await core.runSensitiveGate('decryptFile');
      await core.rawCall({ fn: 'QCRDEvDecFile_FPGA', cipherPath, plainPath }, 'envelope');
    },
  };
}

/** Session keys in the card's slots, and what the card computes with them. */
export function createGm(core: AdapterCore) {
  return {
    // The result holds no plain key: later calls name it by its slot, until `destroySessionKey` is
    // called for that slot.
    async generateSessionKey(recipient: Uint8Array): Promise<{ slot: number; wrap: Uint8Array }> {
      checkBytes('recipientEncPubkey', recipient, PUBLIC_KEY_BYTES);
      await core.runSensitiveGate('gmSessionKey');
      const { slot, wrap } = await core.rawCall({ fn: 'QCRDGmGenSessionKey', pke: recipient }, 'read');
      return { slot, wrap };
    },

    async importSessionKey(wrap: Uint8Array): Promise<{ slot: number }> {
      checkBytes('wrap', wrap, WRAP_BYTES);
      await core.runSensitiveGate('gmSessionKey');
      const { slot } = await core.rawCall({ fn: 'QCRDGmImportSessionKey', wrap }, 'read');
      return { slot };
    },

    // Takes any object with a `slot`, so the result of generating or importing can be passed as it
    // is. It doesn't ask the gate, so a refusal there can't keep a key in its slot.
    async destroySessionKey({ slot }: { slot: number }): Promise<void> {
      checkSlot(slot);
      await core.rawCall({ fn: 'QCRDGmDestroySessionKey', slot }, 'read');
    },

    /** Whole 4096-byte units; unit i of the data is number `firstUnit` + i. */
    async xtsUnits(
      { slot }: { slot: number },
      firstUnit: number,
      data: Uint8Array,
      encrypt: boolean,
    ): Promise<Uint8Array> {
      // With `firstUnit` 10, 12288 bytes are units 10, 11 and 12. Decryption must use the same
      // numbers as encryption, because XTS mixes the unit's number into its result.
      checkSlot(slot);
      checkFirstUnit(firstUnit);
      checkUnitData(data);
      await core.runSensitiveGate('gmCrypt');
      return (await core.rawCall({ fn: 'QCRDGmXtsUnits', slot, firstUnit, data, encrypt }, 'read')).data;
    },

    // The hash state travels through the caller: this gives the first context, each update takes
    // the latest one and returns the next, and `sm3Final` turns the last into the hash. The
    // adapter keeps none of it between calls.
    async sm3Init(): Promise<Uint8Array> {
      return (await core.rawCall({ fn: 'QCRDGmSm3Init' }, 'read')).ctx;
    },

    // A chunk may be empty but not above 4 MiB, so 10 MiB take three updates, of 4, 4 and 2 MiB,
    // in order. Going on from an older context would leave out the chunks added since.
    async sm3Update(ctx: Uint8Array, data: Uint8Array): Promise<Uint8Array> {
      checkBytes('ctx', ctx, GM_SM3_CTX_LEN);
      checkChunk(data);
      return (await core.rawCall({ fn: 'QCRDGmSm3Update', ctx, data }, 'read')).ctx;
    },

    async sm3Final(ctx: Uint8Array): Promise<Uint8Array> {
      checkBytes('ctx', ctx, GM_SM3_CTX_LEN);
      return (await core.rawCall({ fn: 'QCRDGmSm3Final', ctx }, 'read')).hash;
    },

    algAbility: () => core.rawCall({ fn: 'QCRDGmGetAlgAbility' }, 'read'),
  };
}
