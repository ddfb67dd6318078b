import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { newRunFolder } from '../client/run-folders';

export const canCutPower = process.platform === 'linux' && process.getuid?.() === 0;
export const NO_POWER_DISK = 'skipped: only root on Linux can mount a disk that loses its power';

/** Names are on the disk after a second; contents wait until somebody has them flushed, as on Windows. */
const MOUNT_OPTIONS = 'commit=1,noauto_da_alloc';

const run = (program: string, ...args: string[]) =>
  execFileSync(program, args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim();

/** A file with all that the disk held at one moment. */
type Cut = string;

/** A disk in a file, which has what the system has written to it so far, and nothing that the system still holds back. */
export class PowerDisk {
  private readonly folderOfAll = newRunFolder();
  /** Native path of its top folder. */
  readonly folder = join(this.folderOfAll, 'disk');
  private image: string;
  private device = '';
  private cuts = 0;
  private readonly keeper;

  constructor(megabytes: number) {
    mkdirSync(this.folder);
    // A mount outlives its process: this one clears all away, however the test ends.
    const keep = 'cat; while umount --lazy "$0"/disk; do :; done; rm -r --one-file-system "$0"';
    this.keeper = spawn('sh', ['-c', keep, this.folderOfAll], {
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: true,
    });
    this.image = join(this.folderOfAll, 'new');
    run('truncate', '--size', `${megabytes}M`, this.image);
    run('mkfs.ext4', '-q', this.image);
    this.mount();
  }

  private mount(): void {
    this.device = run('losetup', '--find', '--show', this.image);
    try {
      run('mount', '--options', MOUNT_OPTIONS, this.device, this.folder);
    } finally {
      // Takes effect once nothing uses it.
      run('losetup', '--detach', this.device);
    }
  }

  /** All that was written until now is there to stay. */
  settle(): void {
    run('sync', '--file-system', this.folder);
  }

  /** What a power cut at this moment would leave. Whoever writes to the disk should stand still meanwhile. */
  cut(): Cut {
    const copy = join(this.folderOfAll, `cut-${++this.cuts}`);
    for (;;) {
      const before = this.writesSoFar();
      run('cp', this.image, copy);
      // Twice, since a write can end between the two numbers of one look.
      if (before !== null && before === this.writesSoFar() && before === this.writesSoFar()) return copy;
    }
  }

  /** From now on the disk is as it was at that moment. Nobody may use it any more. */
  goBackTo(cut: Cut): void {
    run('umount', '--lazy', this.folder);
    rmSync(this.image);
    this.image = cut;
    this.mount();
  }

  /** Null while one is under way. */
  private writesSoFar(): string | null {
    const numbers = readFileSync(`/sys/block/${basename(this.device)}/stat`, 'utf8')
      .trim()
      .split(/ +/);
    const [writes, underWay, discards] = [numbers[4], numbers[8], numbers[11]];
    return underWay === '0' ? `${writes} ${discards}` : null;
  }

  async remove(): Promise<void> {
    const ended = once(this.keeper, 'exit');
    this.keeper.stdin.end();
    await ended;
  }
}
