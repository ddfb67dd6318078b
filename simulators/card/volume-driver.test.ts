/*
 * Runs the volume driver over real files in a fresh temporary folder per test. `beforeEach` leaves
 * a formatted space file open at M; a test then typically writes plain files, closes, opens again
 * and compares. Both `node:fs` modules are wrapped, so a test can put a function into
 * `calls.before` that changes files, fails or answers just ahead of a file call. The tests' own
 * calls pass through it too, so a hook must be cleared before checks that it would disturb. A
 * second driver over the same folder stands for a new start.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { sm2Encrypt } from '@corvel/gm-crypto';
import {
  driveEntry,
  driveExists,
  mapDrive,
  toWindows,
  unmapDrive,
  windowsFiles,
} from '@corvel/windows-files';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type Job, runJob } from './card-processor';
import { openDesk } from './desk';
import type { DriverLibrary } from './driver-library';
import { lifeOf } from './host-life';
import { type CardLevers, cardLevers } from './levers';
import { Revisions } from './revisions';
import { simulatedDriver } from './simulated-driver';
import { putHead, RecordWriter, readHead, withFile } from './space-file';
import { volumeDriver } from './volume-driver';

/**
 * Vitest moves `vi.mock` above the imports, so what its factories use must be made that early too,
 * which `vi.hoisted` does.
 */
const calls = vi.hoisted(() => {
  type Call = (...args: unknown[]) => unknown;
  const calls = {
    /** Happens before each file call, by its name and path; can fail or answer in its place. */
    before: null as ((call: string, path: string) => unknown) | null,
    heard: (module: object, wrap = (call: Call) => call) =>
      Object.fromEntries(
        Object.entries(module).map(([name, value]) => {
          // The wrapper calls without `new`, so classes such as `Stats` must stay as they are.
          // Objects like `constants` pass unchanged too.
          if (typeof value !== 'function' || /^[A-Z]/.test(name)) return [name, value];
          // A truthy answer of the hook replaces the real call; undefined or false lets it go
          // ahead. That is why hooks can be written as `condition && failWith(...)`. The path is
          // just the first argument as text: for `writeSync` it is the number of the open file.
          return [name, wrap((...args) => calls.before?.(name, String(args[0])) || value(...args))];
        }),
      ),
  };
  return calls;
});
vi.mock('node:fs', async (original) => calls.heard(await original()));
// The extra async layer turns an error thrown by the hook into a rejected promise, as callers of
// the promise functions expect it.
vi.mock('node:fs/promises', async (original) =>
  calls.heard(
    await original(),
    (call) =>
      async (...args) =>
        call(...args),
  ),
);
/**
 * Carries a `code` as the errors of Node.js do, since code that handles them tells them apart by
 * it.
 */
const failWith = (code: string) => {
  throw Object.assign(new Error(code), { code });
};

const PIN = '24681357';
const GIB = 2 ** 30;
const ok = { ok: true, value: undefined };
const refused = (qcrdCode: number) => ({ ok: false, qcrdCode });

let folder: string;
let card: CardLevers;
let driver: Required<DriverLibrary>;

/**
 * Called again within a test, it gives a driver that has to find out from the folder what the one
 * before had left there.
 */
function startDriver(): Required<DriverLibrary> {
  const desk = openDesk(folder);
  // Runs each job at once in the test's own process. Being async, it hands a thrown error on as a
  // rejection.
  const compute = (async (name: string, ...args: unknown[]) =>
    runJob({ name, args } as unknown as Job)) as never;
  // The volume driver comes second, so its methods win where both parts have one of the same name.
  return {
    ...simulatedDriver(desk, compute),
    ...volumeDriver(folder, desk, compute),
  } as Required<DriverLibrary>;
}

const file = (name = 'space') => join(folder, `${name}.vhdx`);
const target = (driveLetter = 'M', name = 'space') => ({
  fileName: toWindows(file(name)),
  deviceIndex: 1,
  driveLetter,
});
/**
 * The letter doesn't choose the file: `format('N')` still aims at `space.vhdx`, and is refused
 * while that exists.
 */
const format = (letter?: string, name?: string) =>
  driver.QCRDFormatVolume({ ...target(letter, name), allocSize: BigInt(GIB) });
const mount = (letter?: string, name?: string) => driver.QCRDMountVolume(target(letter, name), false);
/**
 * Asks for the folder anew at each call, so it follows a drive that now lies elsewhere, and throws
 * while M has no entry. Tests that need the path during or after a close keep it beforehand.
 */
const inDrive = (path: string) => join(driveEntry('M')!.folder, path);

// The order counts: the drive list must point into the new folder before a driver starts, and
// mounting needs a card that is in service and has had its PIN verified, or it answers 6.
beforeEach(async () => {
  folder = fs.mkdtempSync(join(tmpdir(), 'volume-'));
  vi.stubEnv('CVL_DRIVES', join(folder, 'drives'));
  card = cardLevers(folder);
  card.putIntoService(PIN);
  driver = startDriver();
  await driver.QCRDVerifyPinCode(PIN);
  expect([await format(), await mount()]).toEqual([ok, ok]);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  // Must precede the removal, which goes through the wrapped calls as well: a hook left by a
  // failed test could stop it.
  calls.before = null;
  fs.rmSync(folder, { recursive: true, force: true });
});

/**
 * For what needs links, modes or tools that Windows doesn't offer in this way.
 */
const itElsewhere = it.skipIf(process.platform === 'win32');

