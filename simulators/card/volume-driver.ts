import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { driveEntry, flushSync, mapDrive, toNative, unmapDrive } from '@corvel/windows-files';
import type { Compute } from './card-processor';
import type { Card, Desk, MountFault } from './desk';
import type { DriverLibrary } from './driver-library';
import { type HostLife, isAnotherHost, ownLife } from './host-life';
import { draftOf } from './pack';
import { hasList, isForbidden, whatLiesAside } from './plain-files';
import { Revisions } from './revisions';
import { isFull, type Link, readHead, type SpaceHead, withFile } from './space-file';
import { done, type Failure, give, isRefusal, refuse, STATUS } from './statuses';
import type { Opening } from './unpack';
import { doHere, type VolumeWork } from './volume-work';

const READY = 2;
const CAN_GROW = 1;

/**
 * What a card host makes, by its name: an opening's draft, which gets the letter's name once it is whole. With earlier
 * versions drives lay there, of which the first didn't say when the host began.
 */
const MADE = /^(\d+)-(?:(\d+)-)?[0-9a-f]{8}$/;
const LETTER = /^[A-Z]$/;

type VolumeHead = Omit<SpaceHead, 'contents'>;

/** The driver has one device. */
interface Mount {
  letter: string;
  /** Native path of the space file. */
  file: string;
  /** What stands behind the letter: the folder of plain files, or a file for a raw volume. */
  behind: string;
  /** What the space file's head gets when the plain files go back into it; null without any. */
  volume: VolumeHead | null;
  /** The card host that is putting it behind its letter or taking it away. */
  worker: number;
  /** Missing where an earlier version has opened it. */
  more?: More;
}

interface More extends SpaceInUse {
  workerBegan: HostLife['began'];
  /** The number of the folder that `behind` lies in. */
  volumes: number;
}

interface SpaceInUse {
  /** The length that building and growing gave the space file. Its records may need more for a while. */
  fileBytes: number;
  /** By which the space file is known wherever it lies: the keys of its contents before and after a closing. */
  contents: (string | null)[];
  /** That the space file holds, but this system lets nobody make. */
  unmadeLinks: Link[];
}

interface Device {
  mount: Mount | null;
  /** What an opening puts together, until it lies in its place. Nobody has seen it. */
  draft?: string | null;
}

const hexOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
/** After a power cut a letter can be there again whose drive was closed. */
function rootStands(letter: string): boolean {
  const entry = driveEntry(letter);
  return entry !== null && fs.existsSync(entry.folder);
}
const stands = ({ letter, behind }: Pick<Mount, 'letter' | 'behind'>) =>
  driveEntry(letter)?.folder === behind;

/** Whether another card host that is at work has made what has this name. */
function isAnothers(name: string): boolean {
  const [, pid, began] = MADE.exec(name) ?? [];
  return pid !== undefined && isAnotherHost({ pid: Number(pid), began: began ? Number(began) : undefined });
}

const say = (text: string) => console.warn(`[card] ${text}`);

const statOf = (path: string) => fs.statSync(path, { throwIfNoEntry: false }) ?? null;

/** Fails for what can't be looked at now, such as a link to a disk that is away. */
function isThere(path: string): boolean {
  if (statOf(path)) return true;
  if (fs.lstatSync(path, { throwIfNoEntry: false })) throw new Error(`${path} leads nowhere now`);
  return false;
}

const deviceIn = (folder: string) => new Revisions<Device>(join(folder, 'device'), () => ({ mount: null }));

/** What stands behind the letter of the open drive; null while none is open. */
export function openDriveIn(folder: string): string | null {
  const { mount } = deviceIn(folder).read();
  return mount && stands(mount) ? mount.behind : null;
}

/**
 * The driver's volume functions. A mount outlasts the process that made it. Its plain files are the truth for as long
 * as its record exists, so that a close which was cut off is simply made again.
 */
