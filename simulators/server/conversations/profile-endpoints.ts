/*
 * Answers requests for the caller's own profile and for those of contacts. The caller's is found
 * by the session; a contact's only through a relationship, which is resolved to a user id on every
 * request. Both read the same stored profile, but the schemas differ: the own one adds the last
 * save id and the onboarding state.
 */
import { z } from 'zod';
import { bytes, type Endpoint, endpoint } from '../frame/endpoint';
import type { World } from '../world';
import { id } from './fields';
import { notFound } from './relationships';

/** Counted in code points. */
const line = (most: number) => z.string().regex(new RegExp(`^[^\\p{Cc}\\p{Zl}\\p{Zp}]{1,${most}}$`, 'u'));

/**
 * Used for saving and for answering alike. The name is required, with 1 to 32 code points; the
 * other three are null when not given, as the pattern wants at least one character.
 */
const texts = {
  displayName: line(32),
  company: line(64).nullable(),
  department: line(32).nullable(),
  title: line(32).nullable(),
};
const profile = z.object({
  ...texts,
  userId: z.string(),
  avatar: z.object({ rev: z.number() }).nullable(),
  rev: z.number(),
  updatedAt: z.string(),
});
/**
 * `lastSaveId` lets a client see whether its own save was the last to get through.
 */
const own = z.object({
  profile: profile.extend({ lastSaveId: z.string().nullable() }),
  onboarding: z.string(),
});
const ofRelationship = z.object({ relationshipId: z.string() });

export function profileEndpoints({ profiles, relationships }: World): Endpoint[] {
  // The onboarding state is stored in the profile but answered beside it.
  function ownOf(userId: string): z.input<typeof own> {
    const stored = profiles.of(userId);
    return { profile: stored, onboarding: stored.onboarding };
  }

  /** "Not found" for a former contact too: by it a client forgets the profile. */
  function contactOf(relationshipId: string, userId: string): string {
    const contactId = relationships.contactOf(relationshipId, userId);
    if (!contactId) throw notFound();
    return contactId;
  }

  return [
    endpoint({
      method: 'GET',
      path: '/profile/me',
      needs: 'session',
      answer: own,
      handle: ({ caller }) => ownOf(caller.userId),
    }),
    endpoint({
      method: 'PUT',
      path: '/profile/me',
      needs: 'card',
      body: z.object({
        saveId: id,
        expectedRev: z.number(),
        ...texts,
        avatar: z.discriminatedUnion('action', [
          z.object({ action: z.literal('set'), type: z.literal('image/webp'), data: z.base64url() }),
          z.object({ action: z.enum(['keep', 'remove']) }),
        ]),
      }),
      invalid: 'F51_PROFILE_INVALID',
      answer: own.extend({ outcome: z.string() }),
      // The order counts: `outcome` is awaited first, so `ownOf` reads the profile after the save.
      // For a replayed save it gives the present profile, which a later save may have changed.
      handle: async ({ body, caller: { userId } }) => ({
        outcome: await profiles.save(userId, body),
        ...ownOf(userId),
      }),
    }),
    endpoint({
      method: 'POST',
      path: '/profile/me/onboarding',
      needs: 'session',
      body: z.object({ state: z.literal('deferred') }),
      answer: z.object({ onboarding: z.string() }),
      // Answers the state that now holds, which stays "completed" if a profile was already saved.
      handle: ({ caller }) => ({ onboarding: profiles.defer(caller.userId) }),
    }),
    endpoint({
      method: 'GET',
      path: '/profile/me/avatar',
      needs: 'session',
      answer: bytes,
      handle: ({ caller }) => profiles.avatarOf(caller.userId),
    }),
    endpoint({
      method: 'GET',
      path: '/relationships/:relationshipId/profile',
      needs: 'session',
      params: ofRelationship,
      answer: z.object({ profile }),
      handle: ({ params, caller }) => ({
        profile: profiles.of(contactOf(params.relationshipId, caller.userId)),
      }),
    }),
    endpoint({
      method: 'GET',
      path: '/relationships/:relationshipId/profile/avatar',
      needs: 'session',
      params: ofRelationship,
      answer: bytes,
      handle: ({ params, caller }) => profiles.avatarOf(contactOf(params.relationshipId, caller.userId)),
    }),
  ];
}
