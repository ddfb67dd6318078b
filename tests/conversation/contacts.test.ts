/*
 * Plays two people, li and wu, who each run a client of their own against one server, and checks
 * what their clients answer and show. Requests go through ask, while the server's own state is
 * changed directly where a test needs a relationship, a rival save or a closed session. The first
 * part follows a request from search to contact and back, the next two deal with remarks and
 * profiles, and the last test with the push channel. Lost answers are the common thread: the
 * client has to say unknown until the server has told it more.
 */
import { writeFileSync } from 'node:fs';
import { toNative, windowsPath } from '@corvel/windows-files';
import { describe, expect, it, vi } from 'vitest';
import type { ProfileSaveInput } from '#shared/profile';
import { eventually } from '../client/eventually';
import type { Server } from '../client/server';
import { withPair } from './pair';
import { introduce, newAccount, type Person, watchRequests } from './people';
import { namesIn } from './user';

let server: Server;
let li: Person;
let wu: Person;
// Fills the three variables above. The two start without a relationship, so a test that needs one
// has to make it, by a request or by becomeContacts.
withPair((pair) => ({ server, li, wu } = pair), { areContacts: false });

const failed = (reason: string) => ({ state: 'failed', reason });
const find = (from: Person, { account }: Person) =>
  from.ask('conversation.search', { by: 'phone', query: account.phone });
/**
 * Works only after a search has found the person: without one the answer is search-again. It is
 * separate from request so that a test can repeat the asking alone.
 */
const askFor = (from: Person, { userId }: Person) => from.ask('conversation.sendRequest', { userId });

async function request(from: Person, to: Person) {
  await find(from, to);
  return askFor(from, to);
}

/**
 * Syncs first, since the request may have come from the other side. It takes the first request,
 * incoming before outgoing, which is unambiguous as long as just one is open; with none it throws.
 * The action is not matched to the direction, so a test can try to accept its own request.
 */
async function respond(person: Person, action: 'accept' | 'decline' | 'withdraw') {
  await person.sync();
  const { incoming, outgoing } = await person.book();
  return person.ask('conversation.respond', { requestId: [...incoming, ...outgoing][0]!.requestId!, action });
}

/** In which list of the book the other person stands. */
async function standing(person: Person): Promise<string[]> {
  // Lists that are empty drop out, so [] means no relationship at all, and a single name means
  // that the person stands in that list alone.
  await person.sync();
  const book = await person.book();
  return (['contacts', 'incoming', 'outgoing', 'ended'] as const).filter((list) => book[list].length > 0);
}

/**
 * Makes the relationship on the server, without search or request, and syncs both books. The
 * relationshipId is that of li's first contact, so it belongs to wu only while wu is the only one
 * there.
 */
async function becomeContacts() {
  const conversationId = introduce(server, li, wu);
  await Promise.all([li.sync(), wu.sync()]);
  return { conversationId, relationshipId: (await li.book()).contacts[0]!.relationshipId };
}

