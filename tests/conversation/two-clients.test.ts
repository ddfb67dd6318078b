/*
 * Drives two whole clients against one service, by the requests that a page makes, and checks what
 * each shows, saves and logs. The tests share one conversation and depend on their order: the two
 * texts take seq 1 and 2, the three files 3 to 5, and the text sent during the kill comes after
 * them. Counts in later tests, such as five items or three unread, are sums over the earlier ones,
 * so a message added anywhere shifts them.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { PickForSendResult } from '#shared/conversation';
import { eventually } from '../client/eventually';
import { ask, verifyPin } from '../client/in-service';
import type { Client } from '../client/start-client';
import { exportedBytes, importBytes, userFolder, vaultIsReady } from '../vault/client-vault';
import { conversationsAreReady, startContacts, timelineOf } from './contacts';

let li: Client;
let wu: Client;
let conversationId: string;
let stop: () => Promise<void>;

beforeAll(async () => {
  ({ li, wu, conversationId, stop } = await startContacts());
  // The vaults are needed by the file test, which imports an asset and saves into the vault.
  await Promise.all([li, wu].map(vaultIsReady));
});
// When startContacts has failed there is no stop, and the first error should stay the one that is
// reported.
afterAll(() => stop?.());

/**
 * Gives false while the list is refused, which no expected list matches, so a surrounding
 * eventually tries again.
 */
async function listOf(client: Client) {
  const list = await ask(client, 'conversation.list');
  return list.ok && list.conversations;
}

it('brings texts both ways by itself, and tells the sender of their delivery', async () => {
  expect(await ask(li, 'conversation.sendText', { conversationId, text: '你好 😀' })).toMatchObject({
    seq: 1,
  });
  // Nothing asks wu's client to look for messages here; the text has to come by itself.
  await eventually(async () => expect(await listOf(wu)).toMatchObject([{ lastText: '你好 😀', unread: 1 }]));
  expect(await ask(wu, 'conversation.markRead', { conversationId, upToSeq: 1 })).toBe(true);
  await ask(wu, 'conversation.sendText', { conversationId, text: 'hello' });
  // Needs no waiting, since both the read mark and the text come from wu's own client.
  expect(await listOf(wu)).toMatchObject([{ lastText: 'hello', lastFromMe: true, unread: 0 }]);
  // Delivery is known for one's own messages alone; a received one has null there.
  await eventually(async () =>
    expect(await timelineOf(li, conversationId, 2)).toMatchObject([
      { fromMe: true, text: '你好 😀', delivered: true },
      { fromMe: false, text: 'hello', delivered: null },
    ]),
  );
});

it('saves a file from each of the three sources to each of the three places', async () => {
  // Takes the place first and gives a function for it. The file is written where that place lies,
  // and the dialog gets its answer before the request that opens it.
  const fromDisk = (at: string) => (from: Client, name: string, bytes: Buffer) => {
    const path = join(at === 'space' ? from.drives.folder('M')! : userFolder(from), name);
    writeFileSync(path, bytes);
    from.dialogs.answer({ path });
    return ask(from, 'conversation.pickFileForSend', { at });
  };
  const sources: Record<string, (from: Client, name: string, bytes: Buffer) => Promise<PickForSendResult>> = {
    local: fromDisk('local'),
    space: fromDisk('space'),
    assets: async (from, name, bytes) =>
      ask(from, 'conversation.pickAssetForSend', { assetId: (await importBytes(from, name, bytes)).id }),
  };

  // The seq of the last text in the test before. It is raised once for each file sent, up to 5.
  let seq = 2;
  for (const [source, pickFile] of Object.entries(sources)) {
    // The file from the space goes the other way, so both clients send and both receive.
    const [from, to] = source === 'space' ? [wu, li] : [li, wu];
    // A size of 1,053,576 bytes, a little over 1 MiB, so the content doesn't end on a round
    // boundary. The name has a space and letters outside ASCII.
    const [name, bytes] = [`报告 ${source}.pdf`, randomBytes(2 ** 20 + 5000)];
    const pick = await pickFile(from, name, bytes);
    if (pick.state !== 'picked') throw new Error(JSON.stringify(pick));
    expect(pick).toMatchObject({ fileName: name, extension: 'pdf', size: bytes.length, source });
    expect(await ask(from, 'conversation.sendPicked', { conversationId, token: pick.token })).toMatchObject({
      state: 'sent',
    });
    seq += 1;
    expect((await timelineOf(to, conversationId, seq)).at(-1)?.file).toEqual({
      name,
      ext: 'pdf',
      size: bytes.length,
    });

    for (const [at, folder] of [
      ['local', userFolder(to)],
      ['space', to.drives.folder('M')!],
    ] as const) {
      to.dialogs.answer({ path: join(folder, name) });
      expect(await ask(to, 'conversation.saveFile', { conversationId, seq, at })).toEqual({ state: 'saved' });
      expect(readFileSync(join(folder, name)).equals(bytes)).toBe(true);
      // A finished save must leave no partial file beside the saved one.
      expect(readdirSync(folder).filter((entry) => entry.endsWith('.cvl-part'))).toEqual([]);
    }
    // The name is given without an extension; the asset still has to get pdf from the file.
    const saved = await ask(to, 'conversation.saveToVault', {
      conversationId,
      seq,
      name: source,
      folderId: null,
    });
    if (saved.state !== 'completed') throw new Error(JSON.stringify(saved));
    expect(saved.asset).toMatchObject({ name: source, extension: 'pdf', source: 'conversation' });
    expect((await exportedBytes(to, saved.asset.id)).equals(bytes)).toBe(true);
  }
});

it('reads leniently what the page sends', async () => {
  const refusal = (reason: string) => ({ state: 'failed', reason });
  expect(await ask(li, 'conversation.respond', { requestId: 'r', action: 'block' })).toEqual(
    refusal('failed'),
  );
  expect(await ask(li, 'conversation.saveFile', { conversationId, seq: 0 })).toEqual(refusal('not-found'));
  expect(await ask(li, 'conversation.sendText', { conversationId, text: 7 })).toEqual(refusal('empty'));
  expect(await ask(li, 'conversation.markRead', { conversationId, upToSeq: '1' })).toBe(false);
  // A beforeSeq that isn't a number counts as none, so the whole newest page comes: two texts and
  // three files.
  const newest = await ask(li, 'conversation.timeline', { conversationId, beforeSeq: '2' });
  expect(newest.ok && newest.items.length).toBe(5);
});

it('has after a kill and the PIN what was sent meanwhile, and its remarks', async () => {
  const userId = ((await listOf(wu)) || [])[0]?.counterpartUserId;
  await ask(wu, 'conversation.setRemark', { userId, remark: '老李' });
  // The kill comes before li sends, so wu can learn of the text only after the restart.
  await wu.kill();
  await ask(li, 'conversation.sendText', { conversationId, text: 'still there?' });
  await wu.restart();
  expect(await ask(wu, 'conversation.list')).toEqual({ ok: false, reason: 'not-ready' });
  await verifyPin(wu);
  await conversationsAreReady(wu);
  // Unread are seq 3 and 5, the files that li sent, and this text. Seq 1 was marked read, and 2
  // and 4 are wu's own.
  await eventually(async () =>
    expect(await listOf(wu)).toMatchObject([{ lastText: 'still there?', remark: '老李', unread: 3 }]),
  );
  // Neither log may hold a message, a file name or a remark. Comparing with an empty list shows
  // the offending lines when it fails.
  expect([...li.log, ...wu.log].filter((line) => /你好|still there|报告|老李/.test(line))).toEqual([]);
});
