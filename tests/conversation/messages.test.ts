/*
 * Runs two clients, Li and Wu, against one simulated service and compares what each shows with
 * what the service holds. `withPair` fills the shared variables that the tests and helpers read.
 * Failures come in two ways: `server.fault` spoils a request at the service, and a spy on the
 * global `fetch` holds back, changes or drops what passes between it and a client. A fault or spy
 * has to be in place before the step that should meet it.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { toNative, windowsPath } from '@corvel/windows-files';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import type { NewMessage } from '../../simulators/server/conversations/messages';
import { MessageStore } from '../../src/main/conversation/message-store';
import { GmKeyError } from '../../src/main/gm/key-error';
import { EPOCH_MAX_AGE_MS } from '../../src/main/gm/message-seal';
import { cipherSizeOf } from '../../src/main/gm/object-format';
import { eventually } from '../client/eventually';
import type { Server } from '../client/server';
import { registerKey, storedObject } from '../crypto/stored-object';
import { sm3Of } from '../vault/shelf';
import { PIN } from './conversation-area';
import { forge, numbered } from './forge';
import { withPair } from './pair';
import { type Person, watchRequests } from './people';
import { namesIn } from './user';

let server: Server;
let li: Person;
let wu: Person;
let id: string;
withPair((pair) => ({ server, li, wu, conversationId: id } = pair));
// Without this a spy on `fetch` or on the clock would reach into the next test.
afterEach(() => void vi.restoreAllMocks());

const MESSAGES = '/conversations/*/messages';
/**
 * The highest number that this person has confirmed to the service; 0 while there is none.
 */
const deliveredTo = ({ userId }: Person) => server.world.conversations.get(id, userId).delivered[userId] ?? 0;
const check = (clientMessageId: string) => li.ask('conversation.checkSend', { clientMessageId });

/** Has what the service answers to the next message pass through `spoil`. */
function onAnswerToSend(spoil: (answer: Response) => Promise<Response>): void {
  // Taken before the spy is set; read later, it would be the spy, which would call itself without
  // end.
  const { fetch } = globalThis;
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (init?.method !== 'POST' || !String(url).endsWith('/messages')) return fetch(url, init);
    // Restored before `spoil` runs, so that a sync made inside it, and each later send, goes
    // through the real `fetch`.
    spy.mockRestore();
    return spoil(await fetch(url, init));
  });
}

/** Keeps the next message from the service until the function that it gives is called. */
function delaySend(): () => Promise<unknown> {
  const { fetch } = globalThis;
  // Rejects until a send is caught, so a test whose text never left fails with a clear reason.
  let arrive = (): Promise<unknown> => Promise.reject(new Error('nothing was sent'));
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
    if (init?.method !== 'POST' || !String(url).endsWith('/messages')) return fetch(url, init);
    spy.mockRestore();
    arrive = () => fetch(url, init);
    // `fetch` rejects with a `TypeError` when the network fails, so the client cannot tell this
    // from a lost connection.
    throw new TypeError('no answer');
  });
  // Looks `arrive` up at the time of the call, because it is set only once the request has been
  // caught.
  return () => arrive();
}

/**
 * Needs a fault or spy set beforehand. A send that ends in another state throws with the whole
 * result, which tells why no open send came about.
 */
async function openSend(text: string): Promise<string> {
  const result = await li.say(id, text);
  if (result.state !== 'unknown') throw new Error(JSON.stringify(result));
  return result.clientMessageId;
}

