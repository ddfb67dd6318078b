/*
 * Turns the raw requests of the cloud space and the vault into steps that a test can await.
 * `cloudUser` gets an untyped sender and a lever for dialogs, and gives each request its types
 * back. An upload runs through a chain: random bytes on the disk, the dialog's answer, a token for
 * the picked path, a job started with that token, and polling until the job no longer runs.
 * Refusals throw with their reason, so a test stops at the step that went wrong.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { toNative, windowsPath } from '@corvel/windows-files';
import { expect, vi } from 'vitest';
import type { CloudItem, CloudTaskStart } from '#shared/cloud';
import type { RequestMethod, RequestParams, RequestResult } from '#shared/requests';
import type { Encryption } from '../crypto/encryption';

export const WAIT = { timeout: 30_000, interval: 10 };

type Method = Extract<RequestMethod, `cloud.${string}` | `vault.${string}`>;

export interface CloudAccess {
  encryption: Encryption;
  ask(method: Method, params?: unknown): Promise<unknown>;
  /** The answer of the next dialog. */
  choose(path: string | null): unknown;
}

export function taskIdOf(start: CloudTaskStart): string {
  if ('error' in start) throw new Error(`no job: ${start.error}`);
  return start.taskId;
}

/** What a user does in the cloud space, by its requests. Files are given by their Windows paths. */
export function cloudUser({ encryption, choose, ask: send }: CloudAccess) {
  // The cast only tells the compiler which result belongs to which method; nothing checks the
  // answer at run time.
  const ask = <M extends Method>(method: M, params?: RequestParams<M>) =>
    send(method, params) as Promise<RequestResult<M>>;
  // A folder that doesn't exist counts as empty, so `temporaries()` gives [] even before the first
  // job has made its folder.
  const namesIn = (folder: string) => (existsSync(toNative(folder)) ? readdirSync(toNative(folder)) : []);

  // The steps call each other through `user` and not through `this`, so they still work when
  // copied into another object or passed as plain functions.
  const user = {
    ask,
    namesIn,
    temporaries: () => namesIn(encryption.path('user\\cloud-tmp')),
    vaultIsReady: () => vi.waitFor(async () => expect((await ask('vault.status')).kind).toBe('ready'), WAIT),

    /** A path in a new, empty folder. */
    newPath(name: string): string {
      const folder = encryption.path(randomUUID());
      mkdirSync(toNative(folder));
      return windowsPath.join(folder, name);
    },

    newFile(size: number, name = 'source.bin') {
      const [path, bytes] = [user.newPath(name), randomBytes(size)];
      writeFileSync(toNative(path), bytes);
      return { path, bytes };
    },

    async items(parentId: string | null = null): Promise<CloudItem[]> {
      const listing = await ask('cloud.list', { parentId });
      if (!listing.ok) throw new Error(`not listed: ${listing.reason}`);
      return listing.items;
    },

    async item(name: string, parentId: string | null = null): Promise<CloudItem> {
      const item = (await user.items(parentId)).find((each) => each.name === name);
      if (!item) throw new Error(`${name} is not listed`);
      return item;
    },

    async newFolder(name: string = randomUUID(), parentId: string | null = null): Promise<CloudItem> {
      expect(await ask('cloud.createFolder', { parentId, name })).toEqual({ state: 'done' });
      return user.item(name, parentId);
    },

    async pick(path: string): Promise<string> {
      // The answer must be set before the request, because the request is what opens the dialog.
      await choose(path);
      const pick = await ask('cloud.pickSource', { maxFileBytes: 2 ** 31, from: 'local' });
      if (pick.state !== 'picked') throw new Error(`not picked: ${JSON.stringify(pick)}`);
      return pick.token;
    },

    async pickTarget(path: string): Promise<string> {
      await choose(path);
      // The name is only a proposal: the file ends up at the path that was chosen, whatever it is
      // called.
      const pick = await ask('cloud.pickTarget', { fileName: 'any' });
      if (pick.state !== 'picked') throw new Error(`no target: ${JSON.stringify(pick)}`);
      return pick.token;
    },

    startUpload: async (path: string, name: string, parentId: string | null = null) =>
      taskIdOf(await ask('cloud.startUpload', { token: await user.pick(path), parentId, name })),

    startRetrieve: async (id: string, path: string) =>
      taskIdOf(await ask('cloud.startRetrieve', { id, token: await user.pickTarget(path) })),

    startSave: async (id: string, name: string) =>
      taskIdOf(await ask('cloud.startSaveToAssets', { id, folderId: null, name })),

    /** The job's state once it is no longer running. */
    endOf: (taskId: string) =>
      vi.waitUntil(async () => {
        // `waitUntil` asks again on false and returns the first other value, so the caller gets
        // the state of a job that stopped halfway as well as of one that is done.
        const task = await ask('cloud.task', { taskId });
        return task.state !== 'running' && task;
      }, WAIT),

    /** A new file in the cloud space. */
    async stored(size: number, name = `${randomUUID()}.bin`, parentId: string | null = null) {
      const { path, bytes } = user.newFile(size);
      expect(await user.endOf(await user.startUpload(path, name, parentId))).toEqual({ state: 'done' });
      return { ...(await user.item(name, parentId)), bytes };
    },

    /** The vault's assets of that name, at its top. */
    async assetsNamed(name: string) {
      const top = await ask('vault.list', { folderId: null });
      if (!top.ok) throw new Error(`the vault is not listed: ${top.reason}`);
      // A list and not a single asset, so that a test can see that there is none, or that a
      // repeated import made no second one.
      return top.listing.assets.filter((asset) => asset.name === name);
    },
  };
  return user;
}
