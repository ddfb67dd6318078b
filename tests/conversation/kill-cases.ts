/** Ends the program at one file write of a job after the other, and starts it again. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { toNative, windowsPath } from '@corvel/windows-files';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { MIB } from '#shared/storage-sizes';
import { type Jobs, startJobs } from '../tasks/start-jobs';
import { PIN } from './conversation-area';
import { finishJob } from './fault-cases';
import { introduce, type Person, startPerson } from './people';
import { bytesAt, namesIn, type User, userOf } from './user';

/** With a checkpoint of the encryption, and two chunks. */
const SIZE = 1.5 * MIB;

/**
 * One prepared run of a job. Its functions close over the file and the state from before the
 * start, so a job is good for one kill only.
 */
interface Job {
  /** As the task center shows it. */
  name: string;
  /**
   * May be called a second time, when the kill came before the job was recorded.
   */
  start(): Promise<unknown>;
  /**
   * Looks at the result itself, in the service, on the disk or in the vault, and not at what the
   * program says of the job.
   */
  hasHappened(): boolean | Promise<boolean>;
  /**
   * Has to fail on a result that is there twice as well as on one that is missing.
   */
  check(): Promise<void>;
}

/** `most`: of each job's writes only so many, evenly spread. */
export function killCases({ most }: { most: number }): void {
  let jobs: Jobs;
  let li: User;
  let wu: Person;
  let conversationId: string;

  // A new program begins with an empty card id and with no deadly write set, so the id must be
  // given again before Li can be ready.
  async function restart(): Promise<void> {
    const { server, program } = jobs.encryption;
    await jobs.restart();
    await jobs.call('setCardId', server.world.cards.bySerial(program.card.identity().serial)!.cardId);
    await li.isReady();
  }

  beforeAll(async () => {
    jobs = await startJobs(join(import.meta.dirname, 'killable-area.ts'));
    const { server, session, program, path } = jobs.encryption;
    // The card is put into service while the program is down; the restart at the end of this hook
    // then logs in with it.
    await jobs.kill();
    program.card.putIntoService(PIN);
    jobs.encryption.giveCard();
    wu = await startPerson(server);
    conversationId = introduce(server, session, wu);
    li = userOf({
      installDir: path(''),
      ask: (method, params) => jobs.call('ask', method, params),
      choose: (chosen) => jobs.call('choose', chosen),
    });
    await restart();
  }, 180_000);
  afterAll(async () => {
    // Either may be unset if `beforeAll` failed halfway.
    await wu?.stop();
    await jobs?.stop();
  });

  // Read from the simulated service directly, so it needs no answer from the program under test.
  const lastSeq = () => jobs.encryption.server.world.conversations.get(conversationId, wu.userId).lastSeq;

  // Li syncs before the job is made, which keeps the writes of taking in the message apart from
  // those of the save. The file's message is the newest, so `lastSeq` is its number.
  async function receive() {
    const file = wu.newFile(SIZE);
    await wu.sendFile(conversationId, file.path);
    await li.sync();
    return { ...file, seq: lastSeq() };
  }

  // Each call prepares a job with a new file, so that what an earlier kill left cannot pass for
  // the result of this one.
  const JOBS: Record<string, () => Promise<Job>> = {
    'a send': async () => {
      const [{ path, name, bytes }, before] = [li.newFile(SIZE), lastSeq()];
      return {
        name,
        start: () => li.sendFile(conversationId, path),
        hasHappened: () => lastSeq() > before,
        check: async () => {
          // A difference of exactly 1 shows that finishing after the kill did not send the file a
          // second time.
          expect([lastSeq() - before, (await li.received(conversationId)).at(-1)]).toEqual([1, name]);
          expect((await wu.lastFile(conversationId)).equals(bytes)).toBe(true);
        },
      };
    },
    'a save': async () => {
      const [{ name, bytes, seq }, path] = [await receive(), li.newPath()];
      return {
        name,
        start: () => li.save(conversationId, seq, path),
        hasHappened: () => existsSync(toNative(path)),
        check: async () => {
          // The folder may hold the saved file alone: a partial file left beside it fails the
          // check.
          expect([namesIn(windowsPath.dirname(path)), bytesAt(path).equals(bytes)]).toEqual([
            ['saved.bin'],
            true,
          ]);
        },
      };
    },
    'a save into the vault': async () => {
      const { name, seq } = await receive();
      // A listing that is refused counts as no asset.
      const assets = async () => {
        const top = await li.ask('vault.list', { folderId: null });
        return top.ok ? top.listing.assets.filter((asset) => asset.name === name) : [];
      };
      return {
        name,
        start: () => li.ask('conversation.saveToVault', { conversationId, seq, name, folderId: null }),
        hasHappened: async () => (await assets()).length > 0,
        // The array must match in length, so a second copy of the asset fails here.
        check: async () => expect(await assets()).toMatchObject([{ size: SIZE }]),
      };
    },
  };

  // Waits for the writes to end on both sides of the job, so that late ones of an earlier step are
  // not counted, and late ones of this job are.
  async function writesOf(job: Job): Promise<number> {
    await jobs.call('writesEnded');
    const before = await jobs.call<number>('writes');
    await job.start();
    await jobs.call('writesEnded');
    return (await jobs.call<number>('writes')) - before;
  }

  async function killAt(write: number, job: Job): Promise<void> {
    await jobs.call('writesEnded');
    // The count starts here: 1 stands for the next write.
    await jobs.call('dieAtWrite', write);
    // The call fails when the program dies under it, which is expected. If `start` returns
    // earlier, waiting for the end of the writes lets the kill still come.
    await job
      .start()
      .then(() => jobs.call('writesEnded'))
      .catch(() => undefined);
    await restart();
    // A job that wasn't recorded has not begun.
    if ((await li.job())?.name !== job.name) {
      expect(await job.hasHappened()).toBe(false);
      await job.start();
    }
    // By now the job is either recorded or started anew, and both ways must lead to one complete
    // result with no temporary file left.
    await finishJob(li, job.hasHappened);
    await job.check();
    expect(li.temporaries()).toEqual([]);
  }

  it.each(Object.entries(JOBS))(
    'tells the truth after a kill at a write of %s, and one press finishes it',
    { timeout: 3_600_000 },
    async (_name, prepare) => {
      // The count of this first run is dropped, so writes that happen just once, at first use,
      // don't enlarge the number measured next.
      await writesOf(await prepare());
      const writes = await writesOf(await prepare());
      expect(writes).toBeGreaterThan(10);
      // With 41 writes and `most` 2 the stride is 21, and the kills come at writes 36 and 15. With
      // `most` infinite the quotient is 0, the stride becomes 1, and each write from the last down
      // to the first has its turn.
      const stride = Math.max(1, Math.ceil(writes / most));
      for (let write = writes - (stride >> 2); write > 0; write -= stride) {
        await killAt(write, await prepare()).catch((error) => {
          // Names the write, as one test goes through many of them.
          throw new Error(`at write ${write} of ${writes}`, { cause: error });
        });
      }
    },
  );
}
