/*
 * Encrypts one file into several objects with everything that must outlive the process kept in one
 * folder: the card's state, the wrapped key and a checkpoint beside each object. A later run on
 * the same folder finds the same key again and takes up the work from there.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCardAdapter } from '@corvel/card-adapter';
import { makeAdapterGmPort } from '@corvel/card-host';
import { startChild } from '@corvel/desktop/chromium/child';
import { createNativeHostBindingFactory } from '@corvel/native-card';
import { createNativeHostSpawner } from '@corvel/shell-host/native-host-spawner';
import { toWindows } from '@corvel/windows-files';
import { encryptFileResumable } from '../../src/main/gm/encrypt-file';
import { withLastingSlots } from '../../src/main/gm/lasting-slots';

/**
 * This is built output, so the client has to be built before this can run.
 */
const CARD_HOST = join(import.meta.dirname, '..', '..', 'dist', 'main', 'native-host.js');

/**
 * Encrypts "plain" in the folder, on the card in the folder, into each of the objects, and goes on from the last
 * checkpoint of those begun earlier. Once `stopAfter` bytes are done it stands still and says so.
 */
export async function sealAll(folder: string, objects: string[], stopAfter: number): Promise<unknown[]> {
  const bindingFactory = createNativeHostBindingFactory(
    createNativeHostSpawner({
      entryPath: toWindows(CARD_HOST),
      // The card host is a child process and learns from its environment where the card lies.
      startChild: (options) =>
        startChild({ ...options, env: { ...options.env, CVL_CARD_FOLDER: join(folder, 'card') } }),
    }),
  );
  const adapter = createCardAdapter({ bindingFactory, presencePollMs: 0 });
  const card = withLastingSlots(
    makeAdapterGmPort(
      () => adapter,
      (operation) => operation(),
    ),
  );

  const keyFile = join(folder, 'key');
  // Only the first run makes a key. Later ones must load the same wrap, or the rest of an object
  // would be encrypted under another key than its beginning.
  if (!existsSync(keyFile)) {
    writeFileSync(keyFile, (await card.generateSessionKey(await card.encPublicKey())).wrap);
  }
  const { slot } = await card.importSessionKey(new Uint8Array(readFileSync(keyFile)));
  const cipher = { card, slot, keyId: 'a'.repeat(32), tweakBase: 0, context: 'test' };

  const pathOf = (name: string) => toWindows(join(folder, name));
  const results: unknown[] = [];
  for (const object of objects) {
    const checkpointFile = join(folder, `${object}.checkpoint`);
    const sealed = await encryptFileResumable(cipher, pathOf('plain'), pathOf(object), {
      resume: existsSync(checkpointFile) ? JSON.parse(readFileSync(checkpointFile, 'utf8')) : undefined,
      plainDigest: true,
      // Written synchronously, so the checkpoint is in its file before the encryption goes on.
      onCheckpoint: async (checkpoint) => writeFileSync(checkpointFile, JSON.stringify(checkpoint)),
      onProgress: async (done) => {
        if (done < stopAfter) return;
        process.send?.('standing still');
        // This promise never settles, so an encryption that waits for it gets no further, and the
        // parent can end the process at a known point. With a `stopAfter` beyond the file's
        // length, the run completes.
        await new Promise(() => undefined);
      },
    });
    results.push(sealed);
  }
  // Reached only when every object is done.
  await adapter.destroy();
  return results;
}
