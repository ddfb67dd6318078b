/*
 * Turns what a user does in the conversations into typed requests, and their answers into values
 * that a test can compare. The requests go through the given `ask`, and a dialog gets its answer
 * through `choose` before the request that opens it. Methods that look for something new sync
 * first, and those that follow a job poll the list of jobs until the newest one has stopped. Files
 * are named by Windows paths and converted just before Node touches them.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { toNative, windowsPath } from '@corvel/windows-files';
import type { RequestMethod, RequestParams, RequestResult } from '#shared/requests';
import type { TaskView } from '#shared/tasks';
import { eventually } from '../client/eventually';

/**
 * Both functions are called anew for each action, so their owner may switch to another run of the
 * program behind them.
 */
export interface UserAccess {
  installDir: string;
  ask(method: string, params?: unknown): Promise<unknown>;
  /** The answer of the next dialog. */
  choose(path: string | null): unknown;
}

export type User = ReturnType<typeof userOf>;

/**
 * A missing folder counts as empty, so the temporaries can be listed before any has been made.
 */
export const namesIn = (folder: string) =>
  existsSync(toNative(folder)) ? readdirSync(toNative(folder)) : [];
export const bytesAt = (path: string) => readFileSync(toNative(path));

/** What a user does in the conversations, by their requests. Files are given by their Windows paths. */
export function userOf({ installDir, choose, ask: send }: UserAccess) {
  // The types follow from the method's name, but the result is merely cast: nothing checks it at
  // run time.
  const ask = <M extends RequestMethod>(method: M, params?: RequestParams<M>) =>
    send(method, params) as Promise<RequestResult<M>>;
  const tmpDir = windowsPath.join(installDir, 'user', 'conversation-tmp');

  // The methods call each other through this constant and not through `this`, so they still work
  // when spread into another object.
  const user = {
    ask,
    choose,
    tmpDir,
    temporaries: () => namesIn(tmpDir),
    sync: () => ask('conversation.recheck'),
    say: (conversationId: string, text: string) => ask('conversation.sendText', { conversationId, text }),
    pending: (conversationId: string) => ask('conversation.pending', { conversationId }),

    /** The conversations, the vault and the list of jobs. */
    isReady: () =>
      eventually(async () => {
        const states = [await user.sync(), await ask('vault.status'), await ask('tasks.snapshot')];
        // The error holds all three states and so shows which of them lags behind.
        if (states.some(({ kind }) => kind !== 'ready')) throw new Error(JSON.stringify(states));
      }),

    async book() {
      const read = await ask('conversation.contacts');
      if (!read.ok) throw new Error('the contacts are not ready');
      return read.book;
    },

    // Gives undefined both for an unknown conversation and for a list that isn't ready, whereas
    // book and page throw.
    async entry(conversationId: string) {
      const list = await ask('conversation.list');
      return list.ok
        ? list.conversations.find((entry) => entry.conversationId === conversationId)
        : undefined;
    },

    // Without beforeSeq this is the newest page.
    async page(conversationId: string, beforeSeq?: number) {
      const page = await ask('conversation.timeline', { conversationId, beforeSeq });
      if (!page.ok) throw new Error('the timeline is not ready');
      return page;
    },

    /** Of the newest page: texts and file names, null for what can't be read. */
    async texts(conversationId: string) {
      // An empty text stays an empty text, since only null and undefined pass on to the file's
      // name.
      return (await user.page(conversationId)).items.map(({ text, file }) => text ?? file?.name ?? null);
    },

    /** The same after a sync. */
    received: (conversationId: string): Promise<(string | null)[]> =>
      user.sync().then(() => user.texts(conversationId)),

    /** The newest. */
    async job(): Promise<TaskView | undefined> {
      const snapshot = await ask('tasks.snapshot');
      return snapshot.kind === 'ready' ? snapshot.tasks.at(-1) : undefined;
    },

    /** Presses a button of the newest job, and gives its status and reason once it has stopped. */
    async press(action: RequestParams<'tasks.control'>['action']): Promise<string> {
      // There must be a job already. The outcome is read from the newest job, so an action that
      // adds a job is judged by the added one.
      await ask('tasks.control', { id: (await user.job())!.id, action });
      return user.outcome();
    },

    outcome: () =>
      eventually(async () => {
        const { status, reason } = (await user.job())!;
        // Throwing makes eventually look again. Note that pausing is still on its way, while
        // paused has stopped.
        if (/queued|running|waiting|pausing|cancelling/.test(status)) throw new Error(`the job is ${status}`);
        // A job in needs-action with the reason tasks.reason.x gives "needs-action x". Any other
        // end, such as completed, gives the bare status.
        return /needs-action|paused/.test(status)
          ? `${status} ${reason?.replace('tasks.reason.', '')}`
          : status;
      }),

    /** A path in a new, empty folder. */
    newPath(name = 'saved.bin'): string {
      // Lies within the installation folder, which must exist, so it goes when that folder is
      // emptied.
      const folder = windowsPath.join(installDir, randomUUID());
      mkdirSync(toNative(folder));
      return windowsPath.join(folder, name);
    },

    newFile(size: number, name = `${randomUUID()}.bin`) {
      const [path, bytes] = [user.newPath(name), randomBytes(size)];
      writeFileSync(toNative(path), bytes);
      return { path, bytes, name };
    },

    async pick(path: string): Promise<string> {
      // The answer must be in place before the request, which opens the dialog at once.
      await choose(path);
      const pick = await ask('conversation.pickFileForSend', { at: 'local' });
      if (pick.state !== 'picked') throw new Error(`not picked: ${JSON.stringify(pick)}`);
      return pick.token;
    },

    sendFile: async (conversationId: string, path: string) =>
      ask('conversation.sendPicked', { conversationId, token: await user.pick(path) }),

    async save(conversationId: string, seq: number, path: string) {
      await choose(path);
      return ask('conversation.saveFile', { conversationId, seq, at: 'local' });
    },

    /** The content of the newest message's file. */
    async lastFile(conversationId: string): Promise<Buffer> {
      // Without the sync the newest message known might be an older one. A newest message without
      // a file ends in the error below.
      await user.sync();
      const [path, { items }] = [user.newPath(), await user.page(conversationId)];
      const result = await user.save(conversationId, items.at(-1)!.seq, path);
      if (result.state !== 'saved') throw new Error(`not saved: ${result.reason}`);
      return bytesAt(path);
    },
  };
  return user;
}