describe('finding and asking', () => {
  it('finds an account as the client writes it, and keeps the token from the page', async () => {
    const { handle, userId } = wu.account;
    const search = (query: string) => li.ask('conversation.search', { by: 'account', query });
    const candidate = { userId, handle, displayName: handle, existing: null };
    // Turns abcdefgh, for example, into a blank, abc, a blank, def, a hyphen and gh, which must
    // still find the account. The candidate is compared exactly, so a token handed to the page
    // along with it would fail here.
    expect(await search(handle.replace(/(...)(...)/, ' $1 $2-'))).toEqual({ state: 'done', candidate });
    expect(await search(li.account.handle)).toEqual(failed('self'));
    // Unless it is encoded, this text would change the path and the parameters of the request.
    expect(await search('a/b?c&limit=1')).toEqual(failed('not-found'));
    expect(await li.ask('conversation.search', { by: 'phone', query: '13700000000' })).toEqual(
      failed('not-found'),
    );
    // A 404 without the service's own code is a failure of the search, not proof that nobody has
    // this account.
    server.fault({ path: '/search/account', how: { status: 404 } });
    expect(await search(handle)).toEqual(failed('failed'));
    const searches = watchRequests(server, 'GET', /search/);
    // Nothing is left of this text once blanks and hyphens are gone, so the client answers by
    // itself and sends no request.
    expect(await search(' - ')).toEqual(failed('not-found'));
    expect(searches()).toEqual([]);
    // Uses up what remains of the allowance, after which even a correct account name is refused.
    // Searches placed after this would fail too, so it has to stay last.
    for (let count = 0; count < 16; count++) await search('1');
    expect(await search(handle)).toEqual(failed('rate-limited'));
  });

  it('keeps one relationship and one conversation through withdrawing, ending and asking again', async () => {
    expect(await askFor(li, wu)).toEqual(failed('search-again'));
    expect(await request(li, wu)).toMatchObject({ contact: { state: 'outgoing', requestUnknown: false } });
    expect(await standing(wu)).toEqual(['incoming']);
    // The one who asked cannot accept: for li the request is outgoing, and accepting finds
    // nothing.
    expect(await respond(li, 'accept')).toEqual(failed('not-found'));
    // Remembered before the withdrawal, so that wu can answer a request that is already gone; a
    // fresh look at the book would no longer show it.
    const { requestId } = (await wu.book()).incoming[0]!;
    expect(await respond(li, 'withdraw')).toEqual({ state: 'done', contact: null });
    expect(await wu.ask('conversation.respond', { requestId: requestId!, action: 'accept' })).toEqual(
      failed('request-closed'),
    );
    expect(await standing(wu)).toEqual([]);

    await request(li, wu);
    // Two requests that cross make a contact at once, without anyone accepting.
    expect(await request(wu, li)).toMatchObject({ contact: { state: 'active' } });
    const { relationshipId, conversationId } = (await wu.book()).contacts[0]!;
    await li.say(conversationId!, 'before the end');
    expect(await wu.ask('conversation.endRelationship', { relationshipId })).toMatchObject({
      contact: { endedByMe: true },
    });
    expect(await li.say(conversationId!, 'after it')).toEqual(failed('not-active'));
    // The message after the end must be refused for li and must not reach wu either.
    expect(await wu.received(conversationId!)).toEqual(['before the end']);

    await request(li, wu);
    await respond(wu, 'decline');
    expect([await standing(li), await standing(wu)]).toEqual([['ended'], ['ended']]);
    // The decline makes li wait but not wu, whose own request goes through. The final accept
    // revives the same relationship and conversation, now with endedAt null.
    expect(await request(li, wu)).toEqual(failed('cooldown'));
    await request(wu, li);
    expect(await respond(li, 'accept')).toMatchObject({
      contact: { relationshipId, conversationId, endedAt: null },
    });
  });

  it('keeps a request whose answer is lost open until the service itself has told', async () => {
    const check = () => li.ask('conversation.checkRequest', { userId: wu.userId });
    await find(li, wu);
    // The server has taken the request and only its answer is lost, so the client can claim
    // neither success nor failure.
    server.fault({ path: '/relationships/requests', how: 'cut-after' });
    expect(await askFor(li, wu)).toEqual({ state: 'unknown' });
    // A bare 404 to the check must not count as "no such request"; the entry stays outgoing and
    // marked as unknown, even after a sync.
    server.fault({ path: '/relationships/requests/by-key/*', how: { status: 404 } });
    expect(await check()).toEqual(failed('failed'));
    await li.sync();
    expect((await li.book()).outgoing).toMatchObject([{ requestUnknown: true }]);
    // Declined meanwhile: a second request would be refused for a minute, a repeated one only tells.
    await respond(wu, 'decline');
    expect(await askFor(li, wu)).toEqual({ state: 'done', contact: null });
    // The repeated asking has settled the matter, so there is no open request left to check.
    expect(await check()).toEqual(failed('not-found'));
  });

  it('lets a request that never left be sent again without a new search', async () => {
    await find(li, wu);
    // A 503 is a definite refusal, unlike a lost answer: the result is network, not unknown, and
    // the earlier search still counts for the second try.
    server.fault({ path: '/relationships/requests', how: { status: 503 } });
    expect(await askFor(li, wu)).toEqual(failed('network'));
    expect(await askFor(li, wu)).toMatchObject({ state: 'done' });
  });

  it('tells what became of a request and of its answer, though the card is pulled before the service has told', async () => {
    // The mock needs the real function, taken before the spy replaces it. Both clients run in this
    // process and share it, so the path decides whose card is locked: li's after the request, wu's
    // after the accept. The lock falls between the server's answer and the client's reading of it.
    const { fetch } = globalThis;
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      const answer = await fetch(url, init);
      if (/relationships\/requests$/.test(String(url))) li.lock();
      if (/accept$/.test(String(url))) wu.lock();
      return answer;
    });
    expect(await request(li, wu)).toMatchObject({ state: 'done' });
    expect(await respond(wu, 'accept')).toMatchObject({ state: 'done' });
    vi.restoreAllMocks();
    await Promise.all([li.unlock(), wu.unlock()]);
    expect([await standing(li), await standing(wu)]).toEqual([['contacts'], ['contacts']]);
  });

  it('reads more relationships than a page holds, and stays ready when a later sync fails', async () => {
    // With 130 relationships one page is not enough. The fault hits the second call, so the first
    // page arrives and the next one is lost; the client must then report read-failed and not show
    // a partial list.
    for (let count = 0; count < 130; count++) introduce(server, li, newAccount(server));
    li.lock();
    server.fault({ path: '/relationships', call: 2, how: 'cut-before' });
    li.run.become({ serial: li.serial() });
    await eventually(async () =>
      expect(await li.ask('conversation.status')).toEqual({ kind: 'read-failed' }),
    );
    await li.sync();
    // Now a complete list is already there. A failed refresh keeps all 130 contacts and the ready
    // state, and shows itself only in refreshFailed.
    server.fault({ path: '/relationships', how: 'cut-before' });
    expect(await li.sync()).toMatchObject({ kind: 'ready' });
    const { contacts, refreshFailed } = await li.book();
    expect([contacts.length, refreshFailed]).toEqual([130, true]);
    expect(li.run.statuses.slice(-5).map(({ kind }) => kind)).toEqual([
      'card',
      'loading',
      'read-failed',
      'ready',
      'ready',
    ]);
  });
});

