/*
 * Sends a running client whatever a page could send, and checks what comes back. Setup opens the
 * drive, puts a marked picture into vault and cloud, and keeps the ids in `known`. The tests then
 * send one set of fields with all of `METHODS`: bad values first, then the real ids while the
 * owner is signed out, replaced by another account, without a PIN or without the card. Session and
 * card carry over from test to test, so their order counts; the last one stops the client and
 * searches its files and log.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { CLIENT_METHOD_ROUTES } from '../../src/main/method-routes';
import { importBytes, vaultIsReady } from '../vault/client-vault';
import { eventually } from './eventually';
import { ask, PASSWORD, PHONE, PIN, signIn, spaceStatusIs, startInService, verifyPin } from './in-service';
import type { Client } from './start-client';

// One client, and one story: each case goes on where the one before has ended.
let client: Client;
let known: { assetId: string; id: string; taskId: string; folderId: null };

/** In every name and content of the owner's. */
const MARK = 'Zq7Mark';

/** Without those that only end, wait or move the window, and those that hand their record on unread. */
const METHODS = Object.keys(CLIENT_METHOD_ROUTES).filter(
  (method) => !/^(window|dev|nav)\.|logout|login|unbindThisPc|lossReport|recheckConnection/.test(method),
);
/**
 * One value goes out under all these names at once, and a handler picks those it reads. A field
 * with another name isn't tried with the bad values until it stands here.
 */
const FIELDS =
  `action assetId at avatar by capacityGb change clientMessageId conversationId displayName drive fileName
  folderId id kinds maxFileBytes name opId parentId password phone pin query relationshipId requestId rev seq smsCode
  tagIds targetGiB taskId text token userId`.split(/\s+/);

beforeAll(async () => {
  client = await startInService();
  await vaultIsReady(client);
  const { id: assetId } = await importBytes(client, `${MARK}.png`, MARK.repeat(1000));
  await ask(client, 'vault.createFolder', { name: MARK });
  await ask(client, 'cloud.status');
  const upload = await ask(client, 'cloud.startUploadFromAsset', { assetId, name: `${MARK}.png` });
  await eventually(async () => expect(await ask(client, 'cloud.task', upload)).toEqual({ state: 'done' }));
  const listing = await ask(client, 'cloud.list');
  if (!listing.ok || !('taskId' in upload)) throw new Error('nothing was uploaded');
  known = { assetId, id: listing.items[0]!.id, taskId: upload.taskId, folderId: null };
  // Given ahead, because a request in the sweeps may open a system dialog that nobody is there to
  // answer.
  client.dialogs.answer(...Array<'close'>(100).fill('close'));
});
afterAll(() => client?.kill());

/** The methods that fail, or whose answer holds something of the owner's. */
async function askEverything(params: unknown): Promise<{ failed: string[]; telling: string[] }> {
  const [failed, telling]: [string[], string[]] = [[], []];
  for (const method of METHODS) {
    const answer = await client.invoke(method, params);
    if (!answer.ok) failed.push(method);
    // Content handed over as bytes need not show the mark as text in JSON, so a `bytes` field
    // counts as telling too.
    if (new RegExp(`${MARK}|"bytes"`).test(JSON.stringify(answer))) telling.push(method);
  }
  return { failed, telling };
}

/**
 * `failed` must be empty as well: a request that may tell nothing still has to be answered, not
 * end in an error.
 */
const NOTHING = { failed: [], telling: [] };

// Each value breaks a different step: `..` climbs when it lands in a path, a lone surrogate makes
// `encodeURIComponent` throw, and the record throws when turned into text, since neither of its
// conversion members is a function.
it.each<[string, unknown]>([
  ['a way up', '..'],
  ['half a character', '\ud800'],
  ['a record that is neither text nor number', { toString: 1, valueOf: 1 }],
])(
  'answers every request whose fields hold %s, and asks the service only where it should',
  async (_case, value) => {
    const before = client.server.log().length;
    const { failed, telling } = await askEverything(Object.fromEntries(FIELDS.map((name) => [name, value])));
    expect(failed).toEqual([]);
    // Shows that the search can find something: with the drive open, the overview does hold the
    // mark.
    expect(telling).toContain('vault.overview');
    const paths = client.server
      .log()
      .slice(before)
      .map(({ path }) => path);
    // A `..` used as a path segment takes away the one before it: `/v1/x/../end` arrives as
    // `/v1/end`, and `/v1/cloud/x/..` as `/v1/cloud/`.
    expect(paths.filter((path) => /^\/v1\/(cloud\/|end|messages)$/.test(path))).toEqual([]);
  },
  120_000,
);

it('tells nothing once a failed sign-in has shown the owner as signed out, though the drive is open', async () => {
  await ask(client, 'account.login', { phone: PHONE, password: 'not the password' });
  expect(await ask(client, 'account.state')).toEqual({ authState: 'Unauthenticated', maskedPhone: null });
  expect(await askEverything(known)).toEqual(NOTHING);
});

it('tells nothing to another account', async () => {
  const phone = '13800000002';
  await ask(client, 'account.sendRegisterSms', { phone });
  await ask(client, 'account.verifyRegisterSms', { phone, smsCode: client.server.smsCode(phone) });
  expect(await ask(client, 'account.register', { phone, password: PASSWORD })).toMatchObject({ ok: true });
  await eventually(async () => expect((await ask(client, 'space.status')).kind).not.toBe('checking'));
  await ask(client, 'space.verifyPin', { pin: PIN });
  expect(await askEverything(known)).toEqual(NOTHING);
});

it('tells nothing before the PIN, nor without the card', async () => {
  await ask(client, 'settings.logout');
  await signIn(client);
  await spaceStatusIs(client, { kind: 'pin-required' });
  expect(await askEverything(known)).toEqual(NOTHING);

  // Opens everything again, so that pulling the card is what has to shut it. Otherwise the second
  // sweep could pass merely because the PIN was still due.
  await verifyPin(client);
  await vaultIsReady(client);
  client.card.pull();
  await spaceStatusIs(client, { kind: 'no-card' });
  expect(await askEverything(known)).toEqual(NOTHING);
});

it('has left no name, content, PIN or password in its files or its log', async () => {
  await client.stop();
  // Text may lie on disk in either encoding: `Zq` is 5A 71 in UTF-8, but 5A 00 71 00 in UTF-16LE.
  const secrets = [MARK, PIN, PASSWORD, PHONE].flatMap((text) => [
    Buffer.from(text),
    Buffer.from(text, 'utf16le'),
  ]);
  const tells = (bytes: Buffer) => secrets.some((secret) => bytes.includes(secret));
  const files = [join(client.folders.config, 'CvlClient'), client.drives.folder('D')!]
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name)),
    )
    // The space file is the card driver's work, and 50 GiB long.
    .filter((path) => statSync(path).isFile() && !path.endsWith('.vhdx'));
  expect(files.length).toBeGreaterThan(10);
  expect(files.filter((path) => path.includes(MARK) || tells(readFileSync(path)))).toEqual([]);
  expect(
    client.log.filter((line) => tells(Buffer.from(line)) || line.includes('unexpected failure')),
  ).toEqual([]);
});
