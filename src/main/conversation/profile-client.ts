import { answerField, isCount, isToken, recordOf } from '@corvel/contract';
import { PROFILE_AVATAR_MAX_BYTES, type ProfileTexts } from '#shared/profile';
import { type Answer, api, ConversationApi, type Fields, lineOrNull, tokenOrNull } from './conversation-api';

export interface ServerProfile extends ProfileTexts {
  userId: string;
  avatar: { rev: number } | null;
  rev: number;
  updatedAt: string | null;
  /** Of the own profile: the last save that was accepted. */
  lastSaveId: string | null;
}

export interface OwnProfile {
  profile: ServerProfile;
  onboarding: string;
}

export interface ProfileSave extends ProfileTexts {
  saveId: string;
  expectedRev: number;
  /** `data` in base64url. */
  avatar: { action: 'set'; type: 'image/webp'; data: string } | { action: 'keep' | 'remove' };
}

export class ProfileClient extends ConversationApi {
  mine(): Answer<OwnProfile> {
    return this.read(api`/profile/me`, ownProfileIn);
  }

  myAvatar(): Answer<Uint8Array> {
    return this.readBytes(api`/profile/me/avatar`, PROFILE_AVATAR_MAX_BYTES);
  }

  save(input: ProfileSave): Answer<OwnProfile> {
    return this.signed('PUT', api`/profile/me`, input, (answer) => {
      if (answer.outcome !== 'saved' && answer.outcome !== 'replayed') throw new Error('bad outcome');
      return ownProfileIn(answer);
    });
  }

  defer(): Answer<string> {
    return this.post(api`/profile/me/onboarding`, { state: 'deferred' }, onboardingIn);
  }

  peer(relationshipId: string): Answer<ServerProfile> {
    return this.read(api`/relationships/${relationshipId}/profile`, profileIn);
  }

  peerAvatar(relationshipId: string): Answer<Uint8Array> {
    return this.readBytes(api`/relationships/${relationshipId}/profile/avatar`, PROFILE_AVATAR_MAX_BYTES);
  }
}

function onboardingIn(answer: Fields): string {
  return answerField(answer, 'onboarding', isToken);
}

function ownProfileIn(answer: Fields): OwnProfile {
  return { profile: profileIn(answer), onboarding: onboardingIn(answer) };
}

function profileIn(answer: Fields): ServerProfile {
  const profile = recordOf(answer.profile);
  return {
    userId: tokenOrNull(profile.userId) ?? '',
    displayName: lineOrNull(profile.displayName) ?? '',
    company: lineOrNull(profile.company),
    department: lineOrNull(profile.department),
    title: lineOrNull(profile.title),
    avatar: profile.avatar ? { rev: answerField(profile.avatar, 'rev', isCount) } : null,
    rev: answerField(profile, 'rev', isCount),
    updatedAt: tokenOrNull(profile.updatedAt),
    lastSaveId: tokenOrNull(profile.lastSaveId),
  };
}
