import {
  type AvatarChange,
  type MyProfileRead,
  type MyProfileView,
  normalizeProfileText,
  type OnboardingResult,
  type PeerProfileRead,
  PROFILE_LIMITS,
  type ProfileCheckResult,
  type ProfileField,
  type ProfileSaveInput,
  type ProfileSaveResult,
  type ProfileTexts,
} from '#shared/profile';
import { newToken } from '../new-token';
import { atMost } from '../order/at-most';
import { failed } from '../results';
import type { Answer } from './conversation-api';
import type { OwnProfile, ProfileClient, ProfileSave, ServerProfile } from './profile-client';
import { isProfilePicture } from './profile-picture';
import { NOT_READY } from './results';
import { perScope, type ScopeOf } from './scope';

const PEER_READS_AT_ONCE = 6;

interface Entry {
  profile: ServerProfile;
  /** In base64; null without a picture, or when it could not be fetched or isn't one that a profile may have. */
  picture: string | null;
  /** The cache's `news` when its read began. */
  news: number;
}

interface Cache {
  /** Counts the times that a profile was said to have changed. An entry from before the last is stale. */
  news: number;
  own: (Entry & OwnProfile) | null;
  /** By relationship id. */
  peers: Map<string, Entry>;
  ownRead: Promise<boolean> | null;
  peerReads: Map<string, Promise<PeerProfileRead>>;
  /** The save whose outcome is open. */
  pendingSave: Pick<ProfileSave, 'saveId' | 'expectedRev'> | null;
}

export interface ProfileServiceDeps {
  client: ProfileClient;
  scope: ScopeOf;
  onChange(): void;
}

/** The own profile and those of the contacts, kept until the service says that one has changed. */
export class ProfileService {
  private readonly cache: () => Cache | null;
  private readonly peerTurn = atMost(PEER_READS_AT_ONCE);

  constructor(private readonly deps: ProfileServiceDeps) {
    this.cache = perScope(deps.scope, () => ({
      ...{ news: 0, own: null, ownRead: null, pendingSave: null },
      peers: new Map(),
      peerReads: new Map(),
    }));
  }

  checkScope(): boolean {
    return this.cache() !== null;
  }

  markStale(): void {
    const cache = this.cache();
    if (cache) cache.news += 1;
    this.deps.onChange();
  }

  async mine(): Promise<MyProfileRead> {
    const cache = this.cache();
    if (!cache) return NOT_READY;
    let isFresh = true;
    // A read that began before the latest news may have missed it.
    while (isFresh && cache.own?.news !== cache.news) {
      cache.ownRead ??= this.readOwn(cache).finally(() => {
        cache.ownRead = null;
      });
      isFresh = await cache.ownRead;
      if (cache !== this.cache()) return NOT_READY;
    }
    const { own, pendingSave } = cache;
    if (!own) return { ok: false, reason: 'failed' };
    const { onboarding } = own;
    return {
      ok: true,
      profile: myViewOf(own),
      onboarding,
      refreshFailed: !isFresh,
      saveUnknown: pendingSave !== null,
    };
  }

  async save(input: ProfileSaveInput): Promise<ProfileSaveResult> {
    const cache = this.cache();
    if (!cache?.own) return failed('not-ready');
    if (cache.pendingSave) return { state: 'unknown' };
    const texts: Partial<Record<ProfileField, string | null>> = {};
    for (const field of Object.keys(PROFILE_LIMITS) as ProfileField[]) {
      const text = normalizeProfileText(field, input[field]);
      if (!text.ok) return { ...failed(text.reason), field };
      texts[field] = text.value;
    }
    const avatar = avatarToSend(input.avatar);
    if (!avatar) return { ...failed('invalid'), field: 'avatar' };

    const { own, news } = cache;
    const save = { saveId: newToken('ps'), expectedRev: own.profile.rev };
    const answer = await this.deps.client.save({ ...save, ...(texts as ProfileTexts), avatar });
    if (cache !== this.cache()) return failed('not-ready');
    if (answer.ok) {
      const picture = input.avatar.action === 'set' ? input.avatar.data : own.picture;
      cache.own = { ...answer.value, picture: answer.value.profile.avatar && picture, news };
      this.deps.onChange();
      return { state: 'saved', profile: myViewOf(cache.own) };
    }
    switch (answer.reason) {
      case 'unknown':
        cache.pendingSave = save;
        this.deps.onChange();
        return { state: 'unknown' };
      case 'conflict':
        this.markStale();
        return failed('conflict');
      default:
        return failed(answer.reason === 'invalid' ? 'invalid' : 'not-saved');
    }
  }

