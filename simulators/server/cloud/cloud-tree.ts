/*
 * Keeps a record of each account's space and a flat set of nodes, whose `parentId` links make up
 * the folder tree. Callers pass through the same checks: the space must exist, the node must
 * belong to the account, and a change must name the current `rev`. Open uploads are asked through
 * `Reservations`, so that a name or folder they count on isn't taken or deleted. The bytes
 * themselves lie in the part files, found by the `uploadId` of a file's node.
 */
import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import type { PartFiles } from './part-files';

/**
 * Decimal: the default quota of 10 * GB is 10,000,000,000 bytes, not 10 * 2 ** 30.
 */
const GB = 10 ** 9;

export interface CloudLimits {
  quotaBytes: number;
  maxFileBytes: number;
}

interface Space extends CloudLimits {
  /** Of the plaintext of all files, which is what their owner sees. */
  usedBytes: number;
  /**
   * Null until `setNameKey` has been called for the account.
   */
  nameKeyId: string | null;
}

/** What must be unique: a name's tag within a folder. */
export interface Place {
  userId: string;
  parentId: string | null;
  nameKey: string;
}

export interface Content {
  /** The upload whose parts it consists of. */
  uploadId: string;
  keyId: string;
  plainSize: number;
  cipherSize: number;
}

/**
 * The content fields are there on files and absent on folders; `remove` and `content` tell by
 * `uploadId` whether there are parts.
 */
export interface CloudNode extends Place, Partial<Content> {
  nodeId: string;
  kind: 'file' | 'folder';
  nameCipher: string;
  updatedAt: string;
  /**
   * Starts at 1 and grows by one with each rename.
   */
  rev: number;
}

export const placeOf = ({ userId, parentId, nameKey }: Place) => `${userId}/${parentId ?? ''}/${nameKey}`;
export const notFound = (what: string) => new Refusal(404, 'CLOUD_NOT_FOUND', `there is no such ${what}`);

/** What open uploads hold of a tree. */
export interface Reservations {
  holdsName(place: Place): boolean;
  holdsFolder(userId: string, folderId: string): boolean;
}