describe('sending', () => {
  it('keeps the order of texts written at once, under one key until that is too old', async () => {
    const keys = watchRequests(server, 'POST', /keys$/);
    await li.book();
    const before = keys().length;
    // Eight texts: one begins with a byte order mark, which a decoder may swallow, and one has
    // 10,000 UTF-16 units, or 20,000 bytes in UTF-8.
    const texts = ['\ufeffone', '😀'.repeat(5000), ...'abcdef'];
    await Promise.all(texts.map((text) => li.say(id, text)));
    expect(keys().length - before).toBe(1);
    // Only the next reading of the clock is moved, to one second past the age limit; those after
    // it are real again.
    vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() + EPOCH_MAX_AGE_MS + 1000);
    await li.say(id, 'later');
    expect(keys().length - before).toBe(2);
    expect(await wu.received(id)).toEqual([...texts, 'later']);
  });

  it.each([502, 504])(
    "takes a gateway's %i for an open outcome, and its 404 for no answer",
    async (status) => {
      // The service has already taken the text by now, and only its answer is replaced. That is
      // why the last check can find it as number 1.
      onAnswerToSend(async () => new Response('gateway', { status }));
      const clientMessageId = await openSend('once');
      // A bare 404 does not come from the service's own records, so the check fails and the text
      // must stay open, neither sent nor unsent.
      server.fault({ path: `${MESSAGES}/by-client-id/*`, how: { status: 404 } });
      expect(await check(clientMessageId)).toEqual({ state: 'failed', reason: 'failed' });
      expect(await li.pending(id)).toEqual([
        { clientMessageId, conversationId: id, text: 'once', state: 'unknown' },
      ]);
      expect(await li.ask('conversation.pendingSummary')).toEqual([
        { conversationId: id, unknown: 1, sending: 0 },
      ]);
      expect(await check(clientMessageId)).toEqual({ state: 'sent', seq: 1 });
      expect(await li.page(id)).toMatchObject({ items: [{ text: 'once', delivered: false }], pending: [] });
    },
  );

  it('keeps a text one message when its first request arrives after it was sent again', async () => {
    const arriveLate = delaySend();
    // The held request has not arrived, so here the service truly has no such message.
    expect(await check(await openSend('once'))).toEqual({ state: 'not-sent' });
    expect(await li.say(id, 'once')).toMatchObject({ state: 'sent', seq: 1 });
    // The late request now meets a service that already has the text. One message remains only if
    // both requests carry the same identity.
    await arriveLate();
    expect(await wu.received(id)).toEqual(['once']);
    // After a confirmed send the same words are a new message: the identity is reused for an
    // unsettled text only.
    await li.say(id, 'once');
    expect(await wu.received(id)).toEqual(['once', 'once']);
  });

  it('keeps it one message, too, when sending it again has failed before', async () => {
    const arriveLate = delaySend();
    await check(await openSend('once'));
    server.fault({ method: 'POST', path: MESSAGES, how: { status: 503 } });
    expect(await li.say(id, 'once')).toMatchObject({ state: 'failed' });
    // The first request arrives between two attempts. The next one must still carry its identity
    // and so gets number 1, not 2.
    await arriveLate();
    expect(await li.say(id, 'once')).toMatchObject({ state: 'sent', seq: 1 });
    expect(await wu.received(id)).toEqual(['once']);
  });

  it('takes a text that arrives during its check for sent, and the same text after it for another', async () => {
    const arriveLate = delaySend();
    const clientMessageId = await openSend('ok');
    // The spy of `delaySend` is gone once `openSend` has returned, so this is the real `fetch`.
    const { fetch } = globalThis;
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      // The answer is fetched first and still says that nothing is there. Then the text arrives
      // and is synced before the check sees that answer, so the check must go by what the sync
      // brought and not by the older answer.
      const answer = await fetch(url, init);
      if (!String(url).includes('/by-client-id/')) return answer;
      await arriveLate();
      await li.sync();
      return answer;
    });
    expect(await check(clientMessageId)).toEqual({ state: 'sent', seq: 1 });
    await li.say(id, 'ok');
    expect(await wu.received(id)).toEqual(['ok', 'ok']);
  });

  it('settles an open send when the sync brings its message', async () => {
    // The service keeps the message and only the answer is lost, so the sync has something to
    // bring.
    server.fault({ method: 'POST', path: MESSAGES, how: 'cut-after' });
    await openSend('once');
    await li.sync();
    expect([await li.pending(id), await li.texts(id)]).toEqual([[], ['once']]);
  });

  it('shows a text once when the sync overtakes its answer, and needs that answer no more', async () => {
    let page: unknown;
    // The sync runs while the send still waits for its answer. The page taken at that moment must
    // have the text among its items and no longer among the pending ones, though the answer then
    // fails.
    onAnswerToSend(async () => {
      await li.sync();
      page = await li.page(id);
      throw new TypeError('the connection has ended');
    });
    expect(await li.say(id, 'once')).toMatchObject({ state: 'sent', seq: 1 });
    expect(page).toMatchObject({ items: [{ text: 'once' }], pending: [] });
  });

  it('calls no text unsent that has left, though its owner signs out before the answer', async () => {
    // The session ends after the service took the text and before the client learns of it.
    // Reporting a failure here would invite a second send.
    onAnswerToSend(async (answer) => {
      li.run.become({ session: null });
      return answer;
    });
    expect(await li.say(id, 'once')).toMatchObject({ state: 'sent', seq: 1 });
    li.run.become({ session: li.account });
    await li.isReady();
    expect(await li.received(id)).toEqual(['once']);
  });

  it('shows the next account nothing of the one before', async () => {
    await li.say(id, 'private');
    // Leaves an open send besides the sent text, so both the stored messages and the pending ones
    // are put to the test.
    server.fault({ method: 'POST', path: MESSAGES, how: 'cut-before' });
    const clientMessageId = await openSend('open');
    await li.becomeAnother();
    expect([await li.entry(id), await li.pending(id), await li.texts(id)]).toEqual([undefined, [], []]);
    expect(await check(clientMessageId)).toEqual({ state: 'failed', reason: 'not-found' });
  });
});

