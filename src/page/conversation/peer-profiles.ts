import type { ConversationStatus } from '#shared/conversation';
import type { PeerProfileRead } from '#shared/profile';
import { avatarDataUrl } from '../lib/avatar-data-url';

/** What was asked under a status goes with it: with the next revision, or with the card. */
const asked = new WeakMap<ConversationStatus, Map<string, Promise<PeerProfileRead>>>();

/** However many screens want a contact's profile under the present status, it is one request. Never rejects. */
export function readPeerProfile(
  status: ConversationStatus,
  relationshipId: string,
): Promise<PeerProfileRead> {
  const reads = asked.get(status) ?? new Map<string, Promise<PeerProfileRead>>();
  asked.set(status, reads);
  const known = reads.get(relationshipId);
  if (known) return known;
  const read = cvlClient.conversation
    .peerProfile({ relationshipId })
    .catch((): PeerProfileRead => ({ ok: false, reason: 'failed' }));
  reads.set(relationshipId, read);
  // Whoever asks after a failure tries again.
  void read.then((answer) => (answer.ok && !answer.refreshFailed) || reads.delete(relationshipId));
  return read;
}

export function peerAvatarSrc(read: PeerProfileRead | null): string | undefined {
  const data = read?.ok && read.profile.avatar?.data;
  return data ? avatarDataUrl(data) : undefined;
}

export function peerOrgLine(read: PeerProfileRead | null): string | undefined {
  if (!read?.ok) return undefined;
  return [read.profile.company, read.profile.title].filter(Boolean).join(' · ') || undefined;
}
