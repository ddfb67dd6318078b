import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync, statSync } from 'node:fs';
import * as fs from 'node:fs/promises';
import { basename, join } from 'node:path';
import { driveEntry, mapDrive, onceFree, toNative, unmapDrive } from '@corvel/windows-files';
import type { Compute } from './card-processor';
import type { Card, Desk, MountFault } from './desk';
import type { DriverLibrary } from './driver-library';
import { Revisions } from './revisions';
import { createSpaceFile, pack, readHead, unpack } from './space-file';
import { done, type Failure, give, isRefusal, refuse, STATUS } from './statuses';

const READY = 2;
const CAN_GROW = 1;

/** The driver has one device. */
interface Mount {
  letter: string;
  /** Native path of the space file. */
  file: string;
  /** What stands behind the letter: the folder of plain files, or a file for a raw volume. */
  behind: string;
  /** What the space file's head gets when the plain files go back into it; null without any. */
  volume: { publicKey: string; volumeBytes: number } | null;
  /** The card host that is putting it behind its letter or taking it away. */
  worker: number;
}

function isAnotherHost(pid: number): boolean {
  try {
    if (pid === process.pid) return false;
    // A process that was killed keeps its number until somebody collects it, but not its command line.
    return existsSync('/proc/self') ? readFileSync(`/proc/${pid}/cmdline`).length > 0 : process.kill(pid, 0);
  } catch {
    return false;
  }
}

const hexOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const rootStands = (letter: string) => driveEntry(letter) !== null;
const stands = ({ letter, behind }: Mount) => driveEntry(letter)?.folder === behind;

/** Windows refuses to rename a file that a program has open, even to its own name: then this fails. */
async function expectNoneOpen(folder: string): Promise<void> {
  for (const entry of await fs.readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    await onceFree(() => fs.rename(path, path)).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
    });
  }
}

/** On Windows a program may still hold a file there: the next time will do. */
const discard = (behind: string) => fs.rm(behind, { recursive: true, force: true }).catch(() => undefined);

const deviceIn = (folder: string) =>
  new Revisions<{ mount: Mount | null }>(join(folder, 'device'), () => ({ mount: null }));

/** What stands behind the letter of the open drive; null while none is open. */
export function openDriveIn(folder: string): string | null {
  const { mount } = deviceIn(folder).read();
  return mount && stands(mount) ? mount.behind : null;
}

/**
 * The driver's volume functions. A mount outlasts the process that made it. Its plain files are the truth for as long
 * as its record exists, so that a close which was cut off is simply made again.
 */