/** The files below a folder, by their paths there. */
function textsIn(root: string): Record<string, string> {
  // Takes regular files only. Links, pipes and empty folders don't show up in the result, so tests
  // that care for those look with `readdirSync` or `readlinkSync`.
  const entries = fs.readdirSync(root, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // Gives Windows paths forward slashes, so the expected keys are the same on each system.
  const nameOf = (path: string) => relative(root, path).replaceAll('\\', '/');
  return Object.fromEntries(files.map((path) => [nameOf(path), fs.readFileSync(path, 'utf8')]));
}

/** Windows allows no line end in a name. */
const TWO_LINES = process.platform === 'win32' ? 'two lines' : 'two\nlines';

// Has two rounds of changes: `moved` and `~temporary` vanish right before they are opened, so that
// the open fails, and the others change only once the packing is over.
it('closes under programs that remove, move and write files just then, and loses none', async () => {
  fs.mkdirSync(inDrive('a'));
  for (const name of ['b', 'c', 'moved', '~temporary']) fs.writeFileSync(inDrive(name), name);
  const root = inDrive('.');
  calls.before = (call, path) => {
    if (call === 'openSync' && path === join(root, 'moved')) fs.renameSync(path, join(root, 'a/moved'));
    if (call === 'openSync' && path === join(root, '~temporary')) fs.rmSync(path);
    // The letter goes once all is packed.
    if (call !== 'rmSync' || !path.endsWith('M.json')) return;
    // One file gets longer, one is new and one goes. The contents expected below show all three,
    // so the driver has to look at the folder again after the letter is gone.
    fs.appendFileSync(join(root, 'b'), ', saved late');
    fs.writeFileSync(join(root, 'a/new'), 'new');
    fs.rmSync(join(root, 'c'));
  };
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  calls.before = null;
  expect(fs.readdirSync(join(folder, 'mounted'))).toEqual([]);
  await mount();
  expect(textsIn(inDrive(''))).toEqual({ 'a/moved': 'moved', 'a/new': 'new', b: 'b, saved late' });
});

// The sealed copy holds "a" and the plain file "a, later". Neither may be lost, so the drive opens
// with the first, and the second lies in `aside`. The unchanged `b` must not turn up there.
it('keeps a file twice that a program still changes when all is packed', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue();
  for (const name of ['a', 'b']) fs.writeFileSync(inDrive(name), name);
  const written = inDrive('a');
  // The append comes right before a `.new` file is renamed, when it is too late for the contents
  // of that file.
  calls.before = (call, path) => {
    if (call === 'renameSync' && path.endsWith('.new')) fs.appendFileSync(written, ', later');
  };
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  calls.before = null;
  const [kept] = fs.readdirSync(join(folder, 'aside'));
  expect(textsIn(join(folder, 'aside', kept!))).toEqual({ a: 'a, later' });
  expect(said.mock.lastCall).toEqual([expect.stringContaining(kept!)]);
  expect([await mount(), textsIn(inDrive(''))]).toEqual([ok, { a: 'a', b: 'b' }]);
});

// Writes into the drive's former place after the close, as a program would that still knows the
// path. The mount then has to move that away.
it('names at each start where something was set aside, for as long as it lies there', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue();
  const place = inDrive('.');
  await driver.QCRDDismountVolume('M', true);
  fs.mkdirSync(join(place, 'letters'), { recursive: true });
  fs.writeFileSync(join(place, 'letters', 'document'), 'saved anyway');
  await mount();
  const aside = join(folder, 'aside');
  const [kept] = fs.readdirSync(aside);
  // Forgets the warning of the mount itself, so that just those of the starts are counted.
  said.mockClear();
  for (let start = 0; start < 2; start++) startDriver();
  expect(said.mock.calls).toEqual(Array(2).fill([expect.stringContaining(aside)]));
  // Takes away the only file but leaves its folders. Empty folders must not bring a warning, so
  // the count stays at two after the third start.
  fs.renameSync(join(aside, kept!, 'letters', 'document'), join(folder, 'fetched'));
  startDriver();
  expect(said).toHaveBeenCalledTimes(2);
});

// The last number is how often the file may be opened for reading during one close: twice for 1
// byte, once for 2 MiB, so a long file isn't packed a second time while the letter is still there.
it.each([
  ['a short file before the letter goes and after it', 1, 2],
  ['a long one only after it', 2 ** 21, 1],
])('packs %s while a program writes to it without end', async (_case, bytes, times) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const video = inDrive('video');
  let opened = 0;
  fs.writeFileSync(video, '+'.repeat(bytes));
  // The append inside the hook is itself a wrapped call, but its name fits neither condition, so
  // the hook doesn't set itself off without end.
  calls.before = (call, path) => {
    if (call === 'openSync' && path === video) opened += 1;
    // Some of it before, some after the file was read.
    if (/^(open|lstat|rm)Sync/.test(call)) fs.appendFileSync(video, '+');
  };
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  calls.before = null;
  const [kept] = fs.readdirSync(join(folder, 'aside'));
  const whole = textsIn(join(folder, 'aside', kept!)).video!;
  await mount();
  // The program writes nothing but "+", so this comes down to the sealed copy being no longer than
  // the one set aside, which has the later bytes as well.
  expect([opened, whole.startsWith(textsIn(inDrive('')).video!)]).toEqual([times, true]);
});

describe('when something of another kind takes a place just then', () => {
  let root: string;
  beforeEach(() => {
    // Kept before the close, after which `inDrive` has no entry to ask.
    root = inDrive('.');
  });
  // Clears the name itself and makes the folders above it, so it can turn a folder into a file. It
  // can't make a folder where a file lies, as it doesn't clear the names above.
  const put = (name: string, text: string) => {
    fs.rmSync(join(root, name), { recursive: true, force: true });
    fs.mkdirSync(join(root, dirname(name)), { recursive: true });
    fs.writeFileSync(join(root, name), text);
  };
  // Runs the change at the moment the drive's `M.json` is removed, thus after the packing. A hook
  // set earlier stays in force and may act or throw, but its return value is dropped, so it can't
  // answer in place of a call.
  async function closeWhile(change: () => void) {
    const before = calls.before;
    calls.before = (call, path) => {
      before?.(call, path);
      if (call === 'rmSync' && path.endsWith('M.json')) change();
    };
    expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
    calls.before = null;
    expect(await mount()).toEqual(ok);
  }

  it('keeps a folder for a file that could not be read any more', async () => {
    put('temporary', '');
    // The removal returns undefined, so the real open follows and finds no file. What the driver
    // knows of that name by then is a file without contents, and the folder made next takes its
    // place.
    calls.before = (call, path) => call === 'openSync' && path === join(root, 'temporary') && fs.rmSync(path);
    await closeWhile(() => fs.mkdirSync(join(root, 'temporary')));
    expect(fs.readdirSync(inDrive(''))).toEqual(['temporary']);
  });

  it('keeps a folder with its files for a file, and a file for a folder', async () => {
    for (const name of ['file', 'folder/b/c']) put(name, 'first');
    await closeWhile(() => {
      // Needed first, since `put` would clear just `file/b` and then fail to make a folder where
      // `file` still is.
      fs.rmSync(join(root, 'file'));
      put('file/b', 'then');
      put('folder', 'then');
    });
    expect(textsIn(inDrive(''))).toEqual({ 'file/b': 'then', folder: 'then' });
  });
});

