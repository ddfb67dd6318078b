/** Spoils one request or card call of an action after the other. Whatever the user is told must be true. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { toNative, windowsPath } from '@corvel/windows-files';
import { describe, expect, it } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import { type Pair, withPair } from './pair';
import { newAccount, type Person } from './people';
import { bytesAt, namesIn, type User } from './user';

/** The driver's answer that a call has failed. */
const REFUSED = 1;
/** The first try, which is spoiled, and one more. */
const TRIES = 2;

/** Prepares. `run`, which is spoiled, does what a user would until the thing is done; `check` looks afterwards. */
type Action = (pair: Pair) => Promise<{ by: Person; run(): Promise<void>; check(): Promise<void> }>;

/**
 * Read from the service's own state and not from a client, so it is the truth against which the
 * client's answers are measured.
 */
const lastSeqOf = ({ server, li, conversationId }: Pair) =>
  server.world.conversations.get(conversationId, li.userId).lastSeq;

/** Takes a job that has stopped to its end, with one check and one more press at most. */
export async function finishJob(user: User, hasHappened: () => boolean | Promise<boolean>): Promise<void> {
  // The outcome is settled before anything is pressed: resuming a job whose result is still
  // unknown could do the thing a second time.
  let outcome = await user.outcome();
  if (outcome === 'unknown') outcome = await user.press('check-result');
  // Ties the report to the facts in both directions: `completed` demands that the thing has
  // happened, and a job that needs action or is paused demands that it has not. An outcome that is
  // still `unknown` after the check fails here.
  expect([outcome, await hasHappened()]).toEqual(
    outcome === 'completed' ? [outcome, true] : [expect.stringMatching(/^(needs-action|paused)/), false],
  );
  if (outcome !== 'completed') expect(await user.press('resume')).toBe('completed');
  expect(await hasHappened()).toBe(true);
}

/**
 * Each action takes its baseline or a fresh target while preparing, because the same pair serves
 * many attempts in a row. `run` tries again only while nothing shows that the first try took hold,
 * so a repeat can't hide a doubled effect.
 */
const ACTIONS: Record<string, Action> = {
  'a text': async (pair) => {
    const { li, wu, conversationId } = pair;
    // The random text tells this attempt's message from those of earlier attempts in the same
    // conversation.
    const [text, before] = [randomUUID(), lastSeqOf(pair)];
    // So that the area is opened and a key is made.
    li.lock();
    await li.unlock();
    const run = async () => {
      // The service decides whether there is a second try. If the answer to the first was lost
      // after the message was stored, the number has risen from, say, 7 to 8 and the loop ends
      // after one round.
      for (let tries = 0; tries < TRIES && lastSeqOf(pair) === before; tries++) {
        const sent = await li.say(conversationId, text);
        const told = sent.state === 'unknown' ? await li.ask('conversation.checkSend', sent) : sent;
        // After the optional check, `unknown` is no longer accepted: a stored message must be
        // called sent, and one that isn't stored must be called failed or not sent.
        expect(told.state).toMatch(lastSeqOf(pair) > before ? /^sent$/ : /^(failed|not-sent)$/);
      }
      expect(await li.pending(conversationId)).toEqual([]);
    };
    const check = async () => {
      // Both sides must have the text exactly once, so a lost message and a doubled one both fail.
      for (const person of [li, wu]) {
        expect((await person.received(conversationId)).filter((each) => each === text)).toEqual([text]);
      }
    };
    return { by: li, run, check };
  },

  'a file': async (pair) => {
    const { li, wu, conversationId } = pair;
    // One byte more than a MiB, so that the upload takes more than one chunk.
    const [{ path, name, bytes }, before] = [li.newFile(MIB + 1), lastSeqOf(pair)];
    const run = async () => {
      // Once there is a job under this name, `finishJob` has to carry it on. Sending again would
      // start a second job for the same file.
      for (let tries = 0; tries < TRIES && (await li.job())?.name !== name; tries++) {
        const { state } = await li.sendFile(conversationId, path);
        // `unknown` claims nothing and is left to `finishJob`. Any other answer must fit the
        // count: one new message for `sent`, none otherwise.
        if (state !== 'unknown') expect(lastSeqOf(pair) - before).toBe(state === 'sent' ? 1 : 0);
      }
      await finishJob(li, () => lastSeqOf(pair) > before);
    };
    const check = async () => {
      expect([lastSeqOf(pair) - before, li.temporaries(), await li.pending(conversationId)]).toEqual([
        1,
        [],
        [],
      ]);
      expect((await wu.lastFile(conversationId)).equals(bytes)).toBe(true);
    };
    return { by: li, run, check };
  },

  'a contact request': async ({ server, li }) => {
    // A new account for each attempt, so that `asked()` counts this attempt's requests alone.
    const { userId, phone } = newAccount(server);
    const asked = () => server.world.relationships.of(userId).length;
    const run = async () => {
      for (let tries = 0; tries < TRIES && asked() === 0; tries++) {
        // The search is repeated in each try and its answer is not looked at; what counts is
        // whether the request reaches the account.
        await li.ask('conversation.search', { by: 'phone', query: phone });
        const sent = await li.ask('conversation.sendRequest', { userId });
        const told = sent.state === 'unknown' ? await li.ask('conversation.checkRequest', { userId }) : sent;
        // Only `failed` and `not-sent` may stand beside an empty list. Whatever else the user is
        // told requires exactly one request at the service.
        expect(asked()).toBe(
          told.state === 'failed' || ('request' in told && told.request === 'not-sent') ? 0 : 1,
        );
      }
    };
    const check = async () => {
      const requests = (await li.book()).outgoing.filter((contact) => contact.userId === userId);
      expect(requests).toMatchObject([{ requestUnknown: false }]);
    };
    return { by: li, run, check };
  },

  'receiving and saving a file': async (pair) => {
    const { li, wu, conversationId } = pair;
    const { path: source, name, bytes } = li.newFile(MIB + 1);
    // Sent while preparing, so the sender's calls are neither counted nor spoiled; the faults fall
    // on the receiver.
    await li.sendFile(conversationId, source);
    const path = wu.newPath();
    const isThere = () => existsSync(toNative(path));
    const run = async () => {
      await wu.sync();
      // A spoiled first look may end without the file, so there is one more before the saving
      // starts.
      if ((await wu.received(conversationId)).at(-1) !== name) await wu.received(conversationId);
      for (let tries = 0; tries < TRIES && (await wu.job())?.name !== name; tries++) {
        const { state } = await wu.save(conversationId, lastSeqOf(pair), path);
        // The file may be at its target only if the user was told `saved`, also when the answer is
        // `unknown`.
        expect(isThere()).toBe(state === 'saved');
      }
      await finishJob(wu, isThere);
    };
    const check = async () => {
      expect([namesIn(windowsPath.dirname(path)), wu.temporaries()]).toEqual([['saved.bin'], []]);
      expect(bytesAt(path).equals(bytes)).toBe(true);
    };
    return { by: wu, run, check };
  },
};

