/*
 * Pins what counts as complete file metadata and the exact string that binds a sealed text to its
 * message.
 */
import { expect, it } from 'vitest';
import { parseFileMeta, textContext } from './message-seal';

it('takes file metadata only whole', () => {
  // One byte takes one unit plus the tail: 64 + 2 * 4096 = 8256.
  const meta = { name: 'a', ext: 'txt', size: 1, sm3: '00', cipherSize: 8256, chunkSize: 1 };
  expect(parseFileMeta(JSON.stringify({ ...meta, more: 1 }))).toEqual(meta);
  // `JSON.stringify` drops an undefined `ext`, so that case tests a missing field.
  for (const broken of [{ chunkSize: 0 }, { ext: undefined }, { size: '1' }]) {
    expect(parseFileMeta(JSON.stringify({ ...meta, ...broken }))).toBeNull();
  }
  // 'null' and '[]' parse, but hold no fields.
  for (const text of ['', 'null', '[]', '{']) expect(parseFileMeta(text)).toBeNull();
});

it('names a message as the other side does', () => {
  const message = { conversationId: 'c', senderUserId: 'li', clientMessageId: 'm' };
  expect(textContext(message)).toBe('conv-text|c|li|m');
});
