import {
  API_VERSION_PREFIX,
  answerField,
  isCount,
  isToken,
  recordOf,
  type ServerApiReason,
} from '@corvel/contract';
import { MIB } from '#shared/storage-sizes';
import { ServerApiClient, type ServerApiResult } from '../server-api/server-api-client';

const CLOUD = `${API_VERSION_PREFIX}/cloud`;
const PROBE_MS = 5_000;
/** A sealed name takes 11 KB, so this is a folder of more than 20,000 entries. */
const LISTING_MAX_BYTES = 256 * MIB;

/** Parts of several MiB travel four at a time, on slow lines too. */
export const CLOUD_CLIENT_TIMES = { timeoutMs: 180_000, stallMs: 15_000 } as const;

export interface CloudQuotaRecord {
  quotaBytes: number;
  usedBytes: number;
  reservedBytes: number;
  availableBytes: number;
  maxFileBytes: number;
  provisioned: boolean;
  nameKeyId: string | null;
}

export interface SealedName {
  nameCipher: string;
  /** The name's tag: equal for names that differ in letter case alone. */
  nameKey: string;
}

export interface CloudNode extends SealedName {
  nodeId: string;
  kind: 'file' | 'folder';
  /** Of a file's content. */
  keyId: string | null;
  plainSize: number | null;
  updatedAt: string | null;
  rev: number;
}

export interface UploadOpening extends SealedName {
  /** The same for each repetition of one opening. */
  clientRequestId: string;
  parentId: string | null;
  plainSize: number;
  cipherSize: number;
  keyId: string;
}

export interface CloudUploadSession {
  uploadId: string;
  partCount: number;
  /** Of every part but the last. */
  partSize: number;
  /** Counted from 1. */
  partsReceived: number[];
  /** "closed": it can take no more parts, and made no file. */
  state: 'open' | 'committed' | 'closed';
}

type Answer<T> = Promise<ServerApiResult<T>>;

/** The server's cloud space. Names and contents are sealed before they get here. */
export class CloudClient extends ServerApiClient {
  provision(): Answer<{ created: boolean }> {
    return this.call('POST', `${CLOUD}/provision`, {}, false, (json) => ({
      created: recordOf(json).created === true,
    }));
  }

  quota(): Answer<CloudQuotaRecord> {
    return this.call('GET', `${CLOUD}/quota`, null, false, quotaOf);
  }

  /** Whether the server answers at all, told within a few seconds. */
  probe(): Answer<CloudQuotaRecord> {
    return this.call('GET', `${CLOUD}/quota`, null, false, quotaOf, false, { timeoutMs: PROBE_MS });
  }

  /** Gives the key that holds: the first that was ever set. */
  setNameKey(keyId: string): Answer<string> {
    return this.call('PUT', `${CLOUD}/name-key`, { keyId }, false, (json) =>
      answerField(json, 'nameKeyId', isToken),
    );
  }

  list(parentId: string | null): Answer<CloudNode[]> {
    const query = parentId ? `?parentId=${encodeURIComponent(parentId)}` : '';
    const nodesOf = (json: unknown) => answerField(json, 'nodes', Array.isArray).map(nodeOf);
    return this.call('GET', `${CLOUD}/nodes${query}`, null, false, nodesOf, false, {
      maxBytes: LISTING_MAX_BYTES,
    });
  }

  createFolder(folder: SealedName & { parentId: string | null }): Answer<CloudNode> {
    return this.call('POST', `${CLOUD}/folders`, folder, false, answeredNode);
  }

  rename(nodeId: string, change: SealedName & { expectedRev: number }): Answer<CloudNode> {
    return this.call('PATCH', nodePath(nodeId), change, false, answeredNode);
  }

  remove(nodeId: string, expectedRev: number): Answer<void> {
    return this.call('DELETE', `${nodePath(nodeId)}?expectedRev=${expectedRev}`, null, false, nothing);
  }

  startUpload(opening: UploadOpening): Answer<CloudUploadSession> {
    return this.call('POST', `${CLOUD}/uploads`, opening, false, sessionOf);
  }