// Traced through `Unpacker`: the folder is made, then removed as "gone"; the removal of `nothing`
// fails and is passed over; the marks make the folder once more. So `temporary` is there at the
// end, and the mount succeeds.
it('opens a space in which records stand that fit nothing, as an earlier version wrote them', async () => {
  await driver.QCRDDismountVolume('M', true);
  const key = randomBytes(32);
  // Drops the old contents from the head and keeps the rest, above all the public key for which
  // the new key is wrapped below.
  const { contents: _, ...head } = readHead(file())!;
  withFile(file(), 'r+', (space) => {
    const writer = new RecordWriter(space, key);
    writer.add({ kind: 'folder', path: 'temporary' });
    for (const path of ['temporary', 'nothing']) writer.add({ kind: 'gone', path });
    writer.add({ kind: 'marks', path: 'temporary', mtimeMs: 0, mode: 0o700 });
    writer.finish();
    const wrappedKey = Buffer.from(sm2Encrypt(Buffer.from(head.publicKey, 'hex'), key)).toString('hex');
    // The head counts the folder as the first record and the three behind it as `more`, which
    // makes the four added above. It is put last, once the records that it tells of are written.
    putHead(space, { ...head, contents: { wrappedKey, records: 1, more: 3 } });
  });
  expect([await mount(), fs.readdirSync(inDrive(''))]).toEqual([ok, ['temporary']]);
});

it('stays open while a program keeps a file to itself', async () => {
  fs.writeFileSync(inDrive('mails'), 'kept');
  // EBUSY stops even a forced close with 1 and leaves the drive usable. That differs from EACCES
  // in the tests further down, where the close goes on and the file is set aside.
  calls.before = (call, path) => call === 'openSync' && path.endsWith('mails') && failWith('EBUSY');
  expect([await driver.QCRDDismountVolume('M', true), driveExists('M')]).toEqual([refused(1), true]);
  calls.before = null;
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  expect([await mount(), textsIn(inDrive(''))]).toEqual([ok, { mails: 'kept' }]);
});

it('lies at the same place each time, and keeps what was saved there while it was closed or opened', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue();
  const place = inDrive('.');
  // Makes the folder first, because a close removes it.
  const save = (name: string, text: string) => {
    fs.mkdirSync(place, { recursive: true });
    fs.writeFileSync(join(place, name), text);
  };
  save('document', 'sealed');
  await driver.QCRDDismountVolume('M', true);
  save('document', 'saved anyway');
  let saves = 0;
  // The first line saves into the old place while the document is being unpacked. The second fills
  // the place again right before something from elsewhere is renamed into it, twice at most, so
  // the driver has to clear it and try again until a rename succeeds.
  calls.before = (call, path) => {
    if (call === 'openSync' && path.endsWith('document')) save('late', 'kept');
    // It makes the place anew as soon as that is free.
    if (call === 'renameSync' && !path.startsWith(place) && saves++ < 2) save('later', 'kept');
  };
  expect([await mount(), inDrive('.'), textsIn(place)]).toEqual([ok, place, { document: 'sealed' }]);
  calls.before = null;
  const kept = fs.readdirSync(join(folder, 'aside')).map((name) => join(folder, 'aside', name));
  // What was saved may be spread over several folders in `aside`, depending on when it came, so
  // they are merged. The warnings must then name each of those folders exactly once, in whatever
  // order.
  const all = Object.assign({}, ...kept.map(textsIn));
  expect(all).toEqual({ document: 'saved anyway', late: 'kept', later: 'kept' });
  expect(said.mock.calls.flat().sort()).toEqual(kept.sort().map((path) => expect.stringContaining(path)));
});

it('gives its space file the length back that only the records needed', async () => {
  const MIB = 2 ** 20;
  const lengths = [];
  await driver.QCRDDismountVolume('M', true);
  await driver.QCRDFormatVolume({ ...target('M', 'small'), allocSize: BigInt(MIB) });
  // The first round needs more than the 1 MiB that was allotted, and the second nothing. Random
  // bytes can't be packed smaller, so the file really has to grow.
  for (const bytes of [2 * MIB, 0]) {
    await mount('M', 'small');
    fs.writeFileSync(inDrive('a'), randomBytes(bytes));
    await driver.QCRDDismountVolume('M', true);
    lengths.push(fs.statSync(file('small')).size);
  }
  // A precision of -4 allows a difference below 5000 bytes: 2 MiB of contents may cost that much
  // extra, and the empty drive must come back to exactly 1 MiB.
  expect(lengths).toEqual([expect.closeTo(2 * MIB, -4), MIB]);
});

it('grows also to less than its files take', async () => {
  const MIB = 2 ** 20;
  await driver.QCRDDismountVolume('M', true);
  await driver.QCRDFormatVolume({ ...target('M', 'small'), allocSize: BigInt(MIB) });
  await mount('M', 'small');
  fs.writeFileSync(inDrive('a'), randomBytes(3 * MIB));
  await driver.QCRDDismountVolume('M', false);
  // 2 MiB is more than the volume's 1 MiB but less than the 3 MiB of random bytes in it, and
  // extending must still succeed.
  await driver.QCRDExpandVolumeFile(target('M', 'small').fileName, BigInt(2 * MIB));
  await mount('M', 'small');
  expect(await driver.QCRDExtendMountedVolume('M')).toEqual(ok);
  expect(driveEntry('M')?.totalBytes).toBeGreaterThanOrEqual(2 * MIB);
});