describe('remarks', () => {
  const remark = (text: string | null, userId = wu.userId) =>
    li.ask('conversation.setRemark', { userId, remark: text });

  it("are their owner's alone, and outlast a restart", async () => {
    // There is no relationship with wu yet, so there is nobody to attach a remark to.
    expect(await remark('stranger')).toEqual(failed('not-ready'));
    const other = newAccount(server);
    introduce(server, li, other);
    await becomeContacts();
    // Two remarks are saved at the same time, and neither may overwrite the other. The blanks
    // around the first are trimmed off, as the list after the restart shows.
    await Promise.all([remark(' 老吴 '), remark('other', other.userId)]);
    // The failed save must leave the earlier remark intact, on the disk too: the restart reads 老吴
    // back, not lost.
    li.run.levers.isDiskFull = true;
    expect(await remark('lost')).toEqual(failed('not-saved'));
    await li.restart();
    expect((await li.book()).contacts.map((contact) => contact.remark).sort()).toEqual(['other', '老吴']);
    // Another account on the same client becomes a contact of wu as well, and must not see the
    // remark that the first one wrote.
    await li.becomeAnother();
    await becomeContacts();
    expect((await li.book()).contacts).toMatchObject([{ remark: null }]);
  });

  // Damaged remarks are reported as unavailable, a damaged key as ok with the old remark gone. In
  // both cases messages still go out and the next remark can be saved.
  it.each([
    ['remarks.enc', 'unavailable'],
    ['local-key.json', 'ok'],
  ])('cost nothing else when %s is damaged, which is kept', async (name, remarks) => {
    const { conversationId } = await becomeContacts();
    await remark('old');
    await li.restart(() => writeFileSync(toNative(windowsPath.join(li.areaDir(), name)), 'damaged'));
    expect(await li.book()).toMatchObject({ remarks, contacts: [{ remark: null }] });
    expect(await li.say(conversationId, 'hello')).toMatchObject({ state: 'sent' });
    expect(await remark('new')).toEqual({ state: 'saved', remark: 'new' });
    expect(await li.book()).toMatchObject({ remarks: 'ok', contacts: [{ remark: 'new' }] });
    // Looks in the area and in the folder above it, as the two files need not lie in the same
    // place. Exactly one damaged file must have been set aside under a new name.
    const names = [...namesIn(li.areaDir()), ...namesIn(windowsPath.dirname(li.areaDir()))];
    expect(names.filter((each) => /\.unreadable-\d+$/.test(each))).toHaveLength(1);
  });
});

