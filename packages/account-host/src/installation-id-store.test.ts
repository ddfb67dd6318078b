import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { smallFiles, toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { InstallationIdStore, installationIdKeychainFromCodec } from './installation-id-store';

const codec = {
  isAvailable: () => true,
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
};

let native: string;
let sentinelPath: string;
let keychainPath: string;
beforeEach(() => {
  native = mkdtempSync(join(tmpdir(), 'installation-'));
  sentinelPath = `${toWindows(native)}\\id.json`;
  keychainPath = `${toWindows(native)}\\id.enc`;
});
afterEach(() => rmSync(native, { recursive: true }));

/** Of a program that is killed right before its `dying`th write. */
function storeOf(dying = Number.POSITIVE_INFINITY) {
  let writes = 0;
  const files = {
    ...smallFiles,
    replace: (path: string, data: string | Uint8Array) => {
      if (++writes >= dying) throw new Error('killed');
      smallFiles.replace(path, data);
    },
  };
  const keychain = installationIdKeychainFromCodec(codec, keychainPath, files);
  return new InstallationIdStore({ sentinelPath, keychain, files, now: () => 5000, newId: () => 'new' });
}

const sentinel = (state: object) =>
  JSON.stringify({ schemaVersion: 1, storageEpoch: 3, createdAt: 1, updatedAt: 2, ...state });
const stable = sentinel({ installationId: 'a', rotateState: 'stable' });
const rotating = sentinel({ installationId: 'a', rotateState: 'rotating', previousInstallationId: 'b' });

it.each<[string, string | null, string | null, string, string | null]>([
  ['stable', stable, 'a', 'reused', 'a'],
  ['stable, keychain behind', stable, 'b', 'reconciled-from-sentinel', 'a'],
  ['rotating, keychain written', rotating, 'a', 'finalized-stable', 'a'],
  ['rotating, keychain behind', rotating, 'b', 'restart-rotate', 'a'],
  ['missing, keychain there', null, 'b', 'rebuilt-from-keychain', 'b'],
  ['nothing there', null, null, 'fresh', 'new'],
  ['of a later version', stable.replace('"schemaVersion":1', '"schemaVersion":2'), 'a', 'fail-closed', null],
  ['half a file', stable.slice(0, 40), 'a', 'fail-closed', null],
])('resolves a sentinel that is %s', (_case, inSentinel, inKeychain, outcome, id) => {
  if (inSentinel) smallFiles.replace(sentinelPath, inSentinel);
  if (inKeychain) smallFiles.replace(keychainPath, codec.encrypt(inKeychain));
  expect(storeOf().resolve()).toMatchObject({ installationId: id, outcome });
  expect(storeOf().resolve()).toMatchObject({
    installationId: id,
    outcome: outcome === 'fail-closed' ? outcome : 'reused',
  });
  if (outcome === 'fail-closed') expect(smallFiles.read(sentinelPath)?.toString()).toBe(inSentinel);
});

it('comes out of a kill before any write with one lasting id', () => {
  const ids = [1, 2, 3].map((dying) => {
    rmSync(native, { recursive: true });
    expect(() => storeOf(dying).resolve()).toThrow('killed');
    const { installationId } = storeOf().resolve();
    expect(storeOf().resolve()).toMatchObject({ installationId, outcome: 'reused' });
    return installationId;
  });
  expect(ids).toEqual(['new', 'new', 'new']);
});
