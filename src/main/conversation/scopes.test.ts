/** What comes back after the card or the account has changed, and what overtakes each other. */
import { beforeEach, expect, it, vi } from 'vitest';
import type { ProfileClient } from './profile-client';
import { ProfileService } from './profile-service';
import type { RelationshipView } from './relationship-client';
import { RelationshipSync } from './relationship-sync';
import { RemarkAccess } from './remark-access';
import type { RemarkStore } from './remark-store';

/**
 * Read anew at each call of scope, so assigning it in the middle of a test changes the card for
 * services that already exist.
 */
let cardSerial: string;
const scope = () => ({ userId: 'li', cardSerial });
const onChange = vi.fn();
/** The calls so far, each with its argument and the way to answer it. */
let calls: { argument: unknown; answer(value: unknown): Promise<void> }[];

/**
 * setImmediate comes after the pending promise callbacks, so chains of them have run as far as
 * they can.
 */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve));
/**
 * The call is recorded at once, while its promise stays open until the test answers it. So a test
 * chooses the order in which answers arrive.
 */
const held = (argument: unknown) =>
  new Promise<never>((resolve) => {
    const answer = (value: unknown) => {
      resolve(value as never);
      return settled();
    };
    calls.push({ argument, answer });
  });

beforeEach(() => {
  cardSerial = 'A';
  calls = [];
  onChange.mockClear();
});

/**
 * With a nextCursor the sync asks for another page, and null ends the pass.
 */
const page = (syncRev: number, nextCursor: string | null = null) => ({
  ok: true,
  value: { records: [{ relationshipId: 'r', syncRev }], syncCursor: `after ${syncRev}`, nextCursor },
});

it("drops the page that was read for another card, and begins that card's sync anew", async () => {
  const sync = new RelationshipSync({ client: { list: held }, scope, onChange });
  const result = sync.sync();
  await calls[0]!.answer(page(1, 'more'));
  // The card changes while the second page is under way. Neither that page nor the first may show
  // up under B, and the third request must not go on from 'after 1'.
  cardSerial = 'B';
  await calls[1]!.answer(page(2));
  expect([await result, sync.snapshot()?.relationships.size]).toEqual(['inactive', 0]);
  void sync.sync();
  expect(calls.map(({ argument }) => argument)).toEqual(['', 'after 1', '']);
});

it('makes one more pass for all who asked meanwhile, in which an older revision changes nothing', async () => {
  const sync = new RelationshipSync({ client: { list: held }, scope, onChange });
  // The first call starts a pass, and the other two share the one after it: three results from two
  // requests.
  const results = Promise.all([sync.sync(), sync.sync(), sync.sync()]);
  await calls[0]!.answer(page(1));
  // Revision 3 arrives during the second pass, whose page still says 2 and must not replace it.
  sync.apply({ relationshipId: 'r', syncRev: 3 } as RelationshipView);
  await calls[1]!.answer(page(2));
  expect([await results, calls.length, onChange.mock.calls.length]).toEqual([['ok', 'ok', 'ok'], 2, 2]);
  expect(sync.snapshot()?.relationships.get('r')?.syncRev).toBe(3);
});

it('gives up on pages without an end', async () => {
  // Each page promises more, so only the limit of 50 requests ends the pass.
  const list = vi.fn(async () => page(1, 'more') as never);
  expect(await new RelationshipSync({ client: { list }, scope, onChange }).sync()).toBe('failed');
  expect(list).toHaveBeenCalledTimes(50);
});

it("closes an area that opened too late before it opens the next card's", async () => {
  const access = new RemarkAccess({ scope, openStore: held });
  const [first, second] = [{ close: vi.fn(() => held('closing')) }, {} as RemarkStore];
  const late = Promise.all([access.ready(), access.ready()]);
  // The store is opened in a promise callback, so the request isn't there before this wait.
  await settled();
  cardSerial = 'B';
  // Card A's store is still being opened. B's has to wait until that one has arrived and been
  // closed.
  const next = access.ready();
  await calls[0]!.answer(first);
  // Two calls so far, the opening of A and its closing: B isn't opened before the closing is
  // answered.
  expect([await late, calls.length]).toEqual([[null, null], 2]);
  await calls[1]!.answer(undefined);
  await calls[2]!.answer(second);
  expect(await next).toBe(second);
  expect(calls.map(({ argument }) => argument)).toEqual(['A', 'closing', 'B']);
});

const profiles = () =>
  new ProfileService({ client: { peer: held } as unknown as ProfileClient, scope, onChange });
const profile = (rev: number) => ({ ok: true, value: { rev, avatar: null } });

it("reads each contact's profile once for all who ask, and six at a time", async () => {
  const service = profiles();
  // Nine calls for eight contacts, as both calls for 'a' share one read. Six start, and the first
  // answer makes room for 'g'.
  const reads = [...'aabcdefgh'].map((contact) => service.peer(contact));
  await settled();
  expect(calls.map(({ argument }) => argument).join('')).toBe('abcdef');
  await calls[0]!.answer(profile(1));
  expect(await Promise.all(reads.slice(0, 2))).toMatchObject([{ ok: true }, { ok: true }]);
  expect(calls).toHaveLength(7);
  // Now 'b' is under way and 'h' still waits its turn. Both end as not-ready, and 'h' is never
  // requested.
  cardSerial = 'B';
  await calls[1]!.answer(profile(1));
  expect([await reads[2], await reads[8], calls.length]).toMatchObject([
    { reason: 'not-ready' },
    { reason: 'not-ready' },
    7,
  ]);
});

it('reads a profile again that changed while it was read, and keeps the old one when that fails', async () => {
  const service = profiles();
  const read = service.peer('a');
  // The read under way may carry old data, so its answer leads to a second read. When that fails,
  // revision 1 is still given, marked as not refreshed.
  service.markStale();
  await calls[0]!.answer(profile(1));
  await calls[1]!.answer({ ok: false, reason: 'network' });
  expect(await read).toMatchObject({ profile: { rev: 1 }, refreshFailed: true });
});
