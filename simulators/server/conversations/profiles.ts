/*
 * Keeps one profile per account in the store and its picture as a file beside it. Saves run one at
 * a time through a chain of promises: each is checked for a repeat and for the expected revision,
 * writes its picture, then stores the profile and the save's hash together. Only after that are
 * the person's own computers and active contacts told, and an outdated picture removed.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Accounts } from '../account/accounts';
import { writeWhole } from '../frame/files';
import { Refusal } from '../frame/refusal';
import type { Collection, Store } from '../frame/store';
import { otherOf } from './changes';
import type { Push } from './push';
import type { Relationships } from './relationships';

/**
 * 262,144 bytes, measured after decoding.
 */
const AVATAR_MAX_BYTES = 256 * 2 ** 10;

interface Texts {
  displayName: string;
  company: string | null;
  department: string | null;
  title: string | null;
}

export interface Profile extends Texts {
  userId: string;
  /**
   * The profile revision that brought the picture, which is also part of its file name; later
   * saves that keep the picture leave it as it is.
   */
  avatar: { rev: number } | null;
  rev: number;
  updatedAt: string;
  lastSaveId: string | null;
  onboarding: 'pending' | 'deferred' | 'completed';
}

export interface ProfileSave extends Texts {
  saveId: string;
  expectedRev: number;
  /** `data` in base64url. */
  avatar: { action: 'set'; data: string } | { action: 'keep' | 'remove' };
}

export class Profiles {
  private readonly profiles: Collection<Profile>;
  /** By user id and save id. */
  private readonly saves: Collection<{ hash: string }>;
  /**
   * The end of the chain, shared by the saves of all accounts.
   */
  private lastSave: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
    private readonly areas: { accounts: Accounts; relationships: Relationships; push: Push },
  ) {
    this.profiles = store.collection('profiles');
    this.saves = store.collection('profile-saves');
  }

  /** Until the first save the handle is the name. */
  of(userId: string): Readonly<Profile> {
    const { handle, registeredAt } = this.areas.accounts.get(userId);
    return (
      this.profiles.get(userId) ?? {
        ...{ userId, displayName: handle, company: null, department: null, title: null, avatar: null },
        ...{ rev: 0, updatedAt: registeredAt, lastSaveId: null, onboarding: 'pending' },
      }
    );
  }

  avatarOf(userId: string): Buffer<ArrayBuffer> {
    const { avatar } = this.of(userId);
    if (!avatar) throw new Refusal(404, 'F51_PROFILE_AVATAR_NOT_FOUND', 'this profile has no picture');
    return readFileSync(this.avatarPath(userId, avatar.rev));
  }

  defer(userId: string): Profile['onboarding'] {
    const profile = this.of(userId);
    // Only "pending" can be deferred; "completed" stays. Neither `rev` nor `updatedAt` moves, so a
    // save prepared before this still fits.
    if (profile.onboarding === 'pending') this.profiles.put(userId, { ...profile, onboarding: 'deferred' });
    return this.of(userId).onboarding;
  }

  /** One after another: writing a picture takes a while, in which another save could take its place. */
  save(userId: string, save: ProfileSave): Promise<'saved' | 'replayed'> {
    const saved = this.lastSave.then(() => this.saveNext(userId, save));
    // The chain swallows the failure so that the next save still runs; the caller gets it through
    // `saved`.
    this.lastSave = saved.catch(() => undefined);
    return saved;
  }

  private async saveNext(userId: string, save: ProfileSave): Promise<'saved' | 'replayed'> {
    const { relationships, push } = this.areas;
    const { saveId, expectedRev, avatar: change, ...texts } = save;
    // Covers the whole save, with the picture and the expected revision, so only an exact repeat
    // counts as replayed.
    const hash = createHash('sha256').update(JSON.stringify(save)).digest('base64url');
    const known = this.saves.get(`${userId} ${saveId}`);
    if (known?.hash === hash) return 'replayed';
    const before = this.of(userId);
    // A known id with other contents is a conflict too. At revision 3 a save must expect 3 and
    // makes 4; a second one that also expected 3 is refused.
    if (known || expectedRev !== before.rev) {
      throw new Refusal(409, 'F51_PROFILE_CONFLICT', 'the profile has changed meanwhile');
    }

    const rev = before.rev + 1;
    // Written before the profile names it, and under a new name, so the old picture stays readable
    // until the switch.
    if (change.action === 'set') await writeWhole(this.avatarPath(userId, rev), pictureOf(change.data));
    const avatar = { set: { rev }, keep: before.avatar, remove: null }[change.action];
    const updatedAt = new Date(this.now()).toISOString();
    this.store.atomically(() => {
      this.profiles.put(userId, {
        ...texts,
        userId,
        avatar,
        rev,
        updatedAt,
        lastSaveId: saveId,
        onboarding: 'completed',
      });
      this.saves.put(`${userId} ${saveId}`, { hash });
      // The name is part of what contacts see in their list of relationships, so those have to
      // hear of it too.
      if (texts.displayName !== before.displayName) relationships.nameChanged(userId);
    });
    const contacts = relationships.of(userId).filter(({ standing }) => standing === 'active');
    push.tell([userId, ...contacts.map((pair) => otherOf(pair, userId))], 'profile-changed');
    if (before.avatar && change.action !== 'keep') {
      // The old file goes last: were it deleted before the store is flushed, an older state read
      // back from disk could name a picture that is gone.
      await this.store.flushed();
      await rm(this.avatarPath(userId, before.avatar.rev), { force: true });
    }
    return 'saved';
  }

  private avatarPath(userId: string, rev: number): string {
    return join(this.store.folder, 'avatars', `${userId}-${rev}.webp`);
  }
}

function pictureOf(data: string): Buffer {
  const picture = Buffer.from(data, 'base64url');
  // Looks at the first 12 bytes: "RIFF", four bytes of size, "WEBP". Latin-1 gives one character
  // per byte, and the `s` flag lets a size byte be a line break.
  if (picture.length <= AVATAR_MAX_BYTES && /^RIFF.{4}WEBP$/s.test(picture.toString('latin1', 0, 12))) {
    return picture;
  }
  throw new Refusal(400, 'F51_PROFILE_INVALID', 'the picture is too large, or no WebP');
}