export function volumeDriver(
  folder: string,
  desk: Revisions<Desk>,
  compute: Compute,
  work: VolumeWork = doHere,
): DriverLibrary {
  const device = deviceIn(folder);
  const volumes = join(folder, 'mounted');
  const record = (mount: Mount | null, draft: string | null = null) =>
    device.change((state) => void Object.assign(state, { mount, draft }));

  // Whoever was to hear of it when it was set aside may have missed that.
  remindOfAside();
  let last: Promise<unknown> = tidy().catch(() => undefined);
  /** One at a time, and a failure of the machine is the driver's status for it. */
  function inTurn<Result>(turn: () => Promise<Result>): Promise<Result | Failure> {
    const result = last.then(turn).catch((error: unknown) => refuse(statusOf(error)));
    last = result;
    return result;
  }

  function loggedIn() {
    const { cards, inserted } = desk.read();
    const insertion = inserted[0];
    if (!insertion) return refuse(STATUS.cardNotExist);
    if (!insertion.login) return refuse(STATUS.cardNotLogin);
    const card = cards[insertion.card]!;
    return { card, insertion: insertion.id, decrypts: card.activated && insertion.login.bound };
  }

  /** The mount, with its plain files where they lie now. There is none any more once somebody has deleted them. */
  function current(): Mount | null {
    const { mount, draft } = device.read();
    // Its opening was cut off before anybody could see it.
    if (draft && isThere(draft)) return null;
    if (!mount || isThere(mount.behind)) return mount;
    const place = statOf(volumes);
    const moved = place && join(fs.realpathSync(volumes), basename(mount.behind));
    const isLink = fs.lstatSync(volumes, { throwIfNoEntry: false })?.isSymbolicLink();
    // A link to a disk that isn't there now, or the empty folder in its place, only hides them.
    const isHidden = place && mount.more ? mount.more.volumes !== place.ino : isLink;
    const next = moved && isThere(moved) ? { ...mount, behind: moved } : null;
    if (!next && isHidden) return mount;
    if (stands(mount)) unmapDrive(mount.letter);
    record(next);
    return next;
  }

  /**
   * Finishes a mount that has lost its letter or never got it, and clears away plain files that belong to none.
   * `opening` is the space file that is to be opened next.
   */
  async function tidy(opening?: string): Promise<void> {
    const { draft } = device.read();
    if (draft && isThere(draft) && !isAnothers(basename(draft))) {
      record(null, draft);
      await discard(draft);
    }
    const mount = current();
    const isLost = mount && opening && !spaceFileOf(mount);
    if (
      mount &&
      (!stands(mount) || isLost) &&
      !isAnotherHost({ pid: mount.worker, began: mount.more?.workerBegan })
    ) {
      const file = spaceFileOf(mount, opening);
      if (file) await putAway(mount, file);
      else if (opening) await setAside(mount);
    }
    if (!isThere(volumes)) return;
    const home = fs.realpathSync(volumes);
    const open = device.read().mount?.behind;
    for (const name of new Set(fs.readdirSync(home).map((name) => name.replace(/\.packed$/, '')))) {
      const place = join(home, name);
      // The user may have moved the volumes to where other files lie.
      if (!(LETTER.test(name) || MADE.test(name)) || place === open || isAnothers(name)) continue;
      // A power cut can bring the letter of a closed drive back.
      if (stands({ letter: name, behind: place })) unmapDrive(name);
      if (hasList(place)) await clearAway(place);
      // An earlier version had its drives there, to which programs may have saved later.
      else if (MADE.test(name) && place !== draft) sayKept(place, await work('setAside', place));
    }
  }

  async function putAway(mount: Mount, file: string): Promise<void> {
    if (mount.volume) await pack(mount, mount.volume, file);
    record(null);
    if (mount.volume) await clearAway(mount.behind);
    else await discard(mount.behind);
  }

  /** What can't be deleted now is found again at the next start. */
  const discard = (folder: string) => work('discard', folder).catch(() => undefined);

  async function pack(mount: Mount, head: VolumeHead, place: string): Promise<void> {
    // A link stays one.
    const file = isThere(place) ? fs.realpathSync(place) : place;
    const fileBytes = Math.max(mount.more?.fileBytes ?? statOf(file)?.size ?? 0, head.volumeBytes);
    const before = contentsOf(statOf(file) && readHead(file));
    const unmadeLinks = mount.more?.unmadeLinks ?? [];
    for (const keepsOld of [true, false]) {
      const key = new Uint8Array(randomBytes(32));
      const wrappedKey = hexOf(await compute('sm2Encrypt', Buffer.from(head.publicKey, 'hex'), key));
      record(
        ofThisHost({ ...mount, file: place }, { fileBytes, contents: [before, wrappedKey], unmadeLinks }),
      );
      const letter = stands(mount) ? mount.letter : null;
      const closing = {
        folder: mount.behind,
        file,
        fileBytes,
        head,
        key,
        wrappedKey,
        keepsOld,
        letter,
        unmadeLinks,
      };
      try {
        return await work('pack', closing);
      } catch (error) {
        // The disk was fuller than it looked, or another program holds the old file.
        if (!keepsOld || !(isFull(error) || isForbidden(error))) throw error;
      }
    }
  }

  const ofThisHost = (mount: Omit<Mount, 'worker' | 'more'>, space: SpaceInUse): Mount => {
    const { pid, began } = ownLife();
    return {
      ...mount,
      worker: pid,
      more: { ...space, workerBegan: began, volumes: fs.statSync(volumes).ino },
    };
  };

  async function clearAway(behind: string): Promise<void> {
    const left = await work('clearAway', behind).catch(() => null);
    if (left)
      say(
        `the drive is closed. What couldn't be read or deleted, or had just changed, lies readable in ${left}`,
      );
  }

  async function setAside(mount: Mount): Promise<void> {
    const place = await work('setAside', mount.behind);
    if (!place) throw new Error(`${mount.behind} can't be moved`);
    record(null);
    if (stands(mount)) unmapDrive(mount.letter);
    say(
      `the drive's file ${mount.file} isn't there any more. What lay in the drive lies readable in ${place}`,
    );
  }

  function remindOfAside(): void {
    try {
      const aside = whatLiesAside(isThere(volumes) ? fs.realpathSync(volumes) : volumes);
      if (aside)
        say(
          `what was set aside when the drive closed or opened still lies readable in ${aside}. Some of it may be nowhere else: look through it before you delete it`,
        );
    } catch {
      // It lies on a disk that is away.
    }
  }

  const sayKept = (place: string, aside: string | null) =>
    aside && say(`what was saved to ${place} while the drive was closed lies readable in ${aside}`);

  /** Known before the drive's files are made: links within it name its place. */
  async function isFree(place: string): Promise<boolean> {
    // On Windows a program may still hold a file of the last time there.
    if (hasList(place)) return false;
    const { isFree, aside } = await work('makeFree', place);
    for (const kept of aside) sayKept(place, kept);
    return isFree;
  }

  /** Puts what an opening has made into its place, and gives where it lies then. */
  async function settle(mount: Mount, draft: string): Promise<string> {
    let { behind } = mount;
    if (behind !== draft) {
      record(mount, draft);
      const { isDone, aside } = await work('putInPlace', draft, behind);
      for (const kept of aside) sayKept(behind, kept);
      // On Windows a program may hold a file there, or one of the drive already.
      if (!isDone) behind = draft;
    }
    record({ ...mount, behind });
    return behind;
  }

  /** Null when the card can't read the file: it is another card's, or damaged. */
  async function unpackFor(
    { card, insertion }: { card: Card; insertion: number },
    opening: Pick<Opening, 'file' | 'folder' | 'place'>,
  ): Promise<{ volume: VolumeHead; space: SpaceInUse } | null> {
    const { file } = opening;
    const head = readHead(file);
    // Volumes of a card that had no other key yet are encrypted for the one it was made with.
    const keys = [card.volumes, card.enc].find((pair) => pair?.publicKey === head?.publicKey);
    if (!head || !keys) return null;
    const { contents, ...volume } = head;
    const fileBytes = fs.statSync(file).size;
    if (!contents) {
      fs.mkdirSync(opening.folder, { mode: 0o700 });
      return { volume, space: { fileBytes, contents: [null], unmadeLinks: [] } };
    }
    const privateKey = Buffer.from(keys.privateKey, 'hex');
    const key = await compute('sm2Decrypt', privateKey, Buffer.from(contents.wrappedKey, 'hex'));
    if (!key) return null;
    try {
      const { recordsEnd, unmadeLinks } = await work(
        'unpack',
        { ...opening, contents, key },
        { folder, insertion },
      );
      const space = {
        // Only for its records a file ends with them.
        fileBytes: recordsEnd === fileBytes ? volume.volumeBytes : fileBytes,
        contents: [contents.wrappedKey],
        unmadeLinks,
      };
      return { volume, space };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EDAMAGED') return null;
      throw error;
    }
  }

  const mountAt = (letter: string) => {
    const mount = current();
    return mount?.letter === letter && (stands(mount) || !rootStands(letter)) ? mount : null;
  };

  return {
    QCRDFormatVolume: ({ fileName, allocSize, driveLetter }) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        if (rootStands(driveLetter)) return refuse(STATUS.invalidParam);
        const file = nativeOf(fileName);
        if (!file || !isThere(dirname(file))) return refuse(STATUS.notExist);
        const volumeBytes = Number(allocSize);
        const { publicKey } = login.card.volumes ?? login.card.enc;
        const taken = await work('createSpaceFile', file, { publicKey, volumeBytes, contents: null });
        if (taken >= volumeBytes)
          say(`the drive's file takes ${taken / 2 ** 30} GiB of the disk, even while it is empty`);
        return done;
      }),

    QCRDMountVolume: ({ fileName, driveLetter: letter }, bSoft, fault?: MountFault) =>
      inTurn(async () => {
        const before = loggedIn();
        if (isRefusal(before)) return before;
        const file = nativeOf(fileName);
        const size = file && statOf(file)?.size;
        await tidy(typeof size === 'number' ? file! : undefined);
        // That can take minutes.
        const login = loggedIn();
        if (isRefusal(login)) return login;
        if (bSoft || rootStands(letter) || device.read().mount) return refuse(STATUS.invalidParam);
        if (!file || typeof size !== 'number') return refuse(STATUS.notExist);

        fs.rmSync(draftOf(fs.realpathSync(file)), { force: true });
        fs.mkdirSync(volumes, { recursive: true, mode: 0o700 });
        const { pid, began } = ownLife();
        // By its real path, which tells whether a file lies in the drive.
        const draft = join(fs.realpathSync(volumes), `${pid}-${began}-${randomBytes(4).toString('hex')}`);
        record(null, draft);
        try {
          const home = join(dirname(draft), letter);
          const place = (await isFree(home)) ? home : draft;
          const opened =
            login.decrypts && !fault ? await unpackFor(login, { file, folder: draft, place }) : null;
          if (!opened) fs.writeFileSync(draft, '');
          const { volume, space } = opened ?? {
            volume: null,
            space: { fileBytes: size, contents: [], unmadeLinks: [] },
          };
          const mount = ofThisHost({ letter, file, behind: volume ? place : draft, volume }, space);
          const behind = await settle(mount, draft);
          if (fault !== 'no-drive') mapDrive(letter, behind, volume?.volumeBytes ?? size);
        } catch (error) {
          // Nothing of it stays readable.
          await tidy().catch(() => undefined);
          throw error;
        }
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
        const file = spaceFileOf(mount);
        if (!file) return refuse(STATUS.fail);
        const totalBytes = stands(mount) ? driveEntry(letter)?.totalBytes : undefined;
        if (!bForce && mount.volume) await work('expectNoneOpen', mount.behind);
        // By force it stands until the files are put away.
        if (!bForce || !mount.volume) unmapDrive(letter);
        try {
          await putAway(mount, file);
        } catch (error) {
          if (totalBytes !== undefined && !rootStands(letter)) mapDrive(letter, mount.behind, totalBytes);
          throw error;
        }
        return done;
      }),

    QCRDQueryCapabilities: () => give({ flags: CAN_GROW }),

    QCRDExpandVolumeFile: (fileName, newSize) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        await tidy();
        const file = nativeOf(fileName);
        const size = file && statOf(file)?.size;
        if (!file || typeof size !== 'number') return refuse(STATUS.notExist);
        if (Number(newSize) < size || device.read().mount?.file === file) return refuse(STATUS.invalidParam);
        withFile(file, 'r+', (grown) => {
          fs.ftruncateSync(grown, Number(newSize));
          flushSync(grown);
        });
        return done;
      }),

    QCRDExtendMountedVolume: (letter) =>
      inTurn(async () => {
        const login = loggedIn();
        if (isRefusal(login)) return login;
        const mount = mountAt(letter);
        if (!mount?.volume || !stands(mount)) return refuse(STATUS.notExist);
        // Also where its records made the file longer than it was asked to grow.
        const volumeBytes = fs.statSync(mount.file).size;
        record({ ...mount, volume: { ...mount.volume, volumeBytes } });
        mapDrive(letter, mount.behind, volumeBytes);
        return done;
      }),
  };
}

/** Where the mount's plain files go back to; null when that can't be told. */
function spaceFileOf({ file, volume, more }: Mount, opening?: string): string | null {
  // Nothing goes back.
  if (!volume) return file;
  const isFrom = (head: SpaceHead | null) =>
    head?.publicKey === volume.publicKey && (!more || more.contents.includes(contentsOf(head)));
  if (isThere(file)) {
    const head = readHead(file);
    // What is no volume any more was this one.
    if (!head || isFrom(head)) return file;
  }
  // The client moves the folder of a card when another takes its place.
  if (opening && more && isFrom(readHead(opening))) return opening;
  return !isThere(file) && isThere(dirname(file)) ? file : null;
}

const contentsOf = (head: SpaceHead | null) => head?.contents?.wrappedKey ?? null;

/** Null for a drive that isn't there. */
function nativeOf(fileName: string): string | null {
  try {
    return toNative(fileName);
  } catch {
    return null;
  }
}

function statusOf(error: unknown): number {
  if (isFull(error)) return STATUS.spaceInsufficient;
  const { code } = error as NodeJS.ErrnoException;
  if (code === 'ECANCELED') return STATUS.cardNotExist;
  return code === 'EEXIST' ? STATUS.invalidParam : STATUS.fail;
}
