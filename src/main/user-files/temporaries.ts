import type { Stats } from 'node:fs';
import { canProtect, type ProtectedStorageCodec } from '@corvel/account-host';
import { log } from '@corvel/log';
import { smallFiles, type WindowsFiles, windowsFiles, windowsPath } from '@corvel/windows-files';
import { errorCode } from './file-errors';
import { isSameStamp, type SourceStamp } from './source-stamp';

const SHORTEST_GAP_MS = 1000;
const LONGEST_GAP_MS = 60_000;

interface KeptList {
  filePath: string;
  codec: ProtectedStorageCodec;
}

/** A file as it stood when it could not be deleted, and its drive's `dev`; null where that was away. */
type Held = (SourceStamp & Partial<Pick<Stats, 'nlink' | 'dev'>>) | null;

/**
 * Deletes temporary files, all under names that only this client gives. One that another program holds, as scanners do
 * with fresh copies, or whose drive is away, goes as soon as it can. The list of those that wait outlasts the client.
 */
export class Temporaries {
  private readonly waiting = new Map<string, Held>();
  private list: KeptList | null = null;
  private timer: NodeJS.Timeout | undefined;
  private gapMs = SHORTEST_GAP_MS;

  constructor(private readonly files: Pick<WindowsFiles, 'unlink' | 'lstat'> = windowsFiles) {}

  /** Never fails. */
  async drop(path: string): Promise<void> {
    try {
      await this.unlink(path);
      if (this.waiting.delete(path)) this.save();
    } catch (error) {
      log.warn('[files] a temporary file is deleted later', error);
      this.waiting.set(path, await this.heldNow(path).catch(() => null));
      this.save();
      this.gapMs = SHORTEST_GAP_MS;
      this.lookLater();
    }
  }

  /** Takes over what an earlier run of the client has left, and keeps the list there from now on. */
  keepListIn(list: KeptList): void {
    if (!canProtect(list.codec)) return;
    this.list = list;
    try {
      const bytes = smallFiles.read(list.filePath);
      const left: [string, Held][] = bytes ? JSON.parse(list.codec.decrypt(bytes)) : [];
      for (const [path, held] of left) this.waiting.set(path, held);
    } catch (error) {
      log.warn('[files] the list of temporary files to delete is unreadable', error);
    }
    void this.look();
  }

  private lookLater(): void {
    clearTimeout(this.timer);
    if (this.waiting.size > 0) this.timer = setTimeout(() => void this.look(), this.gapMs).unref();
  }

  private async look(): Promise<void> {
    for (const [path, held] of this.waiting) {
      const isSettled = await this.tryAgain(path, held).catch(() => false);
      // It may have been dropped anew meanwhile.
      if (!isSettled || this.waiting.get(path) !== held) continue;
      this.waiting.delete(path);
      this.save();
    }
    this.gapMs = Math.min(LONGEST_GAP_MS, this.gapMs * 2);
    this.lookLater();
  }

  /** Whether it need not wait any more. */
  private async tryAgain(path: string, held: Held): Promise<boolean> {
    // Another drive may have the letter.
    if (held?.dev !== undefined && held.dev !== (await this.rootOf(path)).dev) return false;
    const stats = await this.files.lstat(path).catch(() => null);
    // A later job has used the name again. The second name of a finished copy is nothing but that, whatever its owner
    // has saved to the copy since.
    if (stats && held?.nlink === 1 && !isSameStamp(stats, held)) return true;
    await this.unlink(path);
    return true;
  }

  private async heldNow(path: string): Promise<Held> {
    const { size, mtimeMs, nlink } = await this.files.lstat(path);
    const { dev } = await this.rootOf(path);
    return { size, mtimeMs, nlink, dev };
  }

  /** Fails unless the file is surely gone. */
  private async unlink(path: string): Promise<void> {
    try {
      await this.files.unlink(path);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      await this.rootOf(path);
    }
  }

  /** Fails while the drive is away. */
  private rootOf(path: string): Promise<Stats> {
    return this.files.lstat(windowsPath.parse(path).root);
  }

  private save(): void {
    if (!this.list) return;
    const { filePath, codec } = this.list;
    try {
      if (this.waiting.size === 0) smallFiles.remove(filePath);
      else smallFiles.replace(filePath, codec.encrypt(JSON.stringify([...this.waiting])));
    } catch (error) {
      log.warn('[files] the list of temporary files to delete is kept in memory only', error);
    }
  }
}

/** Those of this client. */
export const temporaries = new Temporaries();

/** Never fails: a file that can't be deleted now goes later, and changes nothing about its job. */
export function dropTemporary(path: string): Promise<void> {
  return temporaries.drop(path);
}
