/** Why a request to the server brought nothing: the closed set that its users tell apart. */
export type ServerApiReason =
  | 'unauthenticated'
  | 'card-signature'
  | 'network'
  /** Whether the server acted on the request can't be known. */
  | 'unknown'
  | 'failed'
  | 'not-found'
  | 'rate-limited'
  | 'key-stale'
  | 'peer-key-unavailable'
  | 'card-not-owned'
  | 'conflict'
  | 'invalid'
  /** The key exists, but not yet for the current card. */
  | 'wrap-unavailable'
  | 'name-taken'
  | 'quota-exceeded'
  | 'too-large'
  | 'not-provisioned'
  | 'stale'
  | 'folder-not-empty'
  | 'upload-closed'
  | 'incomplete'
  | 'cooldown'
  | 'request-closed'
  | 'not-active'
  | 'proof-invalid'
  | 'self'
  | 'attachment-unavailable'
  | 'integrity';

export const CODE_REASON: ReadonlyMap<string, ServerApiReason> = new Map([
  // Keys
  ['RECOVERY_KEY_EPOCH_STALE', 'key-stale'],
  ['PEER_CARD_UNAVAILABLE', 'peer-key-unavailable'],
  ['CARD_NOT_ACTIVE', 'card-not-owned'],
  ['KEY_ID_CONFLICT', 'conflict'],
  ['KEY_INVALID', 'invalid'],
  ['KEY_NOT_FOUND', 'not-found'],
  ['KEY_WRAP_UNAVAILABLE', 'wrap-unavailable'],
  // Cloud space
  ['CLOUD_NAME_TAKEN', 'name-taken'],
  ['CLOUD_QUOTA_EXCEEDED', 'quota-exceeded'],
  ['CLOUD_FILE_TOO_LARGE', 'too-large'],
  ['CLOUD_NOT_PROVISIONED', 'not-provisioned'],
  ['CLOUD_STALE', 'stale'],
  ['CLOUD_FOLDER_NOT_EMPTY', 'folder-not-empty'],
  ['CLOUD_UPLOAD_NOT_OPEN', 'upload-closed'],
  ['CLOUD_NOT_FOUND', 'not-found'],
  ['CLOUD_KEY_INVALID', 'invalid'],
  ['CLOUD_INVALID', 'invalid'],
  ['CLOUD_UNAVAILABLE', 'network'],
  ['CLOUD_UPLOAD_INCOMPLETE', 'incomplete'],
  // Data recovery
  ['DATA_RECOVERY_SMS_INVALID', 'invalid'],
  // Contacts
  ['F51_RELATIONSHIP_NOT_FOUND', 'not-found'],
  ['F51_SEARCH_NOT_FOUND', 'not-found'],
  ['F51_RELATIONSHIP_COOLDOWN', 'cooldown'],
  ['F51_RELATIONSHIP_REQUEST_CLOSED', 'request-closed'],
  ['F51_RELATIONSHIP_NOT_ACTIVE', 'not-active'],
  ['F51_CARD_NOT_OWNED', 'card-not-owned'],
  ['F51_ADD_PROOF_INVALID', 'proof-invalid'],
  ['F51_CONTACT_SELF', 'self'],
  ['F51_SEARCH_RATE_LIMITED', 'rate-limited'],
  // Conversations and their attachments
  ['F51_CONVERSATION_NOT_FOUND', 'not-found'],
  ['F51_CONVERSATION_KEY_STALE', 'key-stale'],
  ['F51_CONVERSATION_PEER_KEY_UNAVAILABLE', 'peer-key-unavailable'],
  ['F51_CONVERSATION_MESSAGE_CONFLICT', 'conflict'],
  ['F51_CONVERSATION_MESSAGE_INVALID', 'invalid'],
  ['F51_CONVERSATION_ATTACHMENT_UNAVAILABLE', 'attachment-unavailable'],
  ['F52_CHUNK_SHA_MISMATCH', 'integrity'],
  ['F52_UPLOAD_INCOMPLETE', 'incomplete'],
  // Profiles
  ['F51_PROFILE_CONFLICT', 'conflict'],
  ['F51_PROFILE_INVALID', 'invalid'],
  ['F51_PROFILE_AVATAR_NOT_FOUND', 'not-found'],
]);

/** The reason of an answer outside 200 to 299. `code`: the one in its body, whatever stands there. */
export function classifyHttpFailure(status: number, code: unknown): ServerApiReason {
  if (typeof code === 'string') {
    const reason = CODE_REASON.get(code);
    if (reason) return reason;
    if (code.startsWith('F50_')) return status === 401 ? 'unauthenticated' : 'card-signature';
  }
  switch (status) {
    case 401:
      return 'unauthenticated';
    case 404:
      return 'not-found';
    case 429:
      return 'rate-limited';
    case 502:
    case 503:
    case 504:
      return 'network';
    default:
      return status >= 500 ? 'unknown' : 'failed';
  }
}
