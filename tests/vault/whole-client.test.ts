/*
 * Drives a whole client, started once for all tests, through the requests its page can make, while
 * the tests play the dialogs, the card and the computer's sleep. The first test expects an empty
 * vault, so it has to run before the others. Each later test imports its own files and doesn't
 * count on what the vault holds besides. Answers are compared at once, and whatever follows on its
 * own time is polled with `eventually`.
 */
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { TEMP_OPEN_DIR } from '#shared/vault-launch';
import { eventually } from '../client/eventually';
import { ask, PIN, spaceStatusIs, startInService, verifyPin } from '../client/in-service';
import type { Client } from '../client/start-client';
import { exportedBytes, importBytes, pickBytes, userFolder, vaultFolder, vaultIsReady } from './client-vault';

const NOT_FOUND = { state: 'failed', reason: 'not-found' };

let client: Client;
beforeAll(async () => {
  client = await startInService();
  await vaultIsReady(client);
});
afterAll(() => client?.kill());

/**
 * Reads the folder anew at each call, so it can be asked before and after a deletion. The
 * recursive listing gives names relative to the root and includes folders, which the filter drops.
 */
function filesOfVault(): string[] {
  const root = vaultFolder(client);
  const paths = readdirSync(root, { recursive: true, encoding: 'utf8' }).map((name) => join(root, name));
  return paths.filter((path) => statSync(path).isFile());
}

it('takes a file in, shows it, gives it out byte for byte, replaces it and deletes it', async () => {
  const drive = client.drives.folder('M')!;
  // The first size is 2097169 bytes, two full MiB and 17 bytes more, so the content doesn't end on
  // a round boundary.
  const [first, second] = [randomBytes(2 * 2 ** 20 + 17), randomBytes(5000)];
  expect(await ask(client, 'vault.status')).toEqual({ kind: 'ready', empty: true });

  const made = await ask(client, 'vault.createFolder', { parentId: null, name: '合同' });
  const folderId = made.state === 'completed' ? made.folder!.id : '';
  const asset = await importBytes(client, '租约.PDF', first, folderId);
  const assetId = asset.id;
  // The extension is split off the picked name and put in lower case: "租约.PDF" becomes "租约" and
  // "pdf".
  expect(asset).toMatchObject({
    name: '租约',
    extension: 'pdf',
    categoryId: 'c-document',
    source: 'local-file',
  });
  expect(await ask(client, 'vault.list', { folderId })).toEqual({
    ok: true,
    listing: { folderId, path: [{ id: folderId, name: '合同' }], folders: [], assets: [asset] },
  });
  // Comparing to a boolean keeps a mismatch from printing megabytes of differences.
  expect((await exportedBytes(client, assetId)).equals(first)).toBe(true);
  for (const path of filesOfVault()) {
    const stored = readFileSync(path);
    // Sixteen random bytes are enough to recognise the content: that they turn up by chance is
    // practically ruled out.
    expect([stored.includes('租约'), stored.includes(first.subarray(0, 16))]).toEqual([false, false]);
  }

  const { token, source } = await pickBytes(client, 'new.pdf', second, drive);
  expect(source).toBe('encrypted-space');
  // The asset keeps its id and its name, although the picked file is called "new.pdf"; the content
  // and size change.
  expect(await ask(client, 'vault.replacePicked', { token, assetId })).toMatchObject({
    state: 'completed',
    asset: { id: assetId, name: '租约', size: second.length },
  });
  const shown = await client.page.evaluate(async (id) => {
    const preview = await cvlClient.vault.preview({ assetId: id });
    // Both sides are spread into plain arrays of numbers, so that the comparison doesn't depend on
    // how a byte array gets out of the page.
    return preview.ok ? { ...preview, bytes: [...preview.bytes] } : preview;
  }, assetId);
  expect(shown).toEqual({ ok: true, kind: 'pdf', mime: 'application/pdf', bytes: [...second] });

  client.dialogs.answer({ path: join(drive, '草稿.pdf') });
  const work = await ask(client, 'vault.pickWorkTarget', { assetId });
  expect(work).toMatchObject({ state: 'picked', location: 'M:\\', baseName: '草稿' });
  // The name in the request wins over the one chosen in the dialog, and the extension comes with
  // it: "终稿" becomes "终稿.pdf".
  expect(await ask(client, 'vault.createWorkCopy', { ...work, name: '终稿' })).toEqual({
    state: 'completed',
    fileName: '终稿.pdf',
  });
  expect(readFileSync(join(drive, '终稿.pdf'))).toEqual(second);

  // The first copy still lies in the folder when the asset is opened again, so the second has to
  // get a name of its own and not overwrite it.
  for (const fileName of ['租约.pdf', '租约 (2).pdf']) {
    expect(await ask(client, 'vault.openWithApp', { assetId })).toEqual({ state: 'opened', fileName });
    await eventually(() => expect(client.opened).toContain(join(drive, TEMP_OPEN_DIR, fileName)));
    expect(readFileSync(join(drive, TEMP_OPEN_DIR, fileName))).toEqual(second);
  }

  expect(await ask(client, 'vault.deleteAsset', { assetId })).toEqual({ state: 'completed' });
  expect(await ask(client, 'vault.deleteFolder', { folderId })).toEqual({ state: 'completed' });
  expect(filesOfVault().filter((path) => path.endsWith('.c'))).toEqual([]);
  await eventually(() =>
    expect(client.events('host.vault.status').at(-1)?.payload).toMatchObject({ empty: true }),
  );
  // Names given by the user are private as well: neither those of the asset and folder nor that of
  // the work copy may reach the log.
  expect(client.log.filter((line) => /租约|合同|终稿/.test(line))).toEqual([]);
});

