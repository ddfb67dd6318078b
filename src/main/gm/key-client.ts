import { API_VERSION_PREFIX, isCount, isToken, recordOf, type ServerApiReason } from '@corvel/contract';
import { ServerApiClient, type ServerApiResult } from '../server-api/server-api-client';

/** What a key protects. */
export type KeyPurpose =
  | 'asset-lib'
  | 'asset'
  | 'cloud-name'
  | 'cloud-file'
  | 'conv-text'
  | 'conv-file'
  | 'remark';

/** The service's key to which new keys are wrapped, so that a replacement card can get them. */
export interface RecoveryKey {
  epoch: number;
  /** 64 bytes: X, then Y. */
  publicKey: Uint8Array;
}

/** A key as one card can load it. */
export interface KeyWrap {
  keyId: string;
  cardKeyEpoch: number;
  /** 128 bytes. */
  wrap: Uint8Array;
}

export interface KeyRegistration {
  keyId: string;
  purpose: KeyPurpose;
  /** Names the object or store that the key protects. */
  objectRef: string;
  /** For a key that the other person's card gets too. */
  conversationId?: string;
  /** Epoch of the recovery key to which `wrapR` is wrapped. */
  rEpoch: number;
  wrapR: Uint8Array;
}

/** The server's registry of keys, none of which it can read. */
export class KeyClient extends ServerApiClient {
  recoveryKey(): Promise<ServerApiResult<RecoveryKey>> {
    return this.call('GET', `${API_VERSION_PREFIX}/recovery-key`, null, false, (json) => {
      const { epoch, publicKey } = recordOf(json);
      if (!isCount(epoch)) throw new Error('bad recovery key');
      return { epoch, publicKey: bytesOf('publicKey', publicKey, 64) };
    });
  }

  /** Gives the key as the card in use can load it. */
  register({ wrapR, conversationId, ...key }: KeyRegistration): Promise<ServerApiResult<KeyWrap>> {
    const body = {
      ...key,
      conversationId: conversationId ?? null,
      wrapR: Buffer.from(wrapR).toString('base64url'),
    };
    return this.call('POST', `${API_VERSION_PREFIX}/keys`, body, false, keyWrapOf);
  }

  wrap(keyId: string): Promise<ServerApiResult<KeyWrap>> {
    const path = `${API_VERSION_PREFIX}/keys/${encodeURIComponent(keyId)}/wrap`;
    return this.call('GET', path, null, false, keyWrapOf);
  }

  /**
   * A store whose key is "not-found" is given up for good, so only the registry itself may say that: a 404 can also
   * come from something in between.
   */
  protected override reasonOf(status: number, code: unknown): ServerApiReason {
    const reason = super.reasonOf(status, code);
    return reason === 'not-found' && code !== 'KEY_NOT_FOUND' ? 'failed' : reason;
  }
}

function keyWrapOf(json: unknown): KeyWrap {
  const { keyId, cardKeyEpoch, wrap } = recordOf(json);
  if (!isToken(keyId) || !isCount(cardKeyEpoch)) throw new Error('bad key wrap');
  return { keyId, cardKeyEpoch, wrap: bytesOf('wrap', wrap, 128) };
}

function bytesOf(name: string, text: unknown, length: number): Uint8Array {
  const bytes = typeof text === 'string' ? new Uint8Array(Buffer.from(text, 'base64url')) : null;
  if (bytes?.length !== length) throw new Error(`bad ${name}`);
  return bytes;
}
