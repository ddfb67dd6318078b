/*
 * Puts the key service on HTTP for callers with a session: one route gives the public recovery
 * key, one registers a new key, one fetches the caller's wrap of an existing key. The schemas
 * check the shape of what comes in; whether the caller may have a key is left to the service.
 */
import { z } from 'zod';
import { type Endpoint, endpoint } from '../frame/endpoint';
import type { World } from '../world';

/**
 * 16 bytes in lowercase hex; uppercase digits don't match.
 */
const keyId = z.string().regex(/^[0-9a-f]{32}$/);
const cardWrap = z.object({ keyId: z.string(), cardKeyEpoch: z.number(), wrap: z.string() });

export function keyEndpoints({ keys }: World): Endpoint[] {
  return [
    endpoint({
      method: 'GET',
      path: '/recovery-key',
      needs: 'session',
      answer: z.object({ epoch: z.number(), publicKey: z.string() }),
      handle: () => {
        const { epoch, publicKey } = keys.recoveryKey();
        return { epoch, publicKey: Buffer.from(publicKey, 'hex').toString('base64url') };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/keys',
      needs: 'session',
      body: z.object({
        keyId,
        purpose: z.enum([
          'asset-lib',
          'asset',
          'cloud-name',
          'cloud-file',
          'conv-text',
          'conv-file',
          'remark',
        ]),
        objectRef: z.string().min(1).max(200),
        conversationId: z.string().nullable(),
        rEpoch: z.number(),
        /** 128 bytes. */
        wrapR: z.string().regex(/^[\w-]{171}$/),
      }),
      invalid: 'KEY_INVALID',
      answer: cardWrap,
      // The user comes from the session, not the body, so a request can't register a key in
      // another's name.
      handle: ({ body, caller }) => keys.register(body, caller.userId),
    }),
    endpoint({
      method: 'GET',
      path: '/keys/:keyId/wrap',
      needs: 'session',
      params: z.object({ keyId: z.string() }),
      answer: cardWrap,
      handle: ({ params, caller }) => keys.wrapOf(params.keyId, caller.userId),
    }),
  ];
}