itElsewhere('has links that lead into it also where its place is taken for good', async () => {
  const place = inDrive('.');
  fs.writeFileSync(inDrive('a'), 'sealed');
  fs.symlinkSync(inDrive('a'), inDrive('link'));
  await driver.QCRDDismountVolume('M', true);
  fs.mkdirSync(place);
  fs.writeFileSync(join(place, 'a'), 'of others');
  // The folder of others can't be moved away, so the drive has to lie elsewhere this time. The
  // link was made with the full old path: left as it was, it would lead to "of others".
  calls.before = (call, path) => call === 'renameSync' && path === place && failWith('EBUSY');
  expect([await mount(), textsIn(place)]).toEqual([ok, { a: 'of others' }]);
  expect(fs.readFileSync(inDrive('link'), 'utf8')).toBe('sealed');
});

itElsewhere('keeps a link that takes the place of a file or a folder just then', async () => {
  fs.mkdirSync(inDrive('folder'));
  for (const name of ['file', 'folder/a', 'kept']) fs.writeFileSync(inDrive(name), name);
  const root = inDrive('.');
  calls.before = (call, path) => {
    if (call !== 'rmSync' || !path.endsWith('M.json')) return;
    // Clears the hook first, so it acts once and its own removals pass straight through.
    calls.before = null;
    for (const name of ['file', 'folder']) {
      fs.rmSync(join(root, name), { recursive: true });
      fs.symlinkSync('kept', join(root, name));
    }
  };
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  await mount();
  // Both links lead to the text "kept" itself. `textsIn` leaves links out, so the last check shows
  // that neither the old file nor `folder/a` came back beside them.
  expect(['file', 'folder'].map((name) => fs.readlinkSync(inDrive(name)))).toEqual(['kept', 'kept']);
  expect(textsIn(inDrive(''))).toEqual({ kept: 'kept' });
});

it('leaves none of several names of a file readable', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue();
  fs.mkdirSync(inDrive('a'));
  const names = Array.from({ length: 40 }, (_, number) => `${number}`);
  for (const name of names) fs.writeFileSync(inDrive(name), name);
  // Gives 40 files two names each, thus 80 entries. Removing one name changes the link count of
  // the file under the other, and this must not pass for a late change: no warning and no `aside`.
  for (const name of names) fs.linkSync(inDrive(name), inDrive(`a/${name}`));
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  expect([said.mock.calls, fs.existsSync(join(folder, 'aside'))]).toEqual([[], false]);
  await mount();
  expect(Object.keys(textsIn(inDrive('')))).toHaveLength(80);
});

itElsewhere('gives back links, marks, times of folders, and names that are no text', async () => {
  const root = inDrive('.');
  // As an old archive from a Chinese computer unpacks them.
  const name = Buffer.concat([Buffer.from(`${root}/`), Buffer.from([0xc4, 0xe3])]);
  fs.mkdirSync(inDrive('closed/within'), { recursive: true });
  fs.writeFileSync(inDrive('closed/program'), '#!', { mode: 0o755 });
  fs.writeFileSync(name, 'kept');
  fs.symlinkSync('closed/program', inDrive('link'));
  fs.symlinkSync(inDrive('closed'), inDrive('whole'));
  fs.symlinkSync('nowhere', inDrive('loose'));
  // A pipe has no contents to keep. It is missing from the names expected after the mount, and
  // must not stop the close.
  execFileSync('mkfifo', [inDrive('pipe')]);
  // Times come after the last entry is made, since a new entry changes the time of its folder. The
  // mode comes last: without the right to write, an ordinary user couldn't add to the folder any
  // more.
  fs.utimesSync(inDrive('closed/within'), 1000, 1000);
  fs.utimesSync(inDrive('closed'), 2000, 2000);
  fs.chmodSync(inDrive('closed'), 0o555);
  await driver.QCRDDismountVolume('M', true);
  expect(fs.readdirSync(join(folder, 'mounted'))).toEqual([]);
  await mount();

  const { mode, mtimeMs } = fs.statSync(inDrive('closed'));
  // 2000 and 1000 seconds are 2e6 and 1e6 milliseconds. The inner folder has its own time, and
  // restoring it must not disturb that of the outer one.
  expect([mode & 0o777, mtimeMs, fs.statSync(inDrive('closed/within')).mtimeMs]).toEqual([0o555, 2e6, 1e6]);
  expect(fs.statSync(inDrive('link')).mode & 0o777).toBe(0o755);
  expect(['link', 'whole', 'loose'].map((link) => fs.readlinkSync(inDrive(link)))).toEqual([
    'closed/program',
    inDrive('closed'),
    'nowhere',
  ]);
  // Latin-1 gives one character per byte, so the two bytes can be compared. Read as UTF-8 they
  // would become replacement characters and prove nothing.
  const names = fs.readdirSync(inDrive('.'), 'latin1').sort();
  expect(names).toEqual(['closed', 'link', 'loose', 'whole', '\xc4\xe3']);
  // Lets `afterEach` remove what lies within, which the mode 0o555 forbids to an ordinary user.
  fs.chmodSync(inDrive('closed'), 0o755);
});

itElsewhere('keeps links that the system lets nobody make, for where it does', async () => {
  fs.mkdirSync(inDrive('a'));
  fs.symlinkSync('a', inDrive('link'));
  await driver.QCRDDismountVolume('M', true);
  // Stays in force over the next close too. The link is then missing from the plain folder, and
  // the driver must carry it over instead of taking it for deleted.
  calls.before = (call) => call === 'symlinkSync' && failWith('EPERM');
  await mount();
  expect(fs.readdirSync(inDrive(''))).toEqual(['a']);
  await driver.QCRDDismountVolume('M', true);
  calls.before = null;
  await mount();
  expect(fs.readlinkSync(inDrive('link'))).toBe('a');
});

itElsewhere('opens, closes and sets aside on a disk that keeps no marks', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue();
  for (const name of ['a', 'secret']) fs.writeFileSync(inDrive(name), name);
  fs.mkdirSync(inDrive('b'));
  await driver.QCRDDismountVolume('M', true);
  // As a Windows disk answers under Linux.
  const keepNone = (call: string) => /chmod/.test(call) && failWith('EPERM');
  calls.before = keepNone;
  expect([await mount(), textsIn(inDrive('')), fs.existsSync(inDrive('b'))]).toEqual([
    ok,
    { a: 'a', secret: 'secret' },
    true,
  ]);
  // `keepNone` returns false where it doesn't throw, so the second condition gets its turn. An
  // unreadable file on such a disk has to reach `aside` without any change of its mode.
  calls.before = (call, path) =>
    keepNone(call) || (call === 'openSync' && path.endsWith('secret') && failWith('EACCES'));
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  calls.before = null;
  expect(fs.readdirSync(join(folder, 'mounted'))).toEqual([]);
  expect(said.mock.lastCall).toEqual([expect.stringContaining(join(folder, 'aside'))]);
});

