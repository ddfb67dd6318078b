import { z } from 'zod';
import { type Endpoint, endpoint, nothing } from '../frame/endpoint';
import type { World } from '../world';

const word = z.string().min(1).max(100);

export function updateEndpoints({ updates }: World): Endpoint[] {
  return [
    endpoint({
      method: 'GET',
      path: '/app/update/check',
      needs: 'nothing',
      query: z.object({ version: word, channel: word, platform: word, arch: word, clientId: word }),
      answer: z.object({ update: z.boolean(), info: z.unknown().optional() }),
      handle: () => {
        const info = updates.offered();
        return info ? { update: true, info } : { update: false };
      },
    }),
    endpoint({
      method: 'POST',
      path: '/app/update/report',
      needs: 'nothing',
      body: z.object({
        clientId: word,
        fromVersion: word,
        toVersion: word,
        channel: word,
        phase: z.enum(['started', 'completed', 'failed', 'installed']),
        error: z.string().max(1000).optional(),
      }),
      answer: nothing,
      handle: ({ body }) => {
        updates.note(body);
        return {};
      },
    }),
  ];
}
