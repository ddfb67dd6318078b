import type { Stats } from 'node:fs';
import { canProtect, type ProtectedStorageCodec } from '@corvel/account-host';
import { log } from '@corvel/log';
import { smallFiles, type WindowsFiles, windowsFiles, windowsPath } from '@corvel/windows-files';
import { ifExists } from './file-errors';
import { isSameStamp } from './source-stamp';

const SHORTEST_GAP_MS = 1000;
const LONGEST_GAP_MS = 60_000;

interface KeptList {
  filePath: string;
  codec: ProtectedStorageCodec;
}

/** What could be told of a file when it could not be deleted, and its drive's `dev`. */
type Held = Partial<Pick<Stats, 'size' | 'mtimeMs' | 'nlink' | 'dev'>>;

/**
 * Deletes temporary files, all under names that only this client gives. One that another program holds, as scanners do
 * with fresh copies, or whose drive is away, goes as soon as it can. The list of those that wait outlasts the client.
 */
export class Temporaries {
  private readonly waiting = new Map<string, Held>();
  /** The `dev` last seen at each letter. Jobs also call `drop` before they write, so it is that of their drive. */
  private readonly drives = new Map<string, number>();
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
      this.waiting.set(path, await this.heldNow(path));
      this.save();
      this.gapMs = SHORTEST_GAP_MS;
      this.lookLater();
    }
  }

  /** Takes over what an earlier run of the client has left, and keeps the list there from now on. */
  keepListIn(list: KeptList): void {
    if (!canProtect(list.codec)) return;
    try {
      const bytes = smallFiles.read(list.filePath);
      // One that can't be read now is left for the next start.
      this.list = list;
      const left: [string, Held | null][] = bytes ? JSON.parse(list.codec.decrypt(bytes)) : [];
      for (const [path, held] of left) this.waiting.set(path, held ?? {});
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
      if (!isSettled || this.waiting.get(path) !== held) continue;
      this.waiting.delete(path);
      this.save();
    }
    this.gapMs = Math.min(LONGEST_GAP_MS, this.gapMs * 2);
    this.lookLater();
  }

  /** Whether it need not wait any more. */
  private async tryAgain(path: string, held: Held): Promise<boolean> {
    const { size = 0, mtimeMs = 0, nlink, dev } = held;
    // Another drive may have the letter.
    if (dev !== undefined && dev !== (await this.driveAt(path))) return false;
    const stats = await this.files.lstat(path).catch(() => null);
    // It was dropped anew meanwhile, and its job may be writing it again.
    if (this.waiting.get(path) !== held) return false;
    // A later job has used the name again. The second name of a finished copy is nothing but that, whatever its owner
    // has saved to the copy since.
    if (stats && nlink === 1 && !isSameStamp(stats, { size, mtimeMs })) return true;
    await this.unlink(path);
    return true;
  }

  private async heldNow(path: string): Promise<Held> {
    const { size, mtimeMs, nlink }: Partial<Stats> = await this.files.lstat(path).catch(() => ({}));
    const dev = await this.driveAt(path).catch(() => this.drives.get(windowsPath.parse(path).root));
    return { size, mtimeMs, nlink, dev };
  }

  /** Fails unless the file is surely gone. */
  private async unlink(path: string): Promise<void> {
    await ifExists(this.files.unlink(path), undefined);
    this.drives.set(windowsPath.parse(path).root, await this.driveAt(path));
  }

  /** Its `dev`. Fails while it is away. */
  private async driveAt(path: string): Promise<number> {
    return (await this.files.lstat(windowsPath.parse(path).root)).dev;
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
