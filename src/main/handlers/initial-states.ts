import { INITIAL_CONVERSATION_STATUS } from '#shared/conversation';
import { INITIAL_SPACE_STATUS } from '#shared/space';
import { INITIAL_VAULT_STATUS } from '#shared/vault';

/** States that the page reads as it starts and whose host doesn't exist yet. Whoever adds the host takes out its line. */
export const INITIAL_STATES = {
  'space.status': () => INITIAL_SPACE_STATUS,
  'vault.status': () => INITIAL_VAULT_STATUS,
  'conversation.status': () => INITIAL_CONVERSATION_STATUS,
};
