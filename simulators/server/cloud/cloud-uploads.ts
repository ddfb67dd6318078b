import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import {
  type CloudNode,
  type CloudTree,
  type Content,
  notFound,
  type Place,
  placeOf,
  type Reservations,
} from './cloud-tree';
import { PART_SIZE, type PartFiles, partLength } from './part-files';

/** An upload that stays open longer is forgotten, with its parts. */
const OPEN_FOR_MS = 7 * 24 * 3600 * 1000;

export interface Opening extends Place, Omit<Content, 'uploadId'> {
  clientRequestId: string;
  nameCipher: string;
}

/** Once it is over, its name is empty: the log would keep that, as long as a message, for good. */
interface Upload extends Opening {
  uploadId: string;
  state: 'open' | 'committed' | 'aborted';
  openedAtMs: number;
  /** Of the file that it has made. */
  nodeId?: string;
}

/** Upload sessions. An open one holds its name and its size, and isn't listed. */
export class CloudUploads implements Reservations {
  private readonly uploads: Collection<Upload, 'request' | 'open' | 'place'>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
    private readonly parts: PartFiles,
    private readonly tree: CloudTree,
  ) {
    this.uploads = store.collection<Upload, 'request' | 'open' | 'place'>('cloud-uploads', {
      request: ({ userId, clientRequestId }) => `${userId}/${clientRequestId}`,
      open: ({ state, userId }) => (state === 'open' ? userId : null),
      place: (upload) => (upload.state === 'open' ? placeOf(upload) : null),
    });
  }

  /** Those of the account; forgets the ones that are too old. */
  openOf(userId: string): readonly Readonly<Upload>[] {
    for (const { uploadId, openedAtMs } of this.uploads.where('open', userId)) {
      if (this.now() - openedAtMs > OPEN_FOR_MS) this.forget(uploadId);
    }
    return this.uploads.where('open', userId);
  }

  reservedBytes(userId: string): number {
    return this.openOf(userId).reduce((sum, { plainSize }) => sum + plainSize, 0);
  }

  holdsName(place: Place): boolean {
    return this.uploads.first('place', placeOf(place)) !== undefined;
  }

  holdsFolder(userId: string, folderId: string): boolean {
    return this.openOf(userId).some(({ parentId }) => parentId === folderId);
  }

  /** A repeated request id finds its session, whatever else the request says: its name is sealed anew each time. */
  open(opening: Opening) {
    const { userId, clientRequestId, plainSize } = opening;
    const reservedBytes = this.reservedBytes(userId);
    const earlier = this.uploads.first('request', `${userId}/${clientRequestId}`);
    if (earlier) return this.session(userId, earlier.uploadId);
    this.tree.checkPlace(opening);
    const { quotaBytes, usedBytes, maxFileBytes } = this.tree.space(userId);
    if (plainSize > maxFileBytes) throw new Refusal(413, 'CLOUD_FILE_TOO_LARGE', 'no file may be this large');
    if (plainSize > quotaBytes - usedBytes - reservedBytes) {
      throw new Refusal(409, 'CLOUD_QUOTA_EXCEEDED', 'the cloud space has no room for it');
    }
    const uploadId = randomUUID();
    this.uploads.put(uploadId, { ...opening, uploadId, state: 'open', openedAtMs: this.now() });
    return this.session(userId, uploadId);
  }

  session(userId: string, uploadId: string) {
    const { state, cipherSize } = this.upload(userId, uploadId);
    const partCount = Math.ceil(cipherSize / PART_SIZE);
    const partsReceived = this.parts.received(uploadId, cipherSize);
    return { uploadId, state, partSize: PART_SIZE, partCount, partsReceived };
  }

  async putPart(userId: string, uploadId: string, n: number, bytes: Uint8Array): Promise<void> {
    const { cipherSize } = this.stillOpen(this.upload(userId, uploadId));
    if (bytes.length === 0 || bytes.length !== partLength(cipherSize, n)) {
      throw new Refusal(400, 'CLOUD_INVALID', 'the file has no part of this number and length');
    }
    await this.parts.keep(uploadId, n, bytes);
    // Given up meanwhile, when the part wasn't there yet to be removed.
    const state = this.uploads.get(uploadId)?.state ?? 'aborted';
    if (state === 'aborted') this.parts.remove(uploadId);
  }

  commit(userId: string, uploadId: string): Readonly<CloudNode> {
    const upload = this.upload(userId, uploadId);
    if (upload.nodeId) return this.tree.node(userId, upload.nodeId);
    const { keyId, plainSize, cipherSize } = this.stillOpen(upload);
    const { partCount, partsReceived } = this.session(userId, uploadId);
    if (partsReceived.length < partCount)
      throw new Refusal(409, 'CLOUD_UPLOAD_INCOMPLETE', 'parts are missing');
    return this.store.atomically(() => {
      const committed = { ...upload, nameCipher: '', state: 'committed' } as const;
      // First it lets go of the name that the file is to have.
      this.uploads.put(uploadId, committed);
      const node = this.tree.add(upload, { uploadId, keyId, plainSize, cipherSize });
      this.uploads.put(uploadId, { ...committed, nodeId: node.nodeId });
      return node;
    });
  }

  /** Changes nothing after the commit. */
  abort(userId: string, uploadId: string): void {
    const upload = this.upload(userId, uploadId);
    if (upload.state !== 'open') return;
    this.uploads.put(uploadId, { ...upload, nameCipher: '', state: 'aborted' });
    this.parts.remove(uploadId);
  }

  /** As if this open upload had never been. */
  forget(uploadId: string): void {
    this.uploads.delete(uploadId);
    this.parts.remove(uploadId);
  }

  private upload(userId: string, uploadId: string): Readonly<Upload> {
    const upload = this.uploads.get(uploadId);
    if (upload?.userId !== userId) throw notFound('upload');
    return upload;
  }

  private stillOpen(upload: Readonly<Upload>): Readonly<Upload> {
    if (upload.state !== 'open') throw new Refusal(409, 'CLOUD_UPLOAD_NOT_OPEN', 'the upload is over');
    return upload;
  }
}