/**
 * `log` and `faults` must count alike: `faults` gets the first so many calls of an unspoiled run
 * and aims at the last of them when the run is repeated.
 */
interface Spoiler {
  /** A name for each call so far. */
  log(pair: Pair, by: Person): string[];
  /** All that can go wrong with the last of these calls. */
  faults(calls: string[]): ((pair: Pair, by: Person) => void)[];
}

const SPOILERS: Record<string, Spoiler> = {
  'request is cut, before and after its handling': {
    log: ({ server }) => server.log().map(({ method, path }) => `${method} ${path}`),
    // The number of calls in the list is the number of the request to hit, so five calls arm
    // request 5, once cut before its handling and once after it.
    faults: ({ length: call }) =>
      (['cut-before', 'cut-after'] as const).map(
        (how) =>
          ({ server }) =>
            server.fault({ call, how }),
      ),
  },
  'card call is refused': {
    // Keeps the functions with `Gm` or `Sign` in their names, apart from those that destroy
    // something. Calls that are left out here are never spoiled.
    log: (_pair, { card }) =>
      card.log().flatMap(({ fn }) => (/Gm|Sign/.test(fn) && !/Destroy/.test(fn) ? fn : [])),
    // The card counts per function, so the position in the whole list is turned into one among
    // calls of the same name: for x, y, x the fault is armed for the second x.
    faults: (calls) => {
      const fn = calls.at(-1)!;
      return [
        (_pair, { card }) =>
          card.fault({ fn, call: calls.filter((each) => each === fn).length, how: REFUSED }),
      ];
    },
  },
};

/** `most`: of each action's calls only so many, evenly spread. */
export function faultCases({ most }: { most: number }): void {
  let pair: Pair;
  withPair((next) => {
    pair = next;
  });

  describe.each(Object.entries(SPOILERS))('whichever %s', (_what, spoiler) => {
    /** Gives the calls that it took. */
    async function attempt(action: Action, arm?: (pair: Pair, by: Person) => void): Promise<string[]> {
      const { by, run, check } = await action(pair);
      // Writes left over from the preparation must end before the log is measured and the fault is
      // armed. Otherwise they would shift the numbering, and the fault would hit the wrong call.
      await by.run.tasks.writesEnded();
      const before = spoiler.log(pair, by).length;
      arm?.(pair, by);
      await run();
      await by.run.tasks.writesEnded();
      // Taken before `check`, whose own calls don't belong to the action.
      const calls = spoiler.log(pair, by).slice(before);
      await check();
      return calls;
    }

    it.each(Object.entries(ACTIONS))(
      '%s happens once, and nothing false is told',
      { timeout: 1_800_000 },
      async (_name, action) => {
        // The first run isn't counted, so that calls which only a first run needs don't get into
        // the numbering that later runs must repeat.
        await attempt(action);
        const calls = await attempt(action);
        // With no calls the loop below would do nothing, and the test would pass without having
        // spoiled anything.
        expect(calls).not.toEqual([]);
        // Rounded up, so that no more than `most` calls are chosen: 10 calls with `most` 4 give a
        // stride of 3 and the calls 10, 7, 4 and 1. With infinity the quotient is 0, and the lower
        // bound makes it 1, which takes every call.
        const stride = Math.max(1, Math.ceil(calls.length / most));
        for (let count = calls.length; count > 0; count -= stride) {
          for (const arm of spoiler.faults(calls.slice(0, count))) {
            // Many attempts share one test, so the error is wrapped to name the call at which it
            // arose.
            await attempt(action, arm).catch((error) => {
              throw new Error(`at call ${count} of ${calls.length}, ${calls[count - 1]}`, { cause: error });
            });
          }
        }
      },
    );
  });
}