  async checkSave(): Promise<ProfileCheckResult> {
    const cache = this.cache();
    if (!cache) return failed('not-ready');
    const { pendingSave } = cache;
    if (!pendingSave) return failed('nothing-to-check');
    const isRead = await this.readOwn(cache);
    if (cache !== this.cache()) return failed('not-ready');
    if (!isRead || !cache.own) return { state: 'unknown' };
    cache.pendingSave = null;
    this.deps.onChange();
    const { lastSaveId, rev } = cache.own.profile;
    if (lastSaveId === pendingSave.saveId) return { state: 'saved', profile: myViewOf(cache.own) };
    return { state: rev === pendingSave.expectedRev ? 'not-saved' : 'conflict' };
  }

  async deferOnboarding(): Promise<OnboardingResult> {
    const cache = this.cache();
    if (!cache) return failed('not-ready');
    const answer = await this.deps.client.defer();
    if (cache !== this.cache()) return failed('not-ready');
    if (!answer.ok) return failed('failed');
    if (cache.own) cache.own.onboarding = answer.value;
    return { state: 'done', onboarding: answer.value };
  }

  async peer(relationshipId: string): Promise<PeerProfileRead> {
    const cache = this.cache();
    if (!cache) return NOT_READY;
    const { peers, peerReads } = cache;
    const entry = peers.get(relationshipId);
    if (entry?.news === cache.news) return peerReadOf(entry, false);
    const read =
      peerReads.get(relationshipId) ??
      this.peerTurn(() => this.readPeer(cache, relationshipId)).finally(() =>
        peerReads.delete(relationshipId),
      );
    peerReads.set(relationshipId, read);
    return read;
  }

  private async readOwn(cache: Cache): Promise<boolean> {
    const { client } = this.deps;
    const { news } = cache;
    const answer = await client.mine();
    if (!answer.ok || cache !== this.cache()) return false;
    const picture = await pictureOf(answer.value.profile, cache.own, () => client.myAvatar());
    // A save may have overtaken the read.
    const isOutdated = cache.own && cache.own.profile.rev > answer.value.profile.rev;
    cache.own = { ...(cache.own && isOutdated ? cache.own : { ...answer.value, picture }), news };
    return true;
  }

  private async readPeer(cache: Cache, relationshipId: string): Promise<PeerProfileRead> {
    const { client } = this.deps;
    while (cache === this.cache()) {
      const { news, peers } = cache;
      const known = peers.get(relationshipId);
      if (known?.news === news) return peerReadOf(known, false);
      const answer = await client.peer(relationshipId);
      if (cache !== this.cache()) break;
      if (answer.ok) {
        const picture = await pictureOf(answer.value, known, () => client.peerAvatar(relationshipId));
        peers.set(relationshipId, { profile: answer.value, picture, news });
      } else if (answer.reason === 'not-found') {
        peers.delete(relationshipId);
        return { ok: false, reason: 'not-active' };
      } else return known ? peerReadOf(known, true) : { ok: false, reason: 'failed' };
    }
    return NOT_READY;
  }
}

async function pictureOf(
  { avatar }: ServerProfile,
  known: Entry | null | undefined,
  fetch: () => Answer<Uint8Array>,
): Promise<string | null> {
  if (!avatar) return null;
  if (known?.picture && known.profile.avatar?.rev === avatar.rev) return known.picture;
  const answer = await fetch();
  const picture = answer.ok ? Buffer.from(answer.value) : null;
  return picture && isProfilePicture(picture) ? picture.toString('base64') : null;
}

/** Null for a picture that a profile may not have. */
function avatarToSend(change: AvatarChange): ProfileSave['avatar'] | null {
  if (change.action !== 'set') return change;
  if (!/^[A-Za-z\d+/]+={0,2}$/.test(change.data)) return null;
  const bytes = Buffer.from(change.data, 'base64');
  if (!isProfilePicture(bytes)) return null;
  return { action: 'set', type: 'image/webp', data: bytes.toString('base64url') };
}

function viewOf({ profile: { displayName, company, department, title, avatar, rev }, picture }: Entry) {
  return {
    displayName,
    company,
    department,
    title,
    avatar: avatar && { rev: avatar.rev, data: picture },
    rev,
  };
}

function myViewOf(entry: Entry): MyProfileView {
  return { ...viewOf(entry), updatedAt: entry.profile.updatedAt };
}

function peerReadOf(entry: Entry, refreshFailed: boolean): PeerProfileRead {
  return { ok: true, profile: { userId: entry.profile.userId, ...viewOf(entry) }, refreshFailed };
}
