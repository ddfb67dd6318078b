import { canProtect, type ProtectedStorageCodec } from '@corvel/account-host';
import { log } from '@corvel/log';
import { smallFiles, type WindowsFiles, windowsFiles, windowsPath } from '@corvel/windows-files';
import { ifExists } from './file-errors';
import { isSameStamp, type SourceStamp } from './source-stamp';

const SHORTEST_GAP_MS = 1000;
const LONGEST_GAP_MS = 60_000;

interface KeptList {
  filePath: string;
  codec: ProtectedStorageCodec;
}

/**
 * Deletes temporary files, which Windows refuses while another program holds one, as scanners do with fresh copies. That
 * one goes as soon as it is free. The list of those that wait outlasts the client.
 */
export class Temporaries {
  private readonly waiting = new Map<string, SourceStamp>();
  private list: KeptList | null = null;
  private timer: NodeJS.Timeout | undefined;
  private gapMs = SHORTEST_GAP_MS;

  constructor(private readonly files: Pick<WindowsFiles, 'unlink' | 'lstat' | 'exists'> = windowsFiles) {}

  /** Never fails. */
  async drop(path: string): Promise<void> {
    try {
      await ifExists(this.files.unlink(path), undefined);
    } catch (error) {
      log.warn('[files] a temporary file is deleted later', error);
      const stats = await this.files.lstat(path).catch(() => null);
      if (!stats) return;
      this.waiting.set(path, stampIn(stats));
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
      const left: [string, SourceStamp][] = bytes ? JSON.parse(list.codec.decrypt(bytes)) : [];
      for (const [path, stamp] of left) this.waiting.set(path, stamp);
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
    let hasNews = false;
    for (const [path, stamp] of [...this.waiting]) {
      const left = await this.tryAgain(path, stamp);
      // It may have been dropped anew meanwhile.
      if (left === stamp || this.waiting.get(path) !== stamp) continue;
      if (left) this.waiting.set(path, left);
      else this.waiting.delete(path);
      hasNews = true;
    }
    if (hasNews) this.save();
    this.gapMs = Math.min(LONGEST_GAP_MS, this.gapMs * 2);
    this.lookLater();
  }

  /** How the file stands that has to wait on; null when it is gone, or another has its name. */
  private async tryAgain(path: string, stamp: SourceStamp): Promise<SourceStamp | null> {
    let latest = stamp;
    try {
      const stats = await ifExists(this.files.lstat(path), null);
      // A drive that is away may come back.
      if (!stats) return (await this.files.exists(windowsPath.parse(path).root)) ? null : stamp;
      if (!isSameStamp(stats, stamp)) {
        // The second name of a copy that its owner has saved to since is still nothing but that.
        if (stats.nlink === 1) return null;
        latest = stampIn(stats);
      }
      await this.files.unlink(path);
      return null;
    } catch {
      return latest;
    }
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

function stampIn({ size, mtimeMs }: SourceStamp): SourceStamp {
  return { size, mtimeMs };
}

/** Those of this client. */
export const temporaries = new Temporaries();

/** Never fails: a file that can't be deleted now goes later, and changes nothing about its job. */
export function dropTemporary(path: string): Promise<void> {
  return temporaries.drop(path);
}
