import { INITIAL_CONVERSATION_STATUS } from '#shared/conversation';

/** States that the page reads as it starts and whose host doesn't exist yet. Whoever adds the host takes out its line. */
export const INITIAL_STATES = {
  'conversation.status': () => INITIAL_CONVERSATION_STATUS,
};
