import { type CardLevers, cardLevers } from '../../simulators/card/levers';

/** The cards of one client: their levers, and the variables that lead the client to them. */
export interface ClientCards extends CardLevers {
  readonly env: Readonly<Record<string, string>>;
}

/** The cards that lie in this folder, with the computer they know. */
export function cardIn(folder: string): ClientCards {
  return { ...cardLevers(folder), env: { CVL_NATIVE_HOST: '1', CVL_CARD_FOLDER: folder } };
}
