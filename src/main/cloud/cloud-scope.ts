import type { GmKeyring } from '../gm/key-service';
import type { SealedFile } from '../transfer/sealed-file';
import type { SourceStamp } from '../user-files/source-stamp';
import { AbandonedUploads } from './abandoned-uploads';
import { CloudNames, type NameKeyClient } from './cloud-names';

/** A stored file, as far as reading it takes. */
export interface CloudFile {
  nodeId: string;
  keyId: string;
  plainSize: number;
}

/**
 * All that is remembered for one verified card. The next card gets a new one, so whatever was begun for this one and
 * comes too late is kept where nobody looks.
 */
export class CloudScope {
  readonly names: CloudNames;
  /** The files of all listings so far, by node id. */
  readonly known = new Map<string, CloudFile & { name: string | null }>();
  /** Files to upload, by token. */
  readonly picks = new Map<string, SourceStamp & { path: string }>();
  /** Places to retrieve to, by token. */
  readonly targets = new Map<string, { path: string; drive: string }>();
  /** The task center hands them to the card's next scope again. */
  readonly abandoned = new AbandonedUploads();
  private readonly wraps = new Map<string, Uint8Array>();

  constructor(
    readonly ring: GmKeyring,
    client: NameKeyClient,
    readonly cardSn: string,
  ) {
    this.names = new CloudNames(ring, client);
  }

  /** Without `wrap` the server is asked for it, once. */
  async sealedFile(keyId: string, wrap = this.wraps.get(keyId)): Promise<SealedFile> {
    const key = { keyId, wrap: wrap ?? (await this.ring.keys.fetchWrap(keyId)) };
    this.wraps.set(keyId, key.wrap);
    return { ring: this.ring, key, purpose: `cloud-file|${keyId}` };
  }
}

/** Null without a verified card. */
export type CurrentScope = () => CloudScope | null;
