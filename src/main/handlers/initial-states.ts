import { INITIAL_CONVERSATION_STATUS } from '#shared/conversation';
import { INITIAL_VAULT_STATUS } from '#shared/vault';

/** States that the page reads as it starts and whose host doesn't exist yet. Whoever adds the host takes out its line. */
export const INITIAL_STATES = {
  'vault.status': () => INITIAL_VAULT_STATUS,
  'conversation.status': () => INITIAL_CONVERSATION_STATUS,
};