it('opens what the first version has left', async () => {
  const { card: pair, gzip } = JSON.parse(
    fs.readFileSync(join(import.meta.dirname, 'older-space.json'), 'utf8'),
  );
  await driver.QCRDDismountVolume('M', true);
  fs.writeFileSync(file(), gunzipSync(Buffer.from(gzip, 'base64')));
  // The file was sealed for another key pair, so the card gets that one, and keeps the rest of its
  // state.
  openDesk(folder).change((state) => Object.assign(state.cards.own!, { enc: pair }));
  await mount();
  const zeros = '\0'.repeat(2 ** 20);
  expect(textsIn(inDrive(''))).toEqual({
    '合同/租约.txt': '租金每月一日付。',
    empty: '',
    zeros: `${zeros}end`,
  });
  expect(fs.statSync(inDrive('合同/租约.txt')).mtime.toISOString()).toBe('2025-03-01T00:00:00.000Z');
  // `textsIn` shows files alone, so the second name in this folder has to be looked for here. Both
  // sides are sorted, as the order of a listing is up to the system.
  expect(fs.readdirSync(inDrive('合同')).sort()).toEqual(['租约.txt', '空'].sort());
});

it('opens and closes only with room for it, and loses nothing without', async () => {
  // With a `bsize` of 1, `bavail` is the number of free bytes. The object is truthy and so takes
  // the place of the real answer.
  const leaveFree = (bavail: number) => {
    calls.before = (call) => (call === 'statfsSync' ? { bavail, bsize: 1 } : undefined);
  };
  const close = () => driver.QCRDDismountVolume('M', true);
  // 40,000 random bytes make 80,000 hex characters. The 50,000 free bytes further down are
  // therefore too few for the plain file, and the mount answers 4.
  const text = randomBytes(40_000).toString('hex');
  fs.writeFileSync(inDrive('a'), text);
  leaveFree(1000);
  expect([await close(), textsIn(inDrive(''))]).toEqual([refused(4), { a: text }]);
  // The estimate was wrong, or the disk fills up meanwhile.
  calls.before = (call) => call === 'writeSync' && failWith('ENOSPC');
  expect([await close(), textsIn(inDrive(''))]).toEqual([refused(4), { a: text }]);
  leaveFree(1e6);
  expect(await close()).toEqual(ok);

  leaveFree(50_000);
  expect(await mount()).toEqual(refused(4));
  calls.before = (call) => call === 'writeSync' && failWith('ENOSPC');
  expect(await mount()).toEqual(refused(4));
  // A failed opening must take its half-filled folder away, both when it is refused beforehand and
  // when a write fails on the way.
  expect(fs.readdirSync(join(folder, 'mounted'))).toEqual([]);
  leaveFree(1e6);
  expect(await mount()).toEqual(ok);

  // Enough only where the old contents go.
  leaveFree(50_000);
  // The same inode number afterwards shows that the contents went into the existing file, and that
  // no new one was renamed over it.
  const { ino } = fs.statSync(file());
  expect([await close(), fs.statSync(file()).ino]).toEqual([ok, ino]);
  calls.before = null;
  expect([await mount(), textsIn(inDrive(''))]).toEqual([ok, { a: text }]);
});

itElsewhere('needs no room for what a program has only reserved', async () => {
  // Reserves 64 MiB in which nothing is written. With only 1e6 bytes reported free, neither way
  // may count or write these as contents, yet the length must come back as 2 ** 26.
  execFileSync('fallocate', ['-l', '64M', inDrive('download')]);
  calls.before = (call) => call === 'statfsSync' && { bavail: 1e6, bsize: 1 };
  expect([await driver.QCRDDismountVolume('M', true), await mount()]).toEqual([ok, ok]);
  expect(fs.statSync(inDrive('download')).size).toBe(2 ** 26);
});

it('keeps the time of each file however often it opens', async () => {
  // Covers times before 1970, zero, and fractions. Half a second before 1970 is -500 ms:
  // `secondsOf` makes 500,000 microseconds of it, then 0.5, and puts the sign back for "-0.5".
  const names = ['1969-07-20', '1969-12-31T23:59:59.5', '1970-01-01', '2026-12-27T08:00:00.123'];
  for (const name of names) {
    // Windows allows no colon in a name.
    const file = inDrive(name.replaceAll(':', '.'));
    fs.writeFileSync(file, '');
    fs.utimesSync(file, new Date(`${name}Z`), new Date(`${name}Z`));
  }
  fs.writeFileSync(inDrive('now'), '');
  // To the microsecond.
  const times = () =>
    fs.readdirSync(inDrive('')).map((name) => Math.floor(fs.statSync(inDrive(name)).mtimeMs * 1000 + 0.25));
  const before = times();
  // One opening might hide a small error. If each took a microsecond away, five of them would
  // show.
  for (let opening = 0; opening < 5; opening++) {
    await driver.QCRDDismountVolume('M', true);
    await mount();
  }
  expect(times()).toEqual(before);
});

it('gives up an opening whose card is pulled', async () => {
  fs.writeFileSync(inDrive('a'), 'kept');
  await driver.QCRDDismountVolume('M', true);
  // Pulls the card at the first open below `mounted`, in the middle of the unpacking. `unpack`
  // asks once more after the flush whether it is still wanted, so even an opening this short
  // notices.
  calls.before = (call, path) => {
    if (call !== 'openSync' || !path.includes('mounted')) return;
    calls.before = null;
    card.pull();
  };
  expect(await mount()).toEqual(refused(2));
  expect([fs.readdirSync(join(folder, 'mounted')), driveEntry('M')]).toEqual([[], null]);
  card.insert();
  // A card that was pulled has to have its PIN verified again before it opens a volume.
  await driver.QCRDVerifyPinCode(PIN);
  expect([await mount(), textsIn(inDrive(''))]).toEqual([ok, { a: 'kept' }]);
});

