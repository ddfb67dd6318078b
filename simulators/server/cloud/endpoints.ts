/*
 * Maps HTTP requests to the cloud tree and its uploads. The schemas settle the form of a request;
 * whether folders, names, revisions and quota allow it is decided by the methods called, which
 * throw a `Refusal`. The user id comes from the caller's session, never from the request. A file
 * arrives by opening an upload, putting its parts and committing; its content is then read in
 * ranges.
 */
import { z } from 'zod';
import { bytes, type Endpoint, endpoint, nothing } from '../frame/endpoint';
import { Refusal } from '../frame/refusal';
import type { World } from '../world';

/**
 * `objectSizeOf` rounds the plaintext up to whole units, at least one, and adds one unit and 64
 * bytes. So 0 and 4096 bytes both give 64 + 2 * 4096 = 8256, and 5000 bytes give 64 + 3 * 4096 =
 * 12,352.
 */
const UNIT = 4096;
/**
 * 64 MiB for one answer, which `PartFiles.read` puts together in memory. Larger files take several
 * requests.
 */
const RANGE_MAX_BYTES = 64 * 2 ** 20;

const id = z.string().min(1).max(100);
/**
 * Query and path values are text, so they are coerced before they are piped into this. What isn't
 * a number becomes NaN and is refused.
 */
const count = z.number().int().nonnegative();
const keyId = z.string().regex(/^[0-9a-f]{32}$/);
/**
 * Tags are compared as strings, so just the lower-case spelling is let in: the same tag in
 * capitals would pass for another name.
 */
const sealedName = {
  nameCipher: z.base64url().min(1).max(16_384),
  nameKey: z.string().regex(/^[0-9a-f]{64}$/),
};
const ofNode = z.object({ nodeId: z.string() });
const ofUpload = z.object({ uploadId: z.string() });

/**
 * Leaves out `userId`, `parentId`, `uploadId` and `cipherSize`, which the tree's nodes carry too.
 */
const node = z.object({
  nodeId: z.string(),
  kind: z.enum(['file', 'folder']),
  nameCipher: z.string(),
  nameKey: z.string(),
  keyId: z.string().optional(),
  plainSize: z.number().optional(),
  updatedAt: z.string(),
  rev: z.number(),
});
const session = z.object({
  uploadId: z.string(),
  partCount: z.number(),
  partSize: z.number(),
  partsReceived: z.array(z.number()),
  state: z.string(),
});

/** Header, at least one unit, and the tail. */
const objectSizeOf = (plainSize: number) => 64 + (Math.max(1, Math.ceil(plainSize / UNIT)) + 1) * UNIT;

