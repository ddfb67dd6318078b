import { INITIAL_CONVERSATION_STATUS } from '#shared/conversation';

/** What the page reads as it starts, for a window without the hosts. */
export const INITIAL_STATES = {
  'conversation.status': () => INITIAL_CONVERSATION_STATUS,
};
