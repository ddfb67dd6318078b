import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sm2Encrypt } from '@corvel/gm-crypto';
import {
  driveEntry,
  driveExists,
  mapDrive,
  toWindows,
  unmapDrive,
  windowsFiles,
} from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Job, runJob } from './card-processor';
import { openDesk } from './desk';
import type { DriverLibrary } from './driver-library';
import { type CardLevers, cardLevers } from './levers';
import { simulatedDriver } from './simulated-driver';
import { volumeDriver } from './volume-driver';

/** Happens before a file call of that name, and can fail in its place. */
let before: (call: string, path: string) => void = () => undefined;
vi.mock('node:fs', async (original) => {
  const real = await original<typeof fs>();
  const heard =
    (call: 'openSync' | 'renameSync' | 'unlinkSync' | 'rmSync') =>
    (path: fs.PathLike, ...more: never[]) => {
      before(call, String(path));
      return (real[call] as (...args: unknown[]) => unknown)(path, ...more);
    };
  return {
    ...real,
    openSync: heard('openSync'),
    renameSync: heard('renameSync'),
    unlinkSync: heard('unlinkSync'),
    rmSync: heard('rmSync'),
  };
});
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

function startDriver(): Required<DriverLibrary> {
  const desk = openDesk(folder);
  const compute = (async (name: string, ...args: unknown[]) =>
    runJob({ name, args } as unknown as Job)) as never;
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
const format = (letter?: string, name?: string) =>
  driver.QCRDFormatVolume({ ...target(letter, name), allocSize: BigInt(GIB) });
const mount = (letter?: string) => driver.QCRDMountVolume(target(letter), false);
const inDrive = (path: string) => join(driveEntry('M')!.folder, path);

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
  before = () => undefined;
  fs.rmSync(folder, { recursive: true, force: true });
});

/** Windows allows no line end in a name. */
const TWO_LINES = process.platform === 'win32' ? 'two lines' : 'two\nlines';

it('closes under programs that remove and move files just then, and loses none', async () => {
  fs.mkdirSync(inDrive('a'));
  for (const name of ['b', 'moved', '~temporary']) fs.writeFileSync(inDrive(name), name);
  const [moved, temporary] = [inDrive('moved'), inDrive('~temporary')];
  const target = inDrive('a/moved');
  before = (call, path) => {
    if (call !== 'openSync') return;
    if (path === moved) fs.renameSync(moved, target);
    if (path === temporary) fs.rmSync(temporary);
  };
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  expect(fs.readdirSync(join(folder, 'mounted'))).toEqual([]);
  await mount();
  expect(fs.readdirSync(inDrive(''), { recursive: true }).sort()).toEqual(['a', join('a', 'moved'), 'b']);
});

it.skipIf(process.platform === 'win32')(
  'keeps what was written while the space file cannot be looked at',
  async () => {
    fs.writeFileSync(inDrive('a'), '');
    const aside = join(folder, 'aside');
    fs.renameSync(file(), aside);
    // A link to itself is no missing file.
    fs.symlinkSync(file(), file());
    expect(await driver.QCRDDismountVolume('M', true)).toMatchObject({ ok: false });
    fs.renameSync(aside, file());
    expect([await driver.QCRDDismountVolume('M', true), await mount()]).toEqual([ok, ok]);
    expect(fs.readdirSync(inDrive(''))).toEqual(['a']);
  },
);

it('gives back folders, times and every byte after a close without the card', async () => {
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

it('knows its files where the user has moved the data elsewhere, behind a link', async () => {
  const moved = join(folder, 'moved');
  await driver.QCRDDismountVolume('M', true);
  fs.renameSync(join(folder, 'mounted'), moved);
  fs.symlinkSync(moved, join(folder, 'mounted'), 'junction');
  await mount();
  fs.writeFileSync(inDrive('a'), '');
  expect(await windowsFiles.realpath('M:\\a')).toBe('M:\\a');
  await driver.QCRDDismountVolume('M', true);
  expect(fs.readdirSync(moved)).toEqual([]);
});

it('opens again while a program still holds a file of the last time, which Windows then keeps', async () => {
  fs.writeFileSync(inDrive('a'), 'kept');
  const held = fs.openSync(inDrive('a'), 'r');
  await driver.QCRDDismountVolume('M', true);
  expect(await mount()).toEqual(ok);
  expect(fs.readFileSync(inDrive('a'), 'utf8')).toBe('kept');
  fs.closeSync(held);
  await driver.QCRDDismountVolume('M', true);
  await mount();
  expect(fs.readdirSync(join(folder, 'mounted'))).toHaveLength(1);
});

it('closes under an open document only by force', async () => {
  fs.mkdirSync(inDrive('a/b'), { recursive: true });
  const document = inDrive('a/b/document');
  fs.writeFileSync(document, 'first');
  // As Windows does it.
  before = (call, path) => {
    if (call !== 'openSync' && document.startsWith(path)) failWith('EBUSY');
  };
  expect(await driver.QCRDDismountVolume('M', false)).toEqual(refused(1));
  fs.writeFileSync(document, 'saved later');
  expect(await driver.QCRDDismountVolume('M', true)).toEqual(ok);
  await mount();
  expect(fs.readFileSync(inDrive('a/b/document'), 'utf8')).toBe('saved later');
  before = () => undefined;
  expect(await driver.QCRDDismountVolume('M', false)).toEqual(ok);
});

it("shows another card's file as a raw volume, and leaves it as it is", async () => {
  fs.writeFileSync(inDrive('a'), 'kept');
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
  fs.writeFileSync(file(), randomBytes(8192), { flag: 'r+' });
  driver = startDriver();
  await expect.poll(() => fs.readdirSync(join(folder, 'mounted')), { timeout: 4000 }).toEqual([]);
  await mount();
  expect(fs.readFileSync(inDrive('a'), 'utf8')).toBe('kept');
});

it('keeps off other drives, existing files and a second mount', async () => {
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
  expect(totals).toEqual([GIB, 2 * GIB, 2 * GIB, 2 * GIB]);
});

it('opens a volume with every card that was given the same key, and an older one with its own', async () => {
  const key = randomBytes(32);
  async function swapToCardWithKey() {
    card.swap();
    card.putIntoService(PIN);
    const sealed = sm2Encrypt(card.identity().enc, key);
    expect(await driver.QCRDImportKey(sealed, sealed.length)).toEqual(ok);
    await driver.QCRDVerifyPinCode(PIN);
  }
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
  expect(await letterAfterMount('space')).toBe(false);

  await swapToCardWithKey();
  expect([await letterAfterMount('shared'), await letterAfterMount('space')]).toEqual(['shared', 'older']);
});