describe('receiving', () => {
  it('confirms nothing while the card is out, so that a restart still finds it new', async () => {
    wu.lock();
    await li.say(id, 'while you were out');
    await wu.sync();
    // A confirmation tells the service that the message was taken in. Given while nothing could be
    // stored, it would let the message be passed over at the next start.
    expect(deliveredTo(wu)).toBe(0);
    await wu.restart();
    expect(await wu.entry(id)).toMatchObject({ lastText: 'while you were out', unread: 1 });
    expect(deliveredTo(wu)).toBe(1);
  });

  // Gives a function, because the table below is built before any server exists, and because the
  // fault must come after Li's own requests.
  const refuse = (method: string, path: string) => () => server.fault({ method, path, how: { status: 503 } });
  it.each<[string, () => unknown]>([
    ['the list', refuse('GET', '/conversations')],
    ['its page', refuse('GET', MESSAGES)],
    ['its confirmation', refuse('POST', '/conversations/*/delivered')],
    ['the card', () => vi.spyOn(MessageStore.prototype, 'put').mockRejectedValueOnce(new GmKeyError('card'))],
  ])('takes a message in by itself although %s fails after its frame', async (_what, spoil) => {
    const syncs = watchRequests(server, 'GET', /conversations$/);
    await li.say(id, 'told once');
    spoil();
    // Started only now, so that the first attempt to take the message in meets the fault.
    wu.run.conversations.push!.start();
    await eventually(() => expect(deliveredTo(wu)).toBe(1));
    // More than one request for the list shows that the client tried again without being asked.
    expect(syncs().length).toBeGreaterThan(1);
  });

  it("shows the other person's text as theirs, whatever the service says", async () => {
    await li.say(id, 'from Li');
    const { fetch } = globalThis;
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      const answer = await fetch(url, init);
      if (!String(url).includes('/messages')) return answer;
      // `replace` with a string changes the first match only, which is enough for the one message
      // here.
      return new Response((await answer.text()).replace('"fromMe":false', '"fromMe":true'));
    });
    await wu.sync();
    expect((await wu.page(id)).items).toMatchObject([{ text: 'from Li', fromMe: false }]);
  });

  it("shows nobody's words or files under another's name, and keeps them for when the service names their sender", async () => {
    // The file is message 1 and the text message 2; the save below asks for number 1.
    await li.sendFile(id, li.newFile(1, 'mine.txt').path);
    await li.say(id, 'from Li');
    expect(await wu.received(id)).toEqual(['mine.txt', 'from Li']);
    const { fetch } = globalThis;
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      const answer = await fetch(url, init);
      // Changes who the other person is in the lists, but not the sender in the messages, so the
      // two contradict each other.
      if (!/\/(relationships|conversations)\?/.test(String(url))) return answer;
      return new Response((await answer.text()).replaceAll(li.userId, 'somebody-else'));
    });
    await wu.restart();
    // The messages keep their places and show no content, instead of appearing under the wrong
    // name.
    expect(await wu.texts(id)).toEqual([null, null]);
    expect(await wu.entry(id)).toMatchObject({ counterpartUserId: 'somebody-else', lastText: null });
    expect(await wu.save(id, 1, wu.newPath())).toEqual({ state: 'failed', reason: 'undecryptable' });
    // The true lists are back, and what was hidden opens again, so the contradiction must not have
    // marked it as unreadable for good.
    vi.restoreAllMocks();
    await wu.restart();
    expect(await wu.texts(id)).toEqual(['mine.txt', 'from Li']);
    expect(await wu.entry(id)).toMatchObject({ counterpartUserId: li.userId, lastText: 'from Li' });
  });

  it('stores what arrives together with one write, and turns its pages', async () => {
    await forge(server, li, id, numbered(120));
    // The two syncs overlap. Had each stored the messages for itself, `written` would hold more
    // than one entry.
    await Promise.all([wu.sync(), wu.sync().then(() => wu.page(id))]);
    expect(wu.run.levers.written).toHaveLength(1);
    const asked = watchRequests(server, 'GET', /messages$/);
    const bounds = async (beforeSeq?: number) => {
      const { items, hasMore, complete } = await wu.page(id, beforeSeq);
      return [items[0]?.text, items.at(-1)?.text, hasMore, complete];
    };
    // A page has 50 messages: of 120 the newest go from 71 to 120. No request was made, so they
    // come from what the sync stored.
    expect([await bounds(), asked()]).toEqual([['71', '120', true, true], []]);
    expect(await bounds(21)).toEqual(['1', '20', false, true]);
    // Nothing lies before message 1, so the page is empty, yet complete.
    expect(await bounds(1)).toEqual([undefined, undefined, false, true]);
    server.fault({ path: MESSAGES, how: 'cut-before' });
    // With the request cut, the page still shows 21 to 70 from what is at hand, and `complete`
    // turns false to say that the service was not heard.
    expect(await bounds(71)).toEqual(['21', '70', true, false]);
    await wu.ask('conversation.markRead', { conversationId: id, upToSeq: 117 });
    // A lower number is accepted but does not move the mark back: 120 less 117 leaves 3 unread,
    // also after the restart.
    expect(await wu.ask('conversation.markRead', { conversationId: id, upToSeq: 5 })).toBe(true);
    await wu.restart();
    expect(await wu.entry(id)).toMatchObject({ unread: 3 });
  });

  it("fills in what the owner's other computer has taken", async () => {
    await forge(server, li, id, numbered(4));
    await wu.sync();
    await wu.restart(async () => {
      // Adds 5, 6 and 7 and confirms up to 6 for the same user. This computer has only 1 to 4, so
      // going on from the confirmed number would lose 5 and 6.
      await forge(server, li, id, numbered(3, 5));
      server.world.conversations.confirm(id, wu.userId, 6);
    });
    expect(await wu.texts(id)).toEqual([...'1234567']);
  });

  it('asks again for what had no key at the moment, and never for what is no message', async () => {
    // The first was sealed for another client message id than it carries, and the second names a
    // foreign suite, so neither can ever open. The third is whole.
    await forge(server, li, id, [
      { plaintext: 'for another place', clientMessageId: 'another' },
      { plaintext: 'of another suite', suite: 'cvl-gm-v2' },
      { plaintext: 'sound' },
    ]);
    // The texts share one key, so while its wrap cannot be fetched even the sound one stays
    // closed.
    server.fault({ path: '/keys/*/wrap', how: 'cut-before' });
    await wu.sync();
    expect(await wu.entry(id)).toMatchObject({ lastText: null, unread: 3 });
    expect(await wu.texts(id)).toEqual([null, null, 'sound']);
    const asked = watchRequests(server, 'GET', /messages$/);
    await wu.page(id);
    // With the sound text open, the two that remain closed must not cause a request at each look
    // at the page.
    expect(asked()).toEqual([]);
  });

  it('reads more files at once than the card has slots, and believes no name', async () => {
    await li.sendFile(id, li.newFile(1, 'first').path);
    const attachmentId = server.world.attachments.ids().at(-1);
    // The name has a network path in front and a dot and space at the end, and `ext` contradicts
    // it. Shown is `run.exe` with `exe`, so the extension is derived from the cleaned name.
    const meta = {
      name: '\\\\host\\share\\run.exe. ',
      ext: 'txt',
      size: 1,
      sm3: '',
      cipherSize: cipherSizeOf(1),
      chunkSize: MIB,
    };
    // All 140 refer to the one uploaded attachment, but `forge` gives each file message a key of
    // its own, so the card has 140 keys to handle.
    await forge(
      server,
      li,
      id,
      Array(140).fill({ kind: 'file', attachmentId, plaintext: JSON.stringify(meta) }),
    );
    await wu.sync();
    server.fault({ path: MESSAGES, how: 'cut-before' });
    // The real file is number 1 and the forged ones are 2 to 141, so the page before 142 holds
    // forged ones only.
    const { items } = await wu.page(id, 142);
    expect(items.map(({ file }) => file)).toEqual(Array(50).fill({ name: 'run.exe', ext: 'exe', size: 1 }));
  });

  it('fills damaged files anew', async () => {
    await li.say(id, 'kept by the service');
    await wu.sync();
    await wu.ask('conversation.markRead', { conversationId: id, upToSeq: 1 });
    const folder = windowsPath.join(wu.areaDir(), 'messages');
    await wu.restart(() => {
      for (const name of namesIn(folder)) writeFileSync(toNative(windowsPath.join(folder, name)), 'damaged');
    });
    expect(await wu.texts(id)).toEqual(['kept by the service']);
    // The text comes back from the service, but the read mark was only in a damaged file, so the
    // message counts as unread again.
    expect(await wu.entry(id)).toMatchObject({ unread: 1 });
    // Two files are set aside under a new name rather than deleted: the messages and the read
    // marks.
    expect(namesIn(folder).filter((name) => name.includes('.unreadable-'))).toHaveLength(2);
  });

  it('shows on a full disk what has come, and confirms it once it is stored', async () => {
    await wu.book();
    wu.run.levers.isDiskFull = true;
    await li.say(id, 'no room');
    await wu.sync();
    expect(await wu.say(id, 'none here')).toMatchObject({ state: 'sent' });
    // Both texts are shown from memory. The confirmation has to wait, because a restart now would
    // lose them here.
    expect([await wu.texts(id), deliveredTo(wu)]).toEqual([['no room', 'none here'], 0]);
    wu.run.levers.isDiskFull = false;
    await wu.sync();
    expect(deliveredTo(wu)).toBe(2);
  });
});