it('sets aside what nobody may read, wherever the closing is cut off, and leaves nothing else readable', async () => {
  const said = vi.spyOn(console, 'warn').mockReturnValue();
  const aside = join(folder, 'aside');
  let isCut = true;
  // Tries cuts after 1, 6, 11 and so on changing calls, until a close gets by with no more than
  // `last`. Each round starts with the drive open, as the one before left it.
  for (let last = 1; isCut; last += 5) {
    for (const name of ['a', 'b/c', 'b/secret']) {
      fs.mkdirSync(dirname(inDrive(name)), { recursive: true });
      fs.writeFileSync(inDrive(name), name);
    }
    let changes = 0;
    const forbid = (call: string, path: string) =>
      call === 'openSync' && path.endsWith('secret') && failWith('EACCES');
    // The secret stays unreadable throughout. From the first call over the limit, each further
    // change fails as well, so the driver can't clean up after the cut.
    calls.before = (call, path) => {
      forbid(call, path);
      // Nothing changes any more after that call.
      if (/^(write|ftrunc|rename|link|unlink|rm|mkdir|chmod)/.test(call) && ++changes > last) failWith('EIO');
    };
    await driver.QCRDDismountVolume('M', true);
    isCut = changes > last;
    // The new start may write again but still can't read the secret, so it has to finish the close
    // from what lies on the disk.
    calls.before = forbid;
    driver = startDriver();
    await driver.QCRDDismountVolume('M', true);
    calls.before = null;
    expect(await mount()).toEqual(ok);
    const where = `cut off after ${last} calls`;
    expect(textsIn(inDrive('')), where).toEqual({ a: 'a', 'b/c': 'b/c' });
    // The one folder belongs to the drive just opened: no remains of the cut close may lie beside
    // it.
    expect(fs.readdirSync(join(folder, 'mounted')), where).toHaveLength(1);
    const [kept] = fs.readdirSync(aside);
    expect(textsIn(join(aside, kept!)), where).toEqual({ 'b/secret': 'b/secret' });
    expect(said.mock.calls, where).toContainEqual([expect.stringContaining(join(aside, kept!))]);
    // Empties `aside`, so the next round finds only its own folder there.
    fs.rmSync(aside, { recursive: true });
  }
});

it('opens whole wherever an opening was cut off, and leaves no copy readable', async () => {
  const files = { a: 'a', 'b/c': 'c' };
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(dirname(inDrive(name)), { recursive: true });
    fs.writeFileSync(inDrive(name), text);
  }
  let isCut = true;
  // Goes up by single calls, beginning with a cut before the very first change. Unlike above,
  // setting times counts as a change too.
  for (let last = 0; isCut; last++) {
    await driver.QCRDDismountVolume('M', true);
    let changes = 0;
    calls.before = (call) => {
      // Nothing changes any more after that call.
      if (/^(write|ftrunc|rename|link|unlink|rm|mkdir|chmod|utimes)/.test(call) && ++changes > last)
        failWith('EIO');
    };
    await mount();
    isCut = changes > last;
    calls.before = null;
    driver = startDriver();
    // The answer isn't checked, since M may or may not be open after the cut. What matters is that
    // no plain files are left, and that the next mount brings them all.
    await driver.QCRDDismountVolume('M', true);
    const where = `cut off after ${last} calls`;
    expect(fs.readdirSync(join(folder, 'mounted')), where).toEqual([]);
    expect([await mount(), textsIn(inDrive(''))], where).toEqual([ok, files]);
  }
  // A half-made opening holds nothing that a user wrote, so in no round may it have been set
  // aside.
  expect(fs.existsSync(join(folder, 'aside'))).toBe(false);
});

describe('when a start finds the drive still open', () => {
  const text = 'written since';
  let plain: string;
  // Leaves "sealed" in the space file and "written since" in the plain one, so each test can tell
  // from the text which of the two was used.
  beforeEach(async () => {
    fs.writeFileSync(inDrive('a'), 'sealed');
    await driver.QCRDDismountVolume('M', true);
    await mount();
    plain = inDrive('.');
    fs.writeFileSync(inDrive('a'), text);
    fs.mkdirSync(join(folder, 'spaces'));
  });
  // The mount must be first in the array: `inDrive` asks for the folder that it has just opened.
  const filesInDrive = async (name?: string) => [await mount('M', name), textsIn(inDrive(''))];

  it('puts its files into a space file that was moved, before that opens', async () => {
    // Takes the letter away without closing, so the plain files stay behind for the next start to
    // deal with.
    unmapDrive('M');
    fs.renameSync(file(), file('spaces/moved'));
    // Another card's, in its old place.
    await format('N');
    const { ino, mtimeMs } = fs.statSync(file());
    driver = startDriver();
    expect(await filesInDrive('spaces/moved')).toEqual([ok, { a: text }]);
    // The file in the old place has the same path but isn't the one these files came from. Its
    // unchanged inode number and time show that nothing was written to it.
    expect(fs.statSync(file())).toMatchObject({ ino, mtimeMs });
  });

  it('writes a space file anew that somebody has deleted', async () => {
    fs.rmSync(file());
    expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
    // The new file must have the former length of 1 GiB, though nothing of the old one was left to
    // read it from.
    expect([fs.statSync(file()).size, await filesInDrive()]).toEqual([GIB, [ok, { a: text }]]);
  });

  it('sets its files aside once another is opened, when the whole folder of its space file is gone', async () => {
    const said = vi.spyOn(console, 'warn').mockReturnValue();
    await driver.QCRDDismountVolume('M', true);
    fs.renameSync(file(), file('spaces/own'));
    await mount('M', 'spaces/own');
    fs.writeFileSync(inDrive('a'), text);
    fs.rmSync(join(folder, 'spaces'), { recursive: true });
    // Without the folder there is nowhere to write, so even a forced close answers 1 and leaves
    // the files where they are.
    expect(await driver.QCRDDismountVolume('M', true)).toEqual(refused(1));
    expect(textsIn(inDrive(''))).toEqual({ a: text });
    await format('N');
    expect(await filesInDrive()).toEqual([ok, {}]);
    const [kept] = fs.readdirSync(join(folder, 'aside'));
    expect(textsIn(join(folder, 'aside', kept!))).toEqual({ a: text });
    expect(said.mock.lastCall).toEqual([expect.stringContaining(kept!)]);
  });

  // With the plain files gone there is nothing newer to seal, so the older text is right here, and
  // the mount must not fail over the missing folder.
  it('opens with what was sealed last after somebody has deleted the plain files', async () => {
    fs.rmSync(plain, { recursive: true });
    expect(await filesInDrive()).toEqual([ok, { a: 'sealed' }]);
  });

  it('waits for plain files on a disk that is away', async () => {
    const [place, away] = [join(folder, 'mounted'), join(folder, 'away')];
    fs.renameSync(place, away);
    // An empty folder stands where the disk was, as a mount point does. Opening now would bring
    // back "sealed" while newer files still exist on the disk, so the mount has to fail.
    fs.mkdirSync(place);
    expect(await mount()).toMatchObject({ ok: false });
    fs.rmdirSync(place);
    fs.renameSync(away, place);
    expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
    expect(await filesInDrive()).toEqual([ok, { a: text }]);
  });

  it.each([
    ['leaves it to a card host that is at work on it', 0, true],
    ['closes it though another process has that number by now', 1e6, false],
  ])('%s', async (_case, later, isLeft) => {
    const device = new Revisions<{ mount: { worker: number; more: { workerBegan: number } } }>(
      join(folder, 'device'),
      () => expect.fail(),
    );
    // The parent process is surely alive and isn't this one. A process number alone proves little,
    // since systems use them again: with another beginning, 1e6 later, it counts as a different
    // process and the close goes ahead.
    device.change(({ mount }) => {
      mount.worker = process.ppid;
      mount.more.workerBegan = lifeOf(process.ppid)!.began! + later;
    });
    unmapDrive('M');
    driver = startDriver();
    // Asks for a letter that isn't open, so whether `plain` is still there shows what the start
    // did and not a close of M.
    await driver.QCRDDismountVolume('N', true);
    expect(fs.existsSync(plain)).toBe(isLeft);
  });
});