it('takes from a page only what a request can mean', async () => {
  const { id: assetId } = await importBytes(client, 'a.txt', 'a');
  // Picks a file anew for each import, to have a token of its own. The folder id is a number on
  // purpose, and the import must complete all the same.
  const picked = async (name: string, more: object) => {
    const { token } = await pickBytes(client, 'b.png', 'b');
    return ask(client, 'vault.importPicked', { token, name, folderId: 3, ...more });
  };
  const change = (change: unknown) => ask(client, 'vault.updateAsset', { assetId, change });

  expect(await ask(client, 'vault.asset', { assetId: 7 })).toEqual({ ok: false, reason: 'not-found' });
  // A lookup in a plain object would find this inherited key and take it for an asset.
  expect(await ask(client, 'vault.asset', { assetId: '__proto__' })).toEqual({
    ok: false,
    reason: 'not-found',
  });
  expect(await ask(client, 'vault.deleteFolder')).toEqual(NOT_FOUND);
  expect(await ask(client, 'vault.checkImportSpace')).toEqual({ state: 'unknown' });
  expect(await ask(client, 'vault.list', { folderId: 7 })).toMatchObject({ listing: { folderId: null } });
  expect(await ask(client, 'vault.preview', { assetId, kinds: ['video'] })).toMatchObject({
    reason: 'unsupported',
  });
  // A missing list is refused as a whole, while a list with wrong entries is cut down to those
  // that are usable.
  expect(await change({ kind: 'tags' })).toEqual(NOT_FOUND);
  expect(await change({ kind: 'tags', tagIds: ['t-legal', 1, null] })).toMatchObject({
    asset: { tagIds: ['t-legal'] },
  });
  expect(await change({ kind: 'category', categoryId: 5 })).toMatchObject({ asset: { categoryId: null } });
  // On import, a category of the wrong type counts as not given, so the file's own kind decides.
  // An explicit null is a choice and stays null.
  expect(await picked('b', { categoryId: 5 })).toMatchObject({ asset: { categoryId: 'c-image' } });
  expect(await picked('c', { categoryId: null })).toMatchObject({ asset: { categoryId: null } });
});

