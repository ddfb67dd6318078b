/*
 * Seals messages with the sender's key ring and puts them straight into the simulated service,
 * past the sender's own client. Sealing runs through the whole list first, as a generator that
 * `inBatches` drives on the card, and fills `sealed`. Then the ring's keys are cleared, and the
 * messages are sent in list order.
 */
import { randomUUID } from 'node:crypto';
import type { NewMessage } from '../../simulators/server/conversations/messages';
import { inBatches } from '../../src/main/gm/card-batches';
import { fileMetaContext, MESSAGE_SUITE, sealWithKey, textContext } from '../../src/main/gm/message-seal';
import type { Server } from '../client/server';
import type { Person } from './people';

export interface Forged extends Partial<NewMessage> {
  plaintext: string;
}

/** Puts messages of this person into the service as another program might: all at once, and with any content. */
export async function forge({ world }: Server, from: Person, conversationId: string, all: readonly Forged[]) {
  // This ring belongs to the call alone, so clearing it below leaves the person's other rings as
  // they are.
  const ring = from.keyrings.create();
  const newKey = async (purpose: 'conv-text' | 'conv-file') => {
    const { keyId, wrapSelf } = await ring.keys.createKey({ purpose, objectRef: 'forged', conversationId });
    return { keyId, wrap: wrapSelf };
  };
  const textKey = await newKey('conv-text');
  const sealed: NewMessage[] = [];
  async function* seal() {
    for (const { plaintext, kind = 'text', ...changes } of all) {
      const identity = { conversationId, senderUserId: from.userId, clientMessageId: randomUUID() };
      // Texts share one key; a file gets a new one.
      const key = kind === 'file' ? await newKey('conv-file') : textKey;
      const context = (kind === 'file' ? fileMetaContext : textContext)(identity);
      // Texts share a key, so each needs its own number: the third message is sealed with 3, as
      // two are in `sealed` by then.
      const ciphertext = await sealWithKey(ring, key, sealed.length + 1, Buffer.from(plaintext), context);
      const { clientMessageId } = identity;
      // Spread last, `changes` wins over what was sealed: a forged `clientMessageId` no longer
      // fits the context of its ciphertext.
      sealed.push({ clientMessageId, suite: MESSAGE_SUITE, keyId: key.keyId, kind, ciphertext, ...changes });
      yield 6;
    }
  }
  await inBatches(ring.card, seal());
  await ring.keys.clear();
  for (const message of sealed) {
    world.messages.send(world.conversations.get(conversationId, from.userId), from.userId, message);
  }
}

/**
 * `numbered(3, 5)` gives the texts 5, 6 and 7.
 */
export function numbered(count: number, first = 1): Forged[] {
  return Array.from({ length: count }, (_, at) => ({ plaintext: String(first + at) }));
}