it.skipIf(process.platform === 'win32')(
  'keeps what was written while the space file cannot be looked at',
  async () => {
    fs.writeFileSync(inDrive('a'), '');
    const aside = join(folder, 'aside');
    fs.renameSync(file(), aside);
    // A link to itself is no missing file.
    fs.symlinkSync(file(), file());
    // Looking at such a link fails with ELOOP and not with ENOENT. The driver may write a space
    // file anew only when it is truly missing, so here it has to refuse and keep the plain files.
    expect(await driver.QCRDDismountVolume('M', true)).toMatchObject({ ok: false });
    fs.renameSync(aside, file());
    expect([await driver.QCRDDismountVolume('M', true), await mount()]).toEqual([ok, ok]);
    expect(fs.readdirSync(inDrive(''))).toEqual(['a']);
  },
);

it('gives back folders, times and every byte after a close without the card', async () => {
  // 3 MiB and 7 bytes: zeros lie in the middle and at the end, and the odd 7 shift the last
  // stretch off even block borders. If zeros are left out on the way, the length still has to come
  // back.
  const bytes = Buffer.concat([
    randomBytes(2 ** 20),
    Buffer.alloc(2 ** 20),
    randomBytes(7),
    Buffer.alloc(2 ** 20),
  ]);
  fs.mkdirSync(inDrive('a/empty'), { recursive: true });
  fs.writeFileSync(inDrive(`a/${TWO_LINES}`), bytes);
  fs.utimesSync(inDrive(`a/${TWO_LINES}`), 1000, 1000);
  fs.writeFileSync(inDrive('nothing'), '');
  // Sealing needs just the public key, so a forced close works without the card; an unforced one
  // answers 2. Opening again needs the card and its PIN.
  card.pull();
  expect(await driver.QCRDDismountVolume('M', false)).toEqual(refused(2));
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  expect([driveEntry('M'), fs.readdirSync(join(folder, 'mounted')), fs.statSync(file()).size]).toEqual([
    null,
    [],
    GIB,
  ]);
  expect(await driver.QCRDQueryVolumeState(1)).toMatchObject({ value: { state: 0, ready: false } });

  card.insert();
  expect(await mount()).toEqual(refused(6));
  await driver.QCRDVerifyPinCode(PIN);
  await mount();
  expect(fs.readdirSync(inDrive(''), { recursive: true }).sort()).toEqual([
    'a',
    join('a', 'empty'),
    join('a', TWO_LINES),
    'nothing',
  ]);
  expect(fs.readFileSync(inDrive(`a/${TWO_LINES}`)).equals(bytes)).toBe(true);
  expect(fs.statSync(inDrive(`a/${TWO_LINES}`)).mtimeMs).toBe(1_000_000);
});

it('knows its files where the user has moved the data elsewhere, behind a link, and leaves others there alone', async () => {
  const moved = join(folder, 'moved');
  await driver.QCRDDismountVolume('M', true);
  fs.renameSync(join(folder, 'mounted'), moved);
  fs.symlinkSync(moved, join(folder, 'mounted'), 'junction');
  // A folder of somebody else among those of the drives. It must outlast both the mount and the
  // close that removes the driver's own.
  fs.mkdirSync(join(moved, '2024-photos'));
  await mount();
  fs.writeFileSync(inDrive('a'), '');
  // The path has to come back in terms of the letter, although the drive's folder now lies behind
  // a link.
  expect(await windowsFiles.realpath('M:\\a')).toBe('M:\\a');
  await driver.QCRDDismountVolume('M', true);
  expect(fs.readdirSync(moved)).toEqual(['2024-photos']);
});

it('opens again while a program still holds a file of the last time, which Windows then keeps', async () => {
  fs.writeFileSync(inDrive('a'), 'kept');
  const held = fs.openSync(inDrive('a'), 'r');
  await driver.QCRDDismountVolume('M', true);
  expect(await mount()).toEqual(ok);
  expect(fs.readFileSync(inDrive('a'), 'utf8')).toBe('kept');
  // Once nobody holds the file any more, the next close must get rid of what the earlier one had
  // to leave, so only the folder of the open drive remains.
  fs.closeSync(held);
  await driver.QCRDDismountVolume('M', true);
  await mount();
  expect(fs.readdirSync(join(folder, 'mounted'))).toHaveLength(1);
});

