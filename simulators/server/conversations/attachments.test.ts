/*
 * Takes one upload through a real folder on the disk. Completing is tried with no chunk, then with
 * something unreadable in its place, and at last with the chunk itself, which must then come back
 * unchanged.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { Store } from '../frame/store';
import { Attachments } from './attachments';

it('takes a chunk for missing only where there is none, not where the disk fails to give it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'attachments-'));
  const store = new Store(folder);
  const attachments = new Attachments(store);
  store.open();
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  const cipherSm3 = createHash('sm3').update('content').digest('hex');
  const owner = { conversationId: 'conversation', userId: 'li' };
  // The 7 bytes of 'content' fit into one chunk, so index 0 is all that is expected.
  const { attachmentId } = attachments.begin({ ...owner, ciphertextSize: 7, cipherSm3 });
  const ref = { ...owner, attachmentId };
  await expect(attachments.complete(ref, cipherSm3)).rejects.toMatchObject({ code: 'F52_UPLOAD_INCOMPLETE' });
  // A folder can't be read as a file.
  mkdirSync(attachments.pathOf(attachmentId, 0), { recursive: true });
  // The disk's own error must come through, not the refusal for a missing chunk.
  await expect(attachments.complete(ref, cipherSm3)).rejects.toMatchObject({ code: 'EISDIR' });
  rmSync(attachments.pathOf(attachmentId, 0), { recursive: true });
  // Neither failure has marked the upload complete, so the chunk is still written.
  await attachments.putChunk(ref, 0, Buffer.from('content'));
  await attachments.complete(ref, cipherSm3);
  expect(String(await attachments.chunk(ref, 0))).toBe('content');
});