describe('profiles', () => {
  // Builds just enough of a WebP for its header to be read: the chunk length at byte 16 leaves out
  // the 20 bytes before the data, so a file of 40 bytes states 20. Width and height stand at bytes
  // 26 and 28; the rest is filler and no real image.
  const picture = (size: number, side = 256) => {
    const file = Buffer.alloc(size, 0xff);
    file.write('RIFF\0\0\0\0WEBPVP8 ', 'latin1');
    file.writeUInt32LE(size - 20, 16);
    file.writeUInt16LE(side, 26);
    file.writeUInt16LE(side, 28);
    return file.toString('base64');
  };
  // The blank company is deliberate input: it must be stored as null. Fields given in changes
  // replace these defaults, and without an avatar among them the picture stays as it is.
  const save = (changes: Partial<ProfileSaveInput>, person = li) =>
    person.ask('conversation.saveProfile', {
      ...{ displayName: '李', company: ' ', department: null, title: null, avatar: { action: 'keep' } },
      ...changes,
    });

  it('reach a contact by themselves, the picture only when it has changed', async () => {
    const { relationshipId } = await becomeContacts();
    const seen = () => wu.ask('conversation.peerProfile', { relationshipId });
    expect(await li.ask('conversation.myProfile')).toMatchObject({ onboarding: 'pending' });
    expect(await li.ask('conversation.deferOnboarding')).toEqual({ state: 'done', onboarding: 'deferred' });
    expect(await seen()).toMatchObject({ profile: { displayName: li.account.handle, avatar: null } });
    // A sync after the start shows that wu's push channel works. From here on wu does not sync by
    // hand, so whatever arrives has come by that channel.
    const syncs = watchRequests(server, 'GET', /relationships$/);
    wu.run.conversations.push!.start();
    await eventually(() => expect(syncs()).not.toEqual([]));

    const pictures = watchRequests(server, 'GET', /avatar$/);
    // Exactly 262144 bytes, the largest picture that is accepted.
    const data = picture(2 ** 18);
    expect(await save({ avatar: { action: 'set', data } })).toMatchObject({
      profile: { company: null, avatar: { data } },
    });
    await eventually(async () => expect(await seen()).toMatchObject({ profile: { avatar: { data } } }));
    await save({ displayName: '李四' });
    await eventually(async () =>
      expect(await seen()).toMatchObject({ profile: { displayName: '李四', avatar: { data } } }),
    );
    await eventually(async () => expect((await wu.book()).contacts).toMatchObject([{ displayName: '李四' }]));
    // Two saves have arrived, but the second changed only the name, so the picture was fetched
    // once.
    expect(pictures()).toHaveLength(1);

    // Swallows one notice, so wu hears nothing of the new title. Stopping and starting the server
    // makes the channel connect again, and that must fetch what was missed.
    vi.spyOn(server.world.push, 'tell').mockReturnValueOnce();
    await save({ displayName: '李四', title: 'missed' });
    await server.stop();
    await server.start();
    await eventually(async () => expect(await seen()).toMatchObject({ profile: { title: 'missed' } }));
  });

  it("keep a contact's picture back that the editor could not have made", async () => {
    const { relationshipId } = await becomeContacts();
    const texts = { displayName: '李', company: null, department: null, title: null };
    // Only 40 bytes, but the header claims 16383 by 16383 pixels, the most that the format allows.
    // It is saved directly on the server because li's own client would not send it; wu gets the
    // texts and no picture.
    const data = Buffer.from(picture(40, 16_383), 'base64').toString('base64url');
    const avatar = { action: 'set', type: 'image/webp', data } as const;
    await server.world.profiles.save(li.userId, { saveId: 's', expectedRev: 0, ...texts, avatar });
    expect(await wu.ask('conversation.peerProfile', { relationshipId })).toMatchObject({
      ok: true,
      profile: { displayName: '李', avatar: { data: null } },
    });
  });

  it('refuse a picture that is too large or no WebP', async () => {
    await li.ask('conversation.myProfile');
    // The first picture is two bytes over the limit, yet its base64 text is as long as that of a
    // picture at the limit, 349528 characters, so the decoded bytes have to be counted. The others
    // are a PNG, text with a character foreign to base64, and nothing at all.
    for (const data of [picture(2 ** 18 + 2), btoa('\x89PNG\r\n\x1a\n and more'), `${picture(40)}?`, '']) {
      expect(await save({ avatar: { action: 'set', data } })).toEqual({
        ...failed('invalid'),
        field: 'avatar',
      });
    }
  });

  it.each([
    ['cut-after', false, 'saved'],
    ['cut-before', false, 'not-saved'],
    ['cut-before', true, 'conflict'],
  ] as const)(
    'after a save %s, another computer saving: %s, the check says %s',
    async (how, isOvertaken, state) => {
      await li.ask('conversation.myProfile');
      server.fault({ method: 'PUT', path: '/profile/me', how });
      expect(await save({})).toEqual({ state: 'unknown' });
      const saves = watchRequests(server, 'PUT', /profile/);
      // While a save is unknown the next one is not sent, or it could overwrite a state that
      // nobody has seen. The watcher is read after the save has answered, so the empty list covers
      // it.
      expect([await save({}), saves()]).toEqual([{ state: 'unknown' }, []]);
      const texts = { displayName: 'elsewhere', company: null, department: null, title: null };
      // The other computer saves on the same revision 0, which is still free because li's save was
      // cut before it took effect. The check then finds foreign texts and says conflict.
      if (isOvertaken)
        await server.world.profiles.save(li.userId, {
          saveId: 's',
          expectedRev: 0,
          ...texts,
          avatar: { action: 'keep' },
        });
      expect(await li.ask('conversation.checkProfileSave')).toMatchObject({ state });
      // Whatever the check has found, it ends the uncertainty, and saving is possible again.
      expect(await save({})).toMatchObject({ state: 'saved' });
    },
  );

  it('of a former contact are forgotten', async () => {
    const { relationshipId } = await becomeContacts();
    // Ended on the server by wu, without a sync on li's side; the next question must already be
    // refused.
    server.world.relationships.end(relationshipId, wu.userId);
    expect(await li.ask('conversation.peerProfile', { relationshipId })).toEqual({
      ok: false,
      reason: 'not-active',
    });
  });
});

it('closes the push channel of a session that ends, and refuses its return', async () => {
  const push = li.run.conversations.push!;
  const syncs = watchRequests(server, 'GET', /relationships$/);
  push.start();
  // The sync proves that the channel was really open before the sessions are closed.
  await eventually(() => expect(syncs()).not.toEqual([]));
  server.world.sessions.closeAll(li.userId);
  await eventually(() => expect(push.connected()).toBe(false));
  push.start();
  // Connected is true as soon as the start is made, before the server has answered; its refusal
  // then sets it back to false.
  expect(push.connected()).toBe(true);
  await eventually(() => expect(push.connected()).toBe(false));
});
