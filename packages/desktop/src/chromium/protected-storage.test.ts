/*
 * Tries the storage on real files, with a new folder for each test. A second storage on the same
 * folder plays the next start, since the key is cached per storage and a new one has to read it
 * from the file.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createProtectedStorage } from './protected-storage';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'protected-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

it('reads at the next start what it protected, and shows nobody the text or the key', () => {
  const sealed = createProtectedStorage(() => folder).encrypt('会话 token');
  expect(createProtectedStorage(() => folder).decrypt(sealed)).toBe('会话 token');
  expect(Buffer.from(sealed).includes('token')).toBe(false);
  if (process.platform !== 'win32') {
    // No permission bit for the group or for others may be set.
    expect(statSync(join(folder, 'protected-storage.key')).mode & 0o077).toBe(0);
  }
});

it('refuses what was changed, or protected by somebody else', () => {
  const storage = createProtectedStorage(() => folder);
  const sealed = storage.encrypt('text');
  // Flips one bit in the last byte, which belongs to the encrypted content, so the authentication
  // tag no longer fits.
  const changed = sealed.map((byte, index) => (index === sealed.length - 1 ? byte ^ 1 : byte));
  const others = createProtectedStorage(() => join(folder, 'other')).encrypt('text');
  // The other folder has a key of its own, and three bytes are fewer than the 29 that version,
  // nonce and tag take.
  for (const bytes of [changed, others, new Uint8Array(3)]) expect(() => storage.decrypt(bytes)).toThrow();
});

it('says so when it can keep no key', () => {
  // A plain file stands where a parent folder would have to be, so the key can be neither read nor
  // made.
  writeFileSync(join(folder, 'file'), '');
  expect(createProtectedStorage(() => join(folder, 'file', 'below')).isAvailable()).toBe(false);
});

it('removes the copy of the key that a killed run left', () => {
  createProtectedStorage(() => folder).isAvailable();
  writeFileSync(join(folder, 'protected-storage.key.4711.tmp'), 'key');
  // It takes a new storage: the first has its key cached and wouldn't look for drafts again.
  createProtectedStorage(() => folder).isAvailable();
  expect(readdirSync(folder)).toEqual(['protected-storage.key']);
});