describe('what was sealed long ago', () => {
  it('opens as a text, and as a file with its content', async () => {
    const { attachments, conversations, messages } = server.world;
    const { keyId } = registerKey(server, li.userId, 'a'.repeat(32), id);
    // The contexts are written out in full instead of being taken from the code under test, so a
    // changed format there makes the old objects fail to open.
    const sealed = (context: string, seq: number, plain: string) =>
      storedObject({ keyId, context, seq, plain });
    const send = (message: Pick<NewMessage, 'clientMessageId' | 'kind' | 'attachmentId'>, object: Buffer) =>
      messages.send(conversations.get(id, li.userId), li.userId, {
        ...message,
        ...{ suite: 'cvl-gm-v1', keyId, ciphertext: object.toString('base64url') },
      });
    const text = sealed(`conv-text|${id}|${li.userId}|old-text`, 5, '你好');
    send({ clientMessageId: 'old-text', kind: 'text' }, text);

    // Content and description of the file are sealed under the same key, with the numbers 0 and 1.
    const content = sealed(`conv-file|${id}|${li.userId}|old-file`, 0, 'all to the cat');
    const [cipherSize, cipherSm3] = [content.length, sm3Of(content)];
    const upload = { conversationId: id, userId: li.userId };
    // The upload must be complete before the message that refers to it is sent. Size and hash are
    // those of the sealed content, while `facts` describes the plain one: 14 bytes.
    const { attachmentId } = attachments.begin({ ...upload, ciphertextSize: cipherSize, cipherSm3 });
    await attachments.putChunk({ ...upload, attachmentId }, 0, content);
    await attachments.complete({ ...upload, attachmentId }, cipherSm3);
    const facts = { name: '遗嘱.txt', ext: 'txt', size: 14, sm3: sm3Of('all to the cat') };
    const json = JSON.stringify({ ...facts, cipherSize, chunkSize: MIB });
    const meta = sealed(`conv-file-meta|${id}|${li.userId}|old-file`, 1, json);
    send({ clientMessageId: 'old-file', kind: 'file', attachmentId }, meta);

    expect(await wu.received(id)).toEqual(['你好', '遗嘱.txt']);
    expect(String(await wu.lastFile(id))).toBe('all to the cat');
  });

  it('opens on this computer: messages, read marks and remarks', async () => {
    await li.say(id, 'as the service has it');
    const keyId = 'b'.repeat(32);
    const key = registerKey(server, wu.userId, keyId);
    // A file is named by the first 32 hex digits of a hash over user and subject. The subject of
    // the read marks begins with a zero character, which sets it apart from a conversation id.
    const fileOf = (subject: string) =>
      createHash('sha256').update(`${wu.userId}\0${subject}`).digest('hex').slice(0, 32);
    // Its text differs from the one in the service, so the test can tell that the local file was
    // read and not filled in anew.
    const message = {
      ...{ seq: 1, messageId: 'm', fromMe: false, senderUserId: li.userId, clientMessageId: 'c' },
      ...{ createdAt: '2026-01-02T03:04:05.678Z', kind: 'text', text: 'as it was kept here', file: null },
    };
    const objects: [string, string, object][] = [
      ['remarks.enc', 'cvl-conv-remarks-v2', { [wu.userId]: { [li.userId]: '老李' } }],
      [`messages/read-${fileOf('\0read')}.enc`, `cvl-conv-read-v2|${wu.userId}`, { [id]: 1 }],
      [`messages/${fileOf(id)}.enc`, `cvl-conv-messages-v2|${wu.userId}|${id}`, { v: 1, items: [message] }],
    ];
    await wu.restart(() => {
      const area = toNative(wu.areaDir());
      rmSync(area, { recursive: true, force: true });
      mkdirSync(join(area, 'messages'), { recursive: true });
      writeFileSync(join(area, 'local-key.json'), JSON.stringify(key));
      writeFileSync(join(area, 'local-key.seq'), '64');
      // The index serves as the sealing number, so the three objects under this key have 0, 1 and
      // 2, all below the 64 written to `local-key.seq`.
      for (const [seq, [name, context, value]] of objects.entries())
        writeFileSync(join(area, name), storedObject({ keyId, context, seq, plain: JSON.stringify(value) }));
    });
    expect(await wu.texts(id)).toEqual(['as it was kept here']);
    // The stored mark covers message 1, so nothing is unread.
    expect(await wu.entry(id)).toMatchObject({ remark: '老李', unread: 0 });
  });
});