export function volumeDriver(folder: string, desk: Revisions<Desk>, compute: Compute): DriverLibrary {
  const device = deviceIn(folder);
  const volumes = join(folder, 'mounted');
  const record = (mount: Mount | null) => device.change((state) => void Object.assign(state, { mount }));

  let last: Promise<unknown> = tidy().catch(() => undefined);
  /** One at a time, and a failure of the machine is the driver's status for it. */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result | Failure> {
    const result = last.then(work).catch((error: NodeJS.ErrnoException) => refuse(statusOf(error)));
    last = result;
    return result;
  }

  function loggedIn(): { card: Card; decrypts: boolean } | Failure {
    const { cards, inserted } = desk.read();
    const insertion = inserted[0];
    if (!insertion) return refuse(STATUS.cardNotExist);
    if (!insertion.login) return refuse(STATUS.cardNotLogin);
    const card = cards[insertion.card]!;
    return { card, decrypts: card.activated && insertion.login.bound };
  }

  /** Finishes a mount that has lost its letter or never got it, and clears away plain files that belong to none. */
  async function tidy(): Promise<void> {
    const { mount } = device.read();
    if (mount && !stands(mount) && !isAnotherHost(mount.worker)) await putAway(mount);
    for (const name of await fs.readdir(volumes).catch(() => [])) {
      const isMounted = name === basename(device.read().mount?.behind ?? '');
      if (isMounted || isAnotherHost(Number.parseInt(name, 10))) continue;
      await discard(join(volumes, name));
    }
  }

  async function putAway({ file, behind, volume }: Mount): Promise<void> {
    // A space file that was deleted gets nothing back. One that can't be seen for a moment must.
    if (volume && statSync(file, { throwIfNoEntry: false })) {
      const key = new Uint8Array(randomBytes(32));
      const wrappedKey = hexOf(await compute('sm2Encrypt', Buffer.from(volume.publicKey, 'hex'), key));
      await pack(behind, file, volume, { key, wrappedKey });
    }
    record(null);
    await discard(behind);
  }

  /** Null when the card can't read the file: it is another card's, or damaged. */
  async function unpackFor(card: Card, file: string, behind: string): Promise<Mount['volume']> {
    const head = await readHead(file);
    // Volumes of a card that had no other key yet are encrypted for the one it was made with.
    const keys = [card.volumes, card.enc].find((pair) => pair?.publicKey === head?.publicKey);
    if (!head || !keys) return null;
    const { contents, ...volume } = head;
    await fs.mkdir(behind);
    if (!contents) return volume;
    const privateKey = Buffer.from(keys.privateKey, 'hex');
    const key = await compute('sm2Decrypt', privateKey, Buffer.from(contents.wrappedKey, 'hex'));
    try {
      if (!key) throw new Error('the key of the volume is damaged');
      await unpack(file, contents.records, key, behind);
      return volume;
    } catch {
      await fs.rm(behind, { recursive: true });
      return null;
    }
  }

  const mountAt = (letter: string) => {
    const { mount } = device.read();
    return mount?.letter === letter && (stands(mount) || !rootStands(letter)) ? mount : null;
  };

  return {
    QCRDFormatVolume: ({ fileName, allocSize, driveLetter }) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        if (rootStands(driveLetter)) return refuse(STATUS.invalidParam);
        const { publicKey } = login.card.volumes ?? login.card.enc;
        const head = { publicKey, volumeBytes: Number(allocSize), contents: null };
        await createSpaceFile(toNative(fileName), head);
        return done;
      }),

    QCRDMountVolume: ({ fileName, driveLetter: letter }, bSoft, fault?: MountFault) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        await tidy();
        if (bSoft || rootStands(letter) || device.read().mount) return refuse(STATUS.invalidParam);
        const file = toNative(fileName);
        const { size } = await fs.stat(file);

        await fs.mkdir(volumes, { recursive: true, mode: 0o700 });
        // By its real path, which tells whether a file lies in the drive.
        const behind = join(await fs.realpath(volumes), `${process.pid}-${randomBytes(4).toString('hex')}`);
        const volume = login.decrypts && !fault ? await unpackFor(login.card, file, behind) : null;
        if (!volume) await fs.writeFile(behind, '');
        record({ letter, file, behind, volume, worker: process.pid });
        if (fault !== 'no-drive') mapDrive(letter, behind, volume?.volumeBytes ?? size);
        return done;
      }),

    QCRDQueryVolumeState: () => {
      const ready = device.read().mount !== null;
      const unused = { mountGeneration: 0, loginSessionId: 0, cardId: '', hostFileSize: 0 };
      return give({ state: ready ? READY : 0, ready, ...unused });
    },

    QCRDDismountVolume: (letter, bForce) =>
      inTurn(async () => {
        const login = bForce ? done : loggedIn();
        if (isRefusal(login)) return login;
        const mount = mountAt(letter);
        if (!mount) {
          // Another drive may have taken the letter of a volume that was ejected.
          await tidy();
          return refuse(STATUS.notExist);
        }
        if (!bForce && mount.volume) await expectNoneOpen(mount.behind);
        record({ ...mount, worker: process.pid });
        unmapDrive(letter);
        await putAway(mount);
        return done;
      }),

    QCRDQueryCapabilities: () => give({ flags: CAN_GROW }),

    QCRDExpandVolumeFile: (fileName, newSize) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        await tidy();
        const file = toNative(fileName);
        const shrinks = Number(newSize) < (await fs.stat(file)).size;
        if (shrinks || device.read().mount?.file === file) return refuse(STATUS.invalidParam);
        await fs.truncate(file, Number(newSize));
        return done;
      }),

    QCRDExtendMountedVolume: (letter) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        const mount = mountAt(letter);
        if (!mount?.volume || !stands(mount)) return refuse(STATUS.notExist);
        const volumeBytes = (await fs.stat(mount.file)).size;
        record({ ...mount, volume: { ...mount.volume, volumeBytes } });
        mapDrive(letter, mount.behind, volumeBytes);
        return done;
      }),
  };
}

function statusOf({ code }: NodeJS.ErrnoException): number {
  if (code === 'ENOENT') return STATUS.notExist;
  if (code === 'EEXIST') return STATUS.invalidParam;
  return code === 'ENOSPC' || code === 'EFBIG' ? STATUS.spaceInsufficient : STATUS.fail;
}