  putPart(uploadId: string, n: number, bytes: Uint8Array, signal?: AbortSignal): Answer<void> {
    return this.call('PUT', `${uploadPath(uploadId)}/parts/${n}`, bytes, false, nothing, false, { signal });
  }

  uploadStatus(uploadId: string): Answer<CloudUploadSession> {
    return this.call('GET', uploadPath(uploadId), null, false, sessionOf);
  }

  commit(uploadId: string): Answer<CloudNode> {
    return this.call('POST', `${uploadPath(uploadId)}/commit`, {}, false, answeredNode);
  }

  abort(uploadId: string): Answer<void> {
    return this.call('DELETE', uploadPath(uploadId), null, false, nothing);
  }

  /** Exactly that range of the stored object. */
  content(nodeId: string, offset: number, length: number): Answer<Uint8Array> {
    const path = `${nodePath(nodeId)}/content?offset=${offset}&length=${length}`;
    const rangeOf = (bytes: Uint8Array) => {
      if (bytes.length !== length) throw new Error('bad content');
      return bytes;
    };
    // With room to spare: an answer that is too long is a wrong one, not a lost one.
    return this.call('GET', path, null, false, rangeOf, true, { maxBytes: 2 * length });
  }

  /** A gateway answers 404 too, while the service behind it is being replaced. */
  protected override reasonOf(status: number, code: unknown): ServerApiReason {
    const reason = super.reasonOf(status, code);
    return reason === 'not-found' && code !== 'CLOUD_NOT_FOUND' ? 'failed' : reason;
  }
}

const nodePath = (nodeId: string) => `${CLOUD}/nodes/${encodeURIComponent(nodeId)}`;
const uploadPath = (uploadId: string) => `${CLOUD}/uploads/${encodeURIComponent(uploadId)}`;
const nothing = () => undefined;
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const textOr = <Absent>(value: unknown, absent: Absent) => (typeof value === 'string' ? value : absent);
const numberOr = (value: unknown, absent: number) => (isNumber(value) ? value : absent);

function quotaOf(json: unknown): CloudQuotaRecord {
  const fields = recordOf(json);
  const quotaBytes = answerField(json, 'quotaBytes', isNumber);
  const usedBytes = answerField(json, 'usedBytes', isNumber);
  const reservedBytes = numberOr(fields.reservedBytes, 0);
  return {
    quotaBytes,
    usedBytes,
    reservedBytes,
    availableBytes: numberOr(fields.availableBytes, quotaBytes - usedBytes - reservedBytes),
    maxFileBytes: numberOr(fields.maxFileBytes, quotaBytes),
    provisioned: fields.provisioned !== false,
    nameKeyId: textOr(fields.nameKeyId, null),
  };
}

function nodeOf(json: unknown): CloudNode {
  const { kind, nameCipher, nameKey, keyId, plainSize, updatedAt, rev } = recordOf(json);
  return {
    nodeId: answerField(json, 'nodeId', isToken),
    kind: kind === 'folder' ? 'folder' : 'file',
    nameCipher: textOr(nameCipher, ''),
    nameKey: textOr(nameKey, ''),
    keyId: textOr(keyId, null),
    plainSize: isCount(plainSize) ? plainSize : null,
    updatedAt: textOr(updatedAt, null),
    rev: numberOr(rev, 0),
  };
}

function answeredNode(json: unknown): CloudNode {
  return nodeOf(recordOf(json).node ?? json);
}

function sessionOf(json: unknown): CloudUploadSession {
  const { partSize, partsReceived, state } = recordOf(json);
  return {
    uploadId: answerField(json, 'uploadId', isToken),
    partCount: answerField(json, 'partCount', isCount),
    partSize: isCount(partSize) ? partSize : 0,
    partsReceived: Array.isArray(partsReceived) ? partsReceived.filter(isCount) : [],
    state: state === 'open' || state === 'committed' ? state : 'closed',
  };
}