export function cloudEndpoints({ cloud: { tree, uploads }, keys }: World): Endpoint[] {
  const common = { needs: 'session', invalid: 'CLOUD_INVALID' } as const;

  // Keeps the two kinds of key apart: one for file contents can't become the name key, nor the
  // other way round.
  function checkKey(key: string, userId: string, purpose: string): void {
    if (keys.purposeOf(key, userId) === purpose) return;
    throw new Refusal(400, 'CLOUD_KEY_INVALID', `the account has no such key for ${purpose}`);
  }

  return [
    endpoint({
      ...common,
      method: 'POST',
      path: '/cloud/provision',
      answer: z.object({ created: z.boolean() }),
      // A repeated call is no error; it answers false and leaves limits and usage alone.
      handle: ({ caller }) => ({ created: tree.provision(caller.userId) }),
    }),
    endpoint({
      ...common,
      method: 'GET',
      path: '/cloud/quota',
      answer: z.object({
        provisioned: z.boolean(),
        quotaBytes: z.number(),
        usedBytes: z.number(),
        reservedBytes: z.number(),
        availableBytes: z.number(),
        maxFileBytes: z.number(),
        nameKeyId: z.string().nullable(),
      }),
      handle: ({ caller: { userId } }) => {
        const found = tree.findSpace(userId);
        // An account without a space gets zeros here, where `tree.space` would refuse.
        const space = found ?? { quotaBytes: 0, usedBytes: 0, maxFileBytes: 0, nameKeyId: null };
        // Not a mere read: uploads that have been open too long are forgotten on the way, and
        // their bytes are free again.
        const reservedBytes = uploads.reservedBytes(userId);
        // With a quota of 10 GB, 3 used and 2 reserved, 5 are available. It is negative if the
        // quota has been set below what is taken.
        const availableBytes = space.quotaBytes - space.usedBytes - reservedBytes;
        return { ...space, provisioned: found !== undefined, reservedBytes, availableBytes };
      },
    }),
    endpoint({
      ...common,
      method: 'PUT',
      path: '/cloud/name-key',
      body: z.object({ keyId }),
      answer: z.object({ nameKeyId: z.string() }),
      handle: ({ body, caller }) => {
        checkKey(body.keyId, caller.userId, 'cloud-name');
        // May differ from the key sent, if the account had one before. Names must be sealed with
        // the one returned.
        return { nameKeyId: tree.setNameKey(caller.userId, body.keyId) };
      },
    }),
    endpoint({
      ...common,
      method: 'GET',
      path: '/cloud/nodes',
      query: z.object({ parentId: id.optional() }),
      answer: z.object({ nodes: z.array(node) }),
      // Without a `parentId` it lists the top level. The spread makes a mutable array of the
      // readonly one, as the answer's type wants.
      handle: ({ query, caller }) => ({ nodes: [...tree.list(caller.userId, query.parentId ?? null)] }),
    }),
    endpoint({
      ...common,
      method: 'POST',
      path: '/cloud/folders',
      body: z.object({ parentId: id.nullable(), ...sealedName }),
      status: 201,
      answer: z.object({ node }),
      // Without content, `add` makes a folder.
      handle: ({ body, caller }) => ({ node: tree.add({ ...body, userId: caller.userId }) }),
    }),
    endpoint({
      ...common,
      method: 'PATCH',
      path: '/cloud/nodes/:nodeId',
      params: ofNode,
      body: z.object({ expectedRev: count, ...sealedName }),
      answer: z.object({ node }),
      handle: ({ params, body: { expectedRev, ...name }, caller }) => ({
        node: tree.rename(caller.userId, params.nodeId, expectedRev, name),
      }),
    }),
    endpoint({
      ...common,
      method: 'DELETE',
      path: '/cloud/nodes/:nodeId',
      params: ofNode,
      query: z.object({ expectedRev: z.coerce.number().pipe(count) }),
      answer: nothing,
      // The revision comes in the query, as this request has no body.
      handle: ({ params, query, caller }) => {
        tree.remove(caller.userId, params.nodeId, query.expectedRev);
        return {};
      },
    }),
    endpoint({
      ...common,
      method: 'GET',
      path: '/cloud/nodes/:nodeId/content',
      params: ofNode,
      query: z.object({
        offset: z.coerce.number().pipe(count),
        length: z.coerce.number().pipe(count.min(1).max(RANGE_MAX_BYTES)),
      }),
      answer: bytes,
      // Offset and length count encrypted bytes. The cast changes the type alone.
      handle: ({ params, query, caller }) =>
        tree.content(caller.userId, params.nodeId, query.offset, query.length) as Uint8Array<ArrayBuffer>,
    }),
    endpoint({
      ...common,
      method: 'POST',
      path: '/cloud/uploads',
      body: z
        .object({
          clientRequestId: id,
          parentId: id.nullable(),
          ...sealedName,
          plainSize: count,
          cipherSize: count,
          keyId,
        })
        .refine(
          ({ plainSize, cipherSize }) => cipherSize === objectSizeOf(plainSize),
          'the sizes do not fit',
        ),
      status: 201,
      answer: session,
      // The key is checked even if the request id is known and the earlier session is returned.
      handle: ({ body, caller }) => {
        checkKey(body.keyId, caller.userId, 'cloud-file');
        return uploads.open({ ...body, userId: caller.userId });
      },
    }),
    endpoint({
      ...common,
      method: 'GET',
      path: '/cloud/uploads/:uploadId',
      params: ofUpload,
      answer: session,
      // After a break, `partsReceived` tells a client which parts it needn't send again.
      handle: ({ params, caller }) => uploads.session(caller.userId, params.uploadId),
    }),
    endpoint({
      ...common,
      method: 'PUT',
      path: '/cloud/uploads/:uploadId/parts/:n',
      params: ofUpload.extend({ n: z.coerce.number().pipe(count.min(1)) }),
      body: bytes,
      answer: nothing,
      // Parts count from 1, unlike the chunks of attachments. Each must have exactly the length
      // that `partLength` gives for its number.
      handle: async ({ params, body, caller }) => {
        await uploads.putPart(caller.userId, params.uploadId, params.n, body);
        return {};
      },
    }),
    endpoint({
      ...common,
      method: 'POST',
      path: '/cloud/uploads/:uploadId/commit',
      params: ofUpload,
      answer: z.object({ node }),
      // Can be repeated if the answer was lost: the same node comes back, or a 404 once that file
      // has been deleted.
      handle: ({ params, caller }) => ({ node: uploads.commit(caller.userId, params.uploadId) }),
    }),
    endpoint({
      ...common,
      method: 'DELETE',
      path: '/cloud/uploads/:uploadId',
      params: ofUpload,
      answer: nothing,
      // After a commit this changes nothing, yet answers as usual; the file stays.
      handle: ({ params, caller }) => {
        uploads.abort(caller.userId, params.uploadId);
        return {};
      },
    }),
  ];
}
