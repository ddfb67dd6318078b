/*
 * Translates the page's conversation requests into calls on four parts: the host for messages and
 * profiles, the contacts for people and requests, and the file sends and saves. PIN verification
 * goes to the space instead, so it is the space's verification that the page renews from here. The
 * helpers below the table read the fields that several requests share. A field that can't be used
 * becomes a default, an absent value or a refusal, and none of these handlers throws on purpose.
 */
import { isCount } from '@corvel/contract';
import { type FilePlace, REQUEST_ANSWERS } from '#shared/conversation';
import type { AvatarChange } from '#shared/profile';
import type { ClientConversations } from '../conversation/wiring';
import { fieldOf, strOf, textOrNull, tokenOf } from '../fields';
import { failed } from '../results';
import type { SpacePort } from '../space/client-space';
import type { Handlers } from './frame';

export function conversationHandlers(
  { host, contacts, fileSends, fileSaves }: ClientConversations,
  space: Pick<SpacePort, 'verifyPin'>,
): Handlers<'conversation'> {
  return {
    'conversation.status': () => host.status(),
    'conversation.recheck': () => host.recheck(),
    'conversation.verifyPin': (params) => space.verifyPin(strOf(params, 'pin')),

    'conversation.contacts': () => contacts.contacts(),
    'conversation.search': (params) =>
      contacts.search(fieldOf(params, 'by') === 'phone' ? 'phone' : 'account', strOf(params, 'query')),
    'conversation.sendRequest': (params) => contacts.sendRequest(strOf(params, 'userId')),
    'conversation.checkRequest': (params) => contacts.checkRequest(strOf(params, 'userId')),
    'conversation.respond': (params) => {
      // Looking the action up in the known list, instead of casting it, means that an answer
      // outside the list is refused before the contacts are asked.
      const action = REQUEST_ANSWERS.find((known) => known === fieldOf(params, 'action'));
      return action ? contacts.respond(strOf(params, 'requestId'), action) : failed('failed');
    },
    'conversation.endRelationship': (params) => contacts.endRelationship(strOf(params, 'relationshipId')),
    'conversation.setRemark': (params) =>
      contacts.setRemark(strOf(params, 'userId'), textOrNull(params, 'remark')),

    'conversation.list': () => host.conversations(),
    'conversation.timeline': (params) => host.timeline(conversationOf(params), seqOf(params, 'beforeSeq')),
    'conversation.markRead': (params) =>
      host.markRead(conversationOf(params), seqOf(params, 'upToSeq') ?? -1),
    'conversation.sendText': (params) => host.sendText(conversationOf(params), strOf(params, 'text')),
    'conversation.checkSend': (params) => host.checkSend(strOf(params, 'clientMessageId')),
    'conversation.pending': (params) => host.pending(conversationOf(params)),
    'conversation.pendingSummary': () => host.pendingSummary(),

    'conversation.pickFileForSend': (params) => fileSends.pickFileForSend(placeOf(params)),
    'conversation.pickAssetForSend': (params) => fileSends.pickAssetForSend(strOf(params, 'assetId')),
    'conversation.releasePicked': (params) => fileSends.releasePicked(tokenOf(params)),
    'conversation.sendPicked': (params) => fileSends.sendPicked(conversationOf(params), tokenOf(params)),
    'conversation.sendFile': (params) => fileSends.sendFile(conversationOf(params)),
    'conversation.saveFile': (params) => {
      // `seqOf` never gives 0, so the truth test below refuses only a missing or unusable number.
      // Such a request ends as 'not-found' without reaching the file saves.
      const seq = seqOf(params, 'seq');
      return seq ? fileSaves.saveFile(conversationOf(params), seq, placeOf(params)) : failed('not-found');
    },
    'conversation.saveToVault': (params) =>
      fileSaves.saveToVault({
        conversationId: conversationOf(params),
        seq: seqOf(params, 'seq') ?? -1,
        name: strOf(params, 'name'),
        folderId: textOrNull(params, 'folderId'),
      }),

    'conversation.myProfile': () => host.myProfile(),
    'conversation.saveProfile': (params) =>
      host.saveProfile({
        displayName: strOf(params, 'displayName'),
        company: textOrNull(params, 'company'),
        department: textOrNull(params, 'department'),
        title: textOrNull(params, 'title'),
        avatar: avatarChangeOf(fieldOf(params, 'avatar')),
      }),
    'conversation.checkProfileSave': () => host.checkProfileSave(),
    'conversation.deferOnboarding': () => host.deferOnboarding(),
    'conversation.peerProfile': (params) => host.peerProfile(strOf(params, 'relationshipId')),
  };
}

function conversationOf(params: unknown): string {
  return strOf(params, 'conversationId');
}

/** Absent unless the field is a message's number. */
function seqOf(params: unknown, name: string): number | undefined {
  const value = fieldOf(params, name);
  // Message numbers start above zero here: 5 stays 5, while 0 and '5' sent as text come back as
  // undefined. Callers choose what that means: the timeline passes it on, and markRead and
  // saveToVault replace it with -1, which is no message's number.
  return isCount(value) && value > 0 ? value : undefined;
}

function placeOf(params: unknown): FilePlace {
  // Only the exact word 'space' selects the space; an absent or unknown place means the local
  // disk.
  return fieldOf(params, 'at') === 'space' ? 'space' : 'local';
}

function avatarChangeOf(avatar: unknown): AvatarChange {
  const [action, data] = [fieldOf(avatar, 'action'), textOrNull(avatar, 'data')];
  // Data counts only together with 'set'. A 'set' without data falls through to the line below and
  // becomes 'keep', so an incomplete change leaves the avatar as it is.
  if (action === 'set' && data !== null) return { action, data };
  // An unknown action is 'keep' as well; removing needs the exact word.
  return { action: action === 'remove' ? 'remove' : 'keep' };
}