/** Each account's capacity, folders and files. Names are sealed: only their tags can be compared. */
export class CloudTree {
  private readonly spaces: Collection<Space>;
  private readonly nodes: Collection<CloudNode, 'folder' | 'place'>;

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
    private readonly parts: PartFiles,
    private readonly reservations: () => Reservations,
  ) {
    this.spaces = store.collection('cloud-spaces');
    // `folder` finds the children of a folder, `place` the holder of a name in it. The strings
    // looked up elsewhere must be built just as they are here.
    this.nodes = store.collection<CloudNode, 'folder' | 'place'>('cloud-nodes', {
      folder: ({ userId, parentId }) => `${userId}/${parentId ?? ''}`,
      place: placeOf,
    });
  }

  /** True the first time. */
  provision(userId: string): boolean {
    if (this.spaces.get(userId)) return false;
    this.spaces.put(userId, { quotaBytes: 10 * GB, maxFileBytes: 2 * GB, usedBytes: 0, nameKeyId: null });
    return true;
  }

  findSpace(userId: string): Readonly<Space> | undefined {
    return this.spaces.get(userId);
  }

  space(userId: string): Readonly<Space> {
    const space = this.spaces.get(userId);
    if (!space) throw new Refusal(409, 'CLOUD_NOT_PROVISIONED', 'the account has no cloud space yet');
    return space;
  }

  /**
   * Provisions first, as `space` would refuse otherwise. What is used and the name key stay, so a
   * quota can come to lie below `usedBytes`; files already there aren't touched.
   */
  setLimits(userId: string, limits: Partial<CloudLimits>): void {
    this.provision(userId);
    this.spaces.put(userId, { ...this.space(userId), ...limits });
  }

  /** The first key stays. */
  setNameKey(userId: string, keyId: string): string {
    const space = this.space(userId);
    if (space.nameKeyId === null) this.spaces.put(userId, { ...space, nameKeyId: keyId });
    // `space` was read before the put, so on the first call its key is still null and the new one
    // is returned. Later calls return the stored key, whatever they bring.
    return space.nameKeyId ?? keyId;
  }

  node(userId: string, nodeId: string): Readonly<CloudNode> {
    const node = this.nodes.get(nodeId);
    // A node of another account gets the same answer as one that doesn't exist.
    if (node?.userId !== userId) throw notFound('file or folder');
    return node;
  }

  list(userId: string, parentId: string | null): readonly Readonly<CloudNode>[] {
    this.checkFolder(userId, parentId);
    return this.nodes.where('folder', `${userId}/${parentId ?? ''}`);
  }

  /** Refuses unless the folder is there and the name is free in it. `ownId` may have that name already. */
  checkPlace(place: Place, ownId?: string): void {
    this.checkFolder(place.userId, place.parentId);
    const holder = this.nodes.first('place', placeOf(place));
    // An upload that holds the name refuses it even to `ownId`. That is why a commit must close
    // its upload before it calls `add`.
    if ((holder && holder.nodeId !== ownId) || this.reservations().holdsName(place)) {
      throw new Refusal(409, 'CLOUD_NAME_TAKEN', 'the folder holds this name already');
    }
  }

  /** A folder, or with its content a file. */
  add(
    { userId, parentId, nameKey, nameCipher }: Place & { nameCipher: string },
    content?: Content,
  ): CloudNode {
    // Doesn't look at the quota: `CloudUploads.open` has done that and reserved the size since.
    this.checkPlace({ userId, parentId, nameKey });
    const node: CloudNode = {
      ...{ nodeId: randomUUID(), kind: content ? 'file' : 'folder', userId, parentId, nameKey, nameCipher },
      ...{ updatedAt: new Date(this.now()).toISOString(), rev: 1, ...content },
    };
    // The node and the bytes it uses are one change, or `usedBytes` would drift from the files.
    this.store.atomically(() => {
      this.nodes.put(node.nodeId, node);
      this.use(userId, content?.plainSize ?? 0);
    });
    return node;
  }

  /** `updatedAt` stays: it tells when the content came. */
  rename(userId: string, nodeId: string, expectedRev: number, name: { nameKey: string; nameCipher: string }) {
    // `parentId` comes along from the old node, so the new name is checked in the same folder.
    // With `expectedRev` 3 the node gets `rev` 4, and a second request that still says 3 is
    // refused as stale.
    const node = { ...this.atRevision(userId, nodeId, expectedRev), ...name, rev: expectedRev + 1 };
    this.checkPlace(node, nodeId);
    this.nodes.put(nodeId, node);
    return node;
  }

  remove(userId: string, nodeId: string, expectedRev: number): void {
    const { uploadId, plainSize = 0 } = this.atRevision(userId, nodeId, expectedRev);
    // An open upload counts as content: without its folder, its commit would fail in
    // `checkFolder`.
    if (
      this.nodes.first('folder', `${userId}/${nodeId}`) ||
      this.reservations().holdsFolder(userId, nodeId)
    ) {
      throw new Refusal(409, 'CLOUD_FOLDER_NOT_EMPTY', 'only an empty folder can be deleted');
    }
    this.store.atomically(() => {
      this.nodes.delete(nodeId);
      this.use(userId, -plainSize);
    });
    // Comes after the record is gone. `PartFiles.remove` also waits for the store's flush, so no
    // node on the disk is left without its parts.
    if (uploadId) this.parts.remove(uploadId);
  }

  content(userId: string, nodeId: string, offset: number, length: number): Uint8Array {
    const { uploadId, cipherSize = 0 } = this.node(userId, nodeId);
    if (!uploadId) throw notFound('file');
    // Counts encrypted bytes. Of 12,352, offset 12,000 with length 352 is the last range that
    // fits; 353 is refused rather than cut short.
    if (offset + length > cipherSize)
      throw new Refusal(416, 'CLOUD_INVALID', 'the file ends before this range');
    return this.parts.read(uploadId, offset, length);
  }

  private checkFolder(userId: string, folderId: string | null): void {
    this.space(userId);
    // Null is the top level, which needs no node, just the space.
    if (folderId !== null && this.node(userId, folderId).kind !== 'folder') throw notFound('folder');
  }

  private atRevision(userId: string, nodeId: string, expectedRev: number): Readonly<CloudNode> {
    const node = this.node(userId, nodeId);
    if (node.rev !== expectedRev) throw new Refusal(409, 'CLOUD_STALE', 'it has been changed since');
    return node;
  }

  /**
   * `bytes` is negative when a file goes. Folders bring 0, which writes nothing but still needs
   * the space to exist.
   */
  private use(userId: string, bytes: number): void {
    const space = this.space(userId);
    if (bytes !== 0) this.spaces.put(userId, { ...space, usedBytes: space.usedBytes + bytes });
  }
}