it('is shut by sleep, by a pulled card and by a kill, and holds the same each time the PIN opens it', async () => {
  const bytes = randomBytes(10_000);
  const { id } = await importBytes(client, 'kept.bin', bytes);
  const statusIs = (status: object) =>
    eventually(async () => expect(await ask(client, 'vault.status')).toMatchObject(status));
  // Each interruption waits for its effect before it is undone; a card put back at once might
  // never be noticed as gone.
  const interruptions = [
    async () => {
      client.power.suspend();
      await statusIs({ kind: 'pin-required', afterSleep: true });
      client.power.resume();
    },
    async () => {
      client.card.pull();
      await statusIs({ kind: 'card', card: { kind: 'no-card' } });
      client.card.insert();
    },
    async () => {
      await client.kill();
      await client.restart();
    },
  ];
  for (const interrupt of interruptions) {
    await interrupt();
    await statusIs({ kind: 'pin-required' });
    expect(await ask(client, 'vault.overview')).toEqual({ ok: false, reason: 'not-ready' });
    // Repeated until it is accepted, so that a refusal just after the interruption doesn't fail
    // the test.
    await eventually(async () =>
      expect(await ask(client, 'vault.verifyPin', { pin: PIN })).toEqual({ ok: true }),
    );
    await vaultIsReady(client);
    expect(await exportedBytes(client, id)).toEqual(bytes);
  }
});

it('tells a card that is pulled in the middle of a job as that, and finishes the job when it is back', async () => {
  // 40 MiB, to leave time for pulling the card while the job is still running.
  const bytes = randomBytes(40 * 2 ** 20);
  const lastJob = async () => {
    const snapshot = await ask(client, 'tasks.snapshot');
    return snapshot.kind === 'ready' ? snapshot.tasks.at(-1) : undefined;
  };
  // Takes a request that is already under way. The card goes once the newest job reports bytes
  // done, and comes back only after the request was answered, so the answer is the one given
  // without a card. Until a job is listed, the check throws and is tried again.
  const pulledDuring = async (request: Promise<unknown>) => {
    await eventually(async () =>
      expect(await lastJob()).toSatisfy((job) => job.status === 'running' && job.done > 0),
    );
    client.card.pull();
    const answer = await request;
    await spaceStatusIs(client, { kind: 'no-card' });
    client.card.insert();
    await verifyPin(client);
    await vaultIsReady(client);
    return answer;
  };

  const openDrive = () => ask(client, 'space.open', { explorer: false });
  await openDrive();
  const { token } = await pickBytes(client, 'long.pdf', bytes, client.drives.folder('M')!);
  const answer = await pulledDuring(
    ask(client, 'vault.importPicked', { token, name: 'long', folderId: null }),
  );
  expect(answer).toMatchObject({ state: 'interrupted' });
  const { id, status } = (await lastJob())!;
  expect(status).toBe('unknown');
  // The card's return alone doesn't finish the job: its outcome is unknown, so the result is
  // checked before it is resumed.
  for (const action of ['check-result', 'resume']) await ask(client, 'tasks.control', { id, action });
  // The file lies on the drive, which the card has closed.
  await eventually(async () => expect((await lastJob())?.reason).toBe('tasks.reason.space-closed'));
  await openDrive();
  await ask(client, 'tasks.control', { id, action: 'resume' });
  await eventually(async () => expect((await lastJob())?.status).toBe('completed'));
  // The interrupted answer itself serves as the question about what became of the import.
  const check = await ask(client, 'vault.checkImport', answer);
  const assetId = check.state === 'completed' ? check.asset.id : '';

  // A preview must show up among the tasks too, or the wait for a running job would not end well.
  expect(await pulledDuring(ask(client, 'vault.preview', { assetId }))).toEqual({
    ok: false,
    reason: 'not-ready',
  });
  const folder = userFolder(client);
  client.dialogs.answer({ path: join(folder, 'long.pdf') });
  const target = await ask(client, 'vault.pickExport', { assetId });
  expect(await pulledDuring(ask(client, 'vault.exportPicked', target))).toMatchObject({
    reason: 'not-ready',
  });
  // The broken export may leave neither the target nor a partial file behind.
  expect(readdirSync(folder)).toEqual([]);
  expect((await exportedBytes(client, assetId)).equals(bytes)).toBe(true);
});