it('lets a replacement card read the old messages, files and remarks', async () => {
  const { keys } = server.world;
  const file = li.newFile(5000);
  await li.say(id, 'old');
  await li.sendFile(id, file.path);
  await wu.sync();
  const oldSerial = wu.serial();
  // Stored messages alone don't make the area count as in use for a card, as the service can give
  // them again. A remark does.
  expect(await wu.run.conversations.dataArea.isInUse(oldSerial)).toBe(false);
  await wu.ask('conversation.setRemark', { userId: li.userId, remark: '老李' });
  expect(await wu.run.conversations.dataArea.isInUse(oldSerial)).toBe(true);
  const oldArea = toNative(wu.areaDir());

  await wu.restart(() => {
    // The new card goes into service before the server is told of its identity; the old keys are
    // still wrapped for the former card.
    wu.card.swap();
    wu.card.putIntoService(PIN);
    server.giveCard(wu.account.phone, wu.card.identity());
  });
  expect(await wu.texts(id)).toEqual([null, null]);
  // The first attempt fails for want of a key for Wu's new card, and the same text goes through
  // when sent again.
  expect(await li.say(id, 'new')).toEqual({ state: 'failed', reason: 'peer-key-unavailable' });
  expect(await li.say(id, 'new')).toMatchObject({ state: 'sent' });
  // Wrapping the waiting keys again for the new card opens the old messages without their being
  // sent anew.
  for (const keyId of keys.awaitingWrap(wu.userId)) keys.wrapAgain(keyId, wu.userId);
  expect(await wu.texts(id)).toEqual(['old', file.name, 'new']);

  const { dataArea } = wu.run.conversations;
  // The new card has a folder of its own. It is replaced by the old one while the area is closed,
  // so that no file is exchanged under a running store.
  await dataArea.whileClosed(async () => {
    rmSync(toNative(wu.areaDir()), { recursive: true });
    renameSync(oldArea, toNative(wu.areaDir()));
  });
  expect(await dataArea.verifyRecovery(wu.serial())).toBe('ok');
  expect(await wu.entry(id)).toMatchObject({ remark: '老李' });
  const path = wu.newPath();
  // Message 2 is the file from before the swap: its content must open with the new card, too, not
  // just its name.
  expect(await wu.save(id, 2, path)).toEqual({ state: 'saved' });
});