it('closes under an open document only by force', async () => {
  fs.mkdirSync(inDrive('a/b'), { recursive: true });
  const document = inDrive('a/b/document');
  fs.writeFileSync(document, 'first');
  // As Windows does it, where the document just stays for the next time.
  vi.spyOn(console, 'warn').mockReturnValue();
  // Refuses to move or remove the document and each folder above it, since `startsWith` fits those
  // paths too. Reading still works, so a forced close can seal it.
  calls.before = (call, path) => {
    if (/^(rename|unlink|rm)/.test(call) && document.startsWith(path)) failWith('EBUSY');
  };
  expect(await driver.QCRDDismountVolume('M', false)).toEqual(refused(1));
  fs.writeFileSync(document, 'saved later');
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  await mount();
  expect(fs.readFileSync(inDrive('a/b/document'), 'utf8')).toBe('saved later');
  calls.before = null;
  expect(await driver.QCRDDismountVolume('M', false)).toEqual(ok);
});

it("shows another card's file as a raw volume, and leaves it as it is", async () => {
  fs.writeFileSync(inDrive('a'), 'kept');
  // The first swap brings a foreign card: the mount answers ok and M has an entry, but no readable
  // drive. The second brings back the first card, which reads the same file again.
  for (const readable of [false, true]) {
    await driver.QCRDDismountVolume('M', true);
    card.swap();
    card.putIntoService(PIN);
    await driver.QCRDVerifyPinCode(PIN);
    expect([await mount(), driveEntry('M') !== null, driveExists('M')]).toEqual([ok, true, readable]);
  }
  expect(fs.readFileSync(inDrive('a'), 'utf8')).toBe('kept');
});

it('finishes a close that the end of its card host cut off', async () => {
  fs.writeFileSync(inDrive('a'), 'kept');
  unmapDrive('M');
  // Overwrites the first 8192 bytes and keeps the length, so the head can't be read, as after a
  // cut in the middle of writing. The plain files are then the only source.
  fs.writeFileSync(file(), randomBytes(8192), { flag: 'r+' });
  driver = startDriver();
  // The new start finishes the close on its own, without being asked, so the test has to wait for
  // it.
  await expect.poll(() => fs.readdirSync(join(folder, 'mounted')), { timeout: 4000 }).toEqual([]);
  await mount();
  expect(fs.readFileSync(inDrive('a'), 'utf8')).toBe('kept');
});

it('opens at a letter that came back after its drive was closed', async () => {
  const closed = inDrive('.');
  await driver.QCRDDismountVolume('M', true);
  // The letter leads to the folder of a drive that is already closed. It must count as not open,
  // hence the 5, and must not block the mount either.
  mapDrive('M', closed);
  expect([await driver.QCRDDismountVolume('M', true), await mount()]).toEqual([refused(5), ok]);
});

it('keeps off other drives, existing files and a second mount', async () => {
  // A letter that belongs to somebody else: closing it answers 5 and formatting for it 3, and it
  // must still exist afterwards.
  mapDrive('N', folder);
  const answers = [
    await driver.QCRDDismountVolume('N', true),
    await format('N', 'other'),
    await format('O'),
    await mount('O'),
  ];
  expect(answers).toEqual([5, 3, 3, 3].map(refused));
  expect([driveExists('N'), fs.existsSync(file('other')), fs.existsSync(file())]).toEqual([
    true,
    false,
    true,
  ]);
});

it("gives a drive its file's new length only once it is extended", async () => {
  const totals = [];
  await driver.QCRDDismountVolume('M', false);
  await driver.QCRDExpandVolumeFile(target().fileName, BigInt(2 * GIB));
  for (let opening = 0; opening < 2; opening++) {
    await mount();
    totals.push(driveEntry('M')?.totalBytes);
    await driver.QCRDExtendMountedVolume('M');
    totals.push(driveEntry('M')?.totalBytes);
    await driver.QCRDDismountVolume('M', false);
  }
  // The file has 2 GiB from the start of the loop. The first opening shows 1 GiB until it is
  // extended; the second shows 2 GiB at once, and extending again changes nothing.
  expect(totals).toEqual([GIB, 2 * GIB, 2 * GIB, 2 * GIB]);
});

it('opens a volume with every card that was given the same key, and an older one with its own', async () => {
  const key = randomBytes(32);
  async function swapToCardWithKey() {
    card.swap();
    card.putIntoService(PIN);
    // The same key is sealed for the card that is in at the time, so each card gets its own
    // wrapping of it.
    const sealed = sm2Encrypt(card.identity().enc, key);
    expect(await driver.QCRDImportKey(sealed, sealed.length)).toEqual(ok);
    await driver.QCRDVerifyPinCode(PIN);
  }
  // Gives false where the mount leaves no readable drive, and the text otherwise. It closes by
  // force either way, so the next mount finds M free.
  const letterAfterMount = async (name: string) => {
    await driver.QCRDMountVolume(target('M', name), false);
    const text = driveExists('M') && fs.readFileSync(inDrive('a'), 'utf8');
    await driver.QCRDDismountVolume('M', true);
    return text;
  };
  fs.writeFileSync(inDrive('a'), 'older');
  await driver.QCRDDismountVolume('M', true);

  await swapToCardWithKey();
  await format('M', 'shared');
  await driver.QCRDMountVolume(target('M', 'shared'), false);
  fs.writeFileSync(inDrive('a'), 'shared');
  await driver.QCRDDismountVolume('M', true);
  // `space` was sealed before the shared key was there, for the first card alone, so the second
  // can't read it.
  expect(await letterAfterMount('space')).toBe(false);

  await swapToCardWithKey();
  // The second swap brings the first card back. It now has the shared key as well, and must not
  // have lost its own over the import.
  expect([await letterAfterMount('shared'), await letterAfterMount('space')]).toEqual(['shared', 'older']);
});
