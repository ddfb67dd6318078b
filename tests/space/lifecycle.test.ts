/*
 * Tests the life of a card's space without a client around it: building, opening, closing, handing
 * over and deleting. Each test gets a new computer and a run, whose `onStep` hears of each small
 * file and driver call before it happens and can throw, hang or start something else there. Many
 * tests loop over `at`, spoil that step and look at what the next attempt or the next start finds.
 * Such a loop ends when the work has fewer steps than `at`, and then checks that it had a fair
 * number of them.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { NativeHostTimeoutError } from '@corvel/native-card';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { GIB } from '#shared/storage-sizes';
import { workspaceFiles } from '../../src/main/workspace/stores';
import { type Computer, newComputer, type Run } from './computer';

const COMM_FAIL = 17;
const DISK_FULL = 4;
/**
 * What a first build answers on the default disk of 100 GiB.
 */
const BUILT = { kind: 'ok', drive: 'M:', capacityGb: 50 };
/**
 * Compared with run.answers(): no drive that may be used, and none that stands. [null, 'M'] is a
 * drive that stands but may not be used.
 */
const CLOSED = [null, null];

let pc: Computer;
let run: Run;
beforeEach(async () => {
  pc = newComputer();
  run = await pc.start();
});

const write = (text: string) => writeFileSync(join(pc.drives.folder('M')!, 'a.txt'), text);
const read = (letter = 'M') => readFileSync(join(pc.drives.folder(letter)!, 'a.txt'), 'utf8');
const recordOf = (name: string) => JSON.parse(readFileSync(join(pc.folder, name), 'utf8'));
const spaceFile = () => `${pc.serial}.vhdx`;

/**
 * Writes past the run's own file functions, so an edit is not counted as a step and no `onStep`
 * can spoil it.
 */
function edit(name: string, change: (record: ReturnType<typeof recordOf>) => void): void {
  const record = recordOf(name);
  change(record);
  writeFileSync(join(pc.folder, name), JSON.stringify(record));
}

/**
 * Leaves a closed space with a file in it, and an empty list of steps, so that later counts hold
 * just what the test itself caused. `run.opened` still has the "M" of the build.
 */
async function buildAndClose(): Promise<void> {
  expect(await run.build()).toEqual(BUILT);
  write('kept');
  await run.lifecycle.onRemoved();
  run.steps.length = 0;
}

/**
 * Call 1 is the next one: failNext(fn, 2, how) spoils the next two calls, and the third is
 * answered normally.
 */
function failNext(fn: string, calls: number, how: number | 'raw' | 'no-drive'): void {
  for (let call = 1; call <= calls; call++) pc.card.fault({ fn, call, how });
}

describe('building', () => {
  it('makes the space that was proposed, without any blind wait', async () => {
    expect(run.precheck()).toEqual(BUILT);
    expect(await run.build()).toEqual(BUILT);
    // The sleeps of this computer take no time but add to `waitedMs`, so zero means that the build
    // did not sleep at all.
    expect(run).toMatchObject({ waitedMs: 0, opened: ['M'] });
    expect(statSync(join(pc.folder, spaceFile())).size).toBe(50 * GIB);
    expect(readdirSync(pc.folder).sort()).toEqual([
      spaceFile(),
      `${spaceFile()}.meta`,
      'registry.full.json',
      'registry.portable-backup.json',
      'registry.redacted-public.json',
    ]);
  });

  it('leaves an open drive alone when it is asked again', async () => {
    await run.build();
    run.steps.length = 0;
    expect(await run.build()).toEqual(BUILT);
    expect(await run.open()).toBe('restored');
    // Looking is allowed, but a volume call or a written record would disturb a drive in use.
    expect(run.steps.filter((step) => /Volume|write/.test(step))).toEqual([]);
  });

  it('refuses on a disk that is too small, and without a decrypt session', async () => {
    pc.card.forgetLogin();
    expect(await run.build()).toEqual({ kind: 'failed', retryable: true });
    expect(existsSync(pc.folder)).toBe(false);

    // One byte short of 10 GiB. The proposal and the build must both refuse, each with its own
    // answer.
    run = await newComputer(10 * GIB - 1).start();
    expect([run.precheck(), await run.build()]).toEqual([{ kind: 'too-small' }, { kind: 'space-too-small' }]);
  });

  it.each([1, 30])(
    'keeps a space whose folder and records cannot be read for a moment: %s reads',
    async (unread) => {
      await buildAndClose();
      // Round `at` lets the reads from number `at` on fail: with 30 unread and `at` 2, reads 2 to
      // 31. Each round starts the client anew, so that nothing is remembered from the round
      // before.
      for (let at = 1; ; at++) {
        run = await pc.start();
        let reads = 0;
        run.onStep = (step) => {
          // Thrown for a "list", this makes existsSync answer false, as for a missing file, while
          // readdirSync and read pass the error on. A build must mistake neither for a card
          // without a space.
          if (/^(?:read|list)/.test(step) && ++reads >= at && reads < at + unread) throw new Error('EBUSY');
        };
        // Its answer is not checked, since it may refuse or succeed. What counts is that it has
        // not replaced the space.
        await run.build();
        run.onStep = () => undefined;
        await run.lifecycle.onRemoved();
        expect([await run.open(), read()], `read ${at}`).toEqual(['restored', 'kept']);
        await run.lifecycle.onRemoved();
        // Fewer reads than `at` means that nothing was spoiled in this round, and that each read
        // has had its turn.
        if (reads < at) return expect(at).toBeGreaterThan(20);
      }
    },
    60_000,
  );

  it('proposes a space that has grown with the size of its file', async () => {
    await buildAndClose();
    // The file alone says 60 GiB here. The proposal and the build have to go by it and not by the
    // 50 GiB of the first build.
    await run.lifecycle.expandSpaceFile(pc.serial, BigInt(60 * GIB));
    expect(run.precheck()).toEqual({ ...BUILT, capacityGb: 60, existing: true });
    expect(await run.build()).toEqual({ ...BUILT, capacityGb: 60 });
  });

  it('can be tried again after the driver has refused', async () => {
    failNext('QCRDFormatVolume', 1, 4);
    expect(await run.build()).toEqual({ kind: 'failed', retryable: true });
    // The name of the sidecar contains ".vhdx" too, so this finds what is left of either.
    expect(readdirSync(pc.folder).filter((name) => name.includes('.vhdx'))).toEqual([]);
    // An earlier card's space may take the place of these records.
    expect(run.lifecycle.isInUse(pc.serial)).toBe(false);
    expect(await run.build()).toEqual(BUILT);
    expect(run.lifecycle.isInUse(pc.serial)).toBe(true);
  });

  // Disarms itself before it acts, because `how` may throw, and the next attempt has to run
  // undisturbed. It returns a function, so `run` is looked up in the test and not while the table
  // is made.
  const ends = (step: string, how: () => void) => () => {
    run.onStep = (name) => {
      if (name !== step) return;
      run.onStep = () => undefined;
      how();
    };
  };
  const fails = (error: Error) => () => {
    throw error;
  };
  // Written just before the driver is asked to format, so the format meets a file that the build
  // did not put there.
  const fileAppears = () => writeFileSync(join(pc.folder, spaceFile()), 'half a volume');

  it.each<[string, () => void]>([
    ['the driver fails, as for a card that is pulled', () => failNext('QCRDFormatVolume', 1, COMM_FAIL)],
    ['no answer comes', ends('QCRDFormatVolume done', fails(new NativeHostTimeoutError('', 1)))],
    ['the card host ends', ends('QCRDFormatVolume done', fails(new Error('ended')))],
    ['a read of the card fails before it', ends('QCRDGetCardCnt', fails(new Error('no answer')))],
    ['an earlier format still makes its file', ends('QCRDFormatVolume', fileAppears)],
  ])('can be tried again after a format whose outcome is unknown: %s', async (_case, spoil) => {
    spoil();
    // "unknown" and not "failed": the driver may have made the file although no good answer came.
    expect(await run.build()).toEqual({ kind: 'unknown' });
    const { lifecycle } = run;
    // What is left counts neither as a space nor as a foreign file. As a foreign file it would
    // make the next build answer "conflict".
    expect([lifecycle.hasSpace(pc.serial), lifecycle.hasUnregisteredSpaceFile(pc.serial)]).toEqual([
      false,
      false,
    ]);
    expect([await run.open(), run.calls('QCRDMountVolume')]).toEqual(['no-active-mounted', 0]);

    run.onStep = (step) => {
      // While the rest of the earlier format cannot be removed, a build fails but can be tried
      // again. Once it can be, the build goes through.
      if (step === `remove ${spaceFile()}`) throw new Error('the driver has it open');
    };
    expect(await run.build()).toEqual({ kind: 'failed', retryable: true });
    run.onStep = () => undefined;
    expect(await run.build()).toEqual(BUILT);
    // The failed attempts must not use up indexes: the space has index 0, and none stays reserved.
    expect(recordOf('registry.full.json').indexSets).toMatchObject({
      allocatedIndexes: [0],
      reservedIndexes: [],
    });
  });
});

describe('a space file that the registry does not vouch for', () => {
  // Changes the full copy alone, so it no longer matches the portable backup.
  const disagree = () =>
    edit('registry.full.json', (copy) => Object.assign(copy.partitions[0], { state: 'mounted' }));
  // Each of these is done to the records of a closed, sound space. The space file itself stays as
  // it was and may hold the user's data.
  const damages: Record<string, () => void> = {
    'no full copy': () => rmSync(join(pc.folder, 'registry.full.json')),
    'a full copy without partitions': () => edit('registry.full.json', (copy) => delete copy.partitions),
    "another card's registry": () =>
      edit('registry.full.json', (copy) => {
        copy.cardSerial = 'other';
        copy.partitions[0].cardSerial = 'other';
      }),
    'copies that disagree, and an edited sidecar': () => {
      disagree();
      edit(`${spaceFile()}.meta`, (sidecar) => Object.assign(sidecar, { status: 'deleting' }));
    },
    'copies that disagree about the partition': () => {
      disagree();
      edit('registry.portable-backup.json', (copy) =>
        Object.assign(copy.partitions[0], { partitionId: 'x' }),
      );
    },
    'a full copy from before the format': () =>
      edit('registry.full.json', (copy) => Object.assign(copy.partitions[0], { state: 'unformatted' })),
  };

  it.each(Object.keys(damages))('is left untouched: %s', async (damage) => {
    await buildAndClose();
    damages[damage]!();
    // A new start has to judge by what is on the disk, without memory of the sound records.
    run = await pc.start();
    expect([run.lifecycle.hasSpace(pc.serial), run.lifecycle.hasUnregisteredSpaceFile(pc.serial)]).toEqual([
      false,
      true,
    ]);
    // A conflict is told before anything is touched: a build that went on would format over the
    // file.
    expect([run.precheck(), await run.build()]).toEqual([{ kind: 'conflict' }, { kind: 'conflict' }]);
    expect(await run.open()).not.toBe('restored');
    expect(run.steps.filter((step) => /Volume|write|remove/.test(step))).toEqual([]);
  });

  it('is taken in from the earlier layout with its records, once no other program holds any', async () => {
    await buildAndClose();
    for (let at = 1; ; at++) {
      // Recreates the earlier layout, in which the space file and its records lie directly in the
      // installation folder.
      for (const name of readdirSync(pc.folder)) renameSync(join(pc.folder, name), join(pc.disk, name));
      rmSync(pc.folder, { recursive: true });
      run = await pc.start();
      let steps = 0;
      run.onStep = (step) => {
        // Stands for another program that holds a file at the wrong moment. The move may stop
        // halfway, with some files in the old place and some in the new.
        if (/^(?:rename|list|read registry.full)/.test(step) && ++steps === at) throw new Error('EBUSY');
      };
      // The question itself sets off the move, and this one may be spoiled. The second,
      // undisturbed one has to finish what was begun.
      run.lifecycle.hasSpace(pc.serial);
      run.onStep = () => undefined;
      expect(run.lifecycle.hasSpace(pc.serial), `step ${at}`).toBe(true);
      // Only the space area is left in the installation folder, so no record stayed behind.
      expect([await run.open(), read(), readdirSync(pc.disk)]).toEqual(['restored', 'kept', ['space']]);
      // The next round moves the files again, which needs a closed drive.
      await run.lifecycle.onRemoved();
      if (steps < at) return expect(at).toBeGreaterThan(6);
    }
  });
});

describe('an opening that goes wrong ends closed', () => {
  beforeEach(buildAndClose);

  it('for lack of room says so', async () => {
    failNext('QCRDMountVolume', 1, DISK_FULL);
    expect(await run.lifecycle.restore(pc.serial)).toMatchObject({ reason: 'disk-full' });
    failNext('QCRDMountVolume', 1, DISK_FULL);
    expect(await run.build()).toEqual({ kind: 'disk-full' });
  });

  // A drive that does not appear is worth a second mount, but not a third. A raw volume or a
  // failing driver ends the opening after the first.
  it.each([
    ['raw', 1, 'no-active-mounted', 1],
    ['no-drive', 1, 'restored', 2],
    ['no-drive', 2, 'no-active-mounted', 2],
    [COMM_FAIL, 1, 'no-active-mounted', 1],
  ] as const)('%s %i times: %s after %i mounts', async (how, times, outcome, mounts) => {
    failNext('QCRDMountVolume', times, how);
    expect([await run.open(), run.calls('QCRDMountVolume')]).toEqual([outcome, mounts]);
    if (outcome !== 'restored') {
      // The "M" in `opened` is from the build before. A failed opening must not announce a drive.
      expect([run.answers(), pc.drives.folder('M'), run.opened]).toEqual([CLOSED, null, ['M']]);
      expect(await run.open()).toBe('restored');
    }
    expect(read()).toBe('kept');
  });

  it.each([
    ['file-missing', () => rmSync(join(pc.folder, spaceFile()))],
    [
      'meta-corrupt',
      () => edit(`${spaceFile()}.meta`, (sidecar) => Object.assign(sidecar, { createdAt: 1 })),
    ],
  ])('%s', async (reason, damage) => {
    damage();
    expect(await run.lifecycle.restore(pc.serial)).toMatchObject({ kind: 'error', reason });
    // The damage is noticed before the driver is asked, so a space in doubt is not mounted.
    expect(run.calls('QCRDMountVolume')).toBe(0);
  });

  it('when the registry cannot be written, as does a close', async () => {
    const diskFull = (step: string) => {
      // Hits the records but no driver call, whose steps begin with "QCRD". The drive could
      // therefore be mounted while its record cannot be written.
      if (step.startsWith('write')) throw new Error('ENOSPC');
    };
    run.onStep = diskFull;
    await expect(run.open()).rejects.toMatchObject({ code: 'REGISTRY_QUORUM_WRITE_FAILED' });
    expect([run.answers(), pc.drives.folder('M')]).toEqual([CLOSED, null]);

    run.onStep = () => undefined;
    await run.open();
    run.onStep = diskFull;
    // The close reports the failed record, but the drive has gone all the same: a full disk must
    // not keep it open.
    await expect(run.lifecycle.onRemoved()).rejects.toMatchObject({ code: 'REGISTRY_QUORUM_WRITE_FAILED' });
    expect([run.answers(), pc.drives.folder('M')]).toEqual([CLOSED, null]);
  });
});

it('opens a space whose file the driver has named in capital letters', async () => {
  await buildAndClose();
  // The real function is kept before the spy replaces it, or the replacement would call itself.
  // The run looks the function up at each call, so the spy works although the run has already
  // started.
  const { readdirSync: list } = workspaceFiles;
  const listing = vi.spyOn(workspaceFiles, 'readdirSync');
  listing.mockImplementation((path) => list(path).map((name) => name.replace('.vhdx', '.VHDX')));
  onTestFinished(() => listing.mockRestore());
  expect([await run.open(), read()]).toEqual(['restored', 'kept']);
});

it('tells of a built drive that never surfaces that it can be tried again', async () => {
  failNext('QCRDMountVolume', 3, 'no-drive');
  expect(await run.build()).toEqual({ kind: 'failed', retryable: true });
  // A drive that was not seen must not be announced either.
  expect([run.answers(), run.opened]).toEqual([CLOSED, []]);
  expect(await run.build()).toEqual(BUILT);
});

describe('closing', () => {
  it.each(['build', 'open'] as const)('at any driver call of "%s" leaves no drive', async (work) => {
    // Calls count before and after the driver's work, so a removal strikes on both sides of each.
    // Each round has a new computer, since the one before ends with a space.
    for (let at = 1; ; at++) {
      pc = newComputer();
      run = await pc.start();
      if (work === 'open') await buildAndClose();
      // For an opening, the list still holds the "M" of the build before.
      run.opened.length = 0;
      let calls = 0;
      let closed: Promise<unknown[]> | undefined;
      run.onStep = (step) => {
        if (!step.startsWith('QCRD') || ++calls !== at) return;
        // From the first driver call on, the letter counts as standing though it may not be used
        // yet. Whoever asks must not take it for free.
        expect(run.answers()).toEqual([null, 'M']);
        // Kept and not awaited, so that the driver call goes on while the close is under way.
        closed = run.lifecycle.onRemoved().then(() => [run.answers(), pc.drives.folder('M')]);
      };
      const outcome = await run[work]();
      if (!closed) return expect(at).toBeGreaterThan(10);
      expect(await closed, `call ${at}`).toEqual([CLOSED, null]);
      expect(outcome).toEqual(work === 'open' ? 'no-active-mounted' : { kind: 'failed', retryable: true });
      // The interrupted work must neither announce a drive nor report a close as overdue.
      expect([run.opened, run.overdue, pc.drives.folder('M')]).toEqual([[], [], null]);
      expect(await run.build()).toEqual(BUILT);
    }
  });

  it('does not wait for a driver that is silent about the volume', async () => {
    await buildAndClose();
    const asked = new Promise<void>((done) => {
      // The promise returned for this question never settles. Its creation settles `asked`, which
      // tells the test that the opening now hangs.
      run.onStep = (step) => (step === 'QCRDQueryVolumeState' ? new Promise(() => done()) : undefined);
    });
    const opening = run.open();
    await asked;
    // Would not return if the close stood in line behind the silent question.
    await run.lifecycle.onRemoved();
    expect([await opening, run.answers()]).toEqual(['no-active-mounted', CLOSED]);
  });

  it('ends the use at once, and never reaches the drive of a later opening', async () => {
    await run.build();
    write('kept');
    const closing = run.lifecycle.onRemoved();
    // Asked without waiting for the close: the right to use the drive ends in the same moment,
    // while the drive still stands.
    expect(run.answers()).toEqual([null, 'M']);
    expect(await run.open()).toBe('restored');
    await closing;
    // The late end of the first close must leave the second drive alone.
    expect([run.answers(), read()]).toEqual([['M', 'M'], 'kept']);
  });

  it('for the end of the client lets no opening begin any more', async () => {
    await run.build();
    run.lifecycle.drive.refuseOpenings();
    await run.lifecycle.onRemoved();
    // The one mount is that of the build. The refused opening does not get as far as the driver.
    expect([await run.open(), run.calls('QCRDMountVolume'), run.answers()]).toEqual([
      'no-active-mounted',
      1,
      CLOSED,
    ]);
  });

  it('keeps sight of a drive that the driver would not close, and does not mount it twice', async () => {
    await run.build();
    failNext('QCRDDismountVolume', 3, COMM_FAIL);
    await run.lifecycle.onRemoved();
    expect(run.answers()).toEqual([null, 'M']);
    // Still one mount, that of the build: the opening is turned away, and by its end the drive is
    // closed.
    expect([await run.open(), run.calls('QCRDMountVolume')]).toEqual(['drive-occupied', 1]);
    expect(run.answers()).toEqual(CLOSED);
  });

  // The number is how often onRemoved itself calls the driver: once in a new run that finds the
  // drive left open, twice in the run that opened it.
  it.each([
    ['after a kill', 1, () => pc.start()],
    ['of a removal', 2, async () => run],
  ])('%s goes on until the driver gives in, with one call each time', async (_case, calls, next) => {
    await run.build();
    write('kept');
    run = await next();
    run.steps.length = 0;
    // Two refusals more than onRemoved uses up, so they fall to the attempts that follow by
    // themselves. After a kill that makes 1 + 2 refused calls and a fourth that succeeds, which is
    // the `calls + 3` below.
    failNext('QCRDDismountVolume', calls + 2, COMM_FAIL);
    await run.lifecycle.onRemoved();
    expect([run.answers(), run.overdue, run.calls('QCRDDismountVolume')]).toEqual([
      [null, 'M'],
      ['unverified'],
      calls,
    ]);
    await expect.poll(run.answers).toEqual(CLOSED);
    // The warning is given once and taken back once, not repeated with each attempt.
    await expect.poll(() => run.overdue).toEqual(['unverified', null]);
    expect(run.calls('QCRDDismountVolume')).toBe(calls + 3);
    expect([await run.open(), read()]).toEqual(['restored', 'kept']);
  });

  it.each<[string, string, number]>([
    ['takes long', 'closing', 0],
    ['finds no room on the disk', 'disk-full', 3],
  ])('that %s says so until the drive is gone', async (_case, delay, refusals) => {
    // The driver takes 1500 ms where the patience is 1000, so the close becomes overdue without a
    // refusal. With undefined the default of a minute holds, and the refusals are what is
    // reported.
    run = await pc.start({ closePatienceMs: refusals === 0 ? 1000 : undefined });
    await run.build();
    failNext('QCRDDismountVolume', refusals, DISK_FULL);
    run.onStep = async (step) => {
      if (step === 'QCRDDismountVolume' && refusals === 0)
        await new Promise((done) => setTimeout(done, 1500));
    };
    await run.lifecycle.onRemoved();
    await expect.poll(run.answers).toEqual(CLOSED);
    await expect.poll(() => run.overdue).toEqual([delay, null]);
  });

  it('that the driver has refused ends for who opens the drive', async () => {
    await run.build();
    failNext('QCRDDismountVolume', 2, COMM_FAIL);
    await run.lifecycle.onRemoved();
    expect(await run.open()).toBe('restored');
    const calls = run.calls('QCRDDismountVolume');
    // The attempts come 20 ms apart, so 100 ms would be long enough for a forgotten one to hit the
    // new drive.
    await new Promise((done) => setTimeout(done, 100));
    expect([run.answers(), run.calls('QCRDDismountVolume') - calls]).toEqual([['M', 'M'], 0]);
  });

  it('for maintenance leaves a drive open that is in use', async () => {
    await run.build();
    // The driver now refuses a close without force. A removal may use force, but maintenance must
    // not take the drive from open files.
    run.hasOpenFiles = true;
    expect([await run.lifecycle.closeForMaintenance(pc.serial), run.answers()]).toEqual(['busy', ['M', 'M']]);
    run.hasOpenFiles = false;
    failNext('QCRDDismountVolume', 1, DISK_FULL);
    run.onStep = (step) => {
      // While the close is tried, the drive may not be used. When it fails, the right to use it
      // comes back.
      if (step === 'QCRDDismountVolume') expect(run.answers()).toEqual([null, 'M']);
    };
    expect([await run.lifecycle.closeForMaintenance(pc.serial), run.answers()]).toEqual([
      'disk-full',
      ['M', 'M'],
    ]);
    expect(await run.lifecycle.closeForMaintenance(pc.serial)).toBe('closed');
    // Three calls: one refused for open files, one for the full disk, one that succeeded. Closing
    // what is already closed costs none.
    expect([await run.lifecycle.closeForMaintenance(pc.serial), run.calls('QCRDDismountVolume')]).toEqual([
      'closed',
      3,
    ]);
  });

  // Each of these ends the maintenance and with it the claim on the letter.
  it.each<[string, () => unknown]>([
    ['it is opened again', () => run.open().then(() => run.lifecycle.onRemoved())],
    ['the maintenance has ended', () => run.lifecycle.drive.endMaintenance()],
    ['the client ends', () => run.lifecycle.drive.refuseOpenings()],
  ])('for maintenance lets the drive count as standing until %s', async (_case, end) => {
    await run.build();
    run.onStep = (step) => {
      if (step === 'QCRDDismountVolume done') expect(run.answers()[1]).toBe('M');
    };
    await run.lifecycle.closeForMaintenance(pc.serial);
    // The drive is gone, but its letter still counts as standing, so the rest of the program
    // treats the space as not yet put away.
    expect([run.answers(), pc.drives.folder('M')]).toEqual([[null, 'M'], null]);
    // Somebody who would have it closed doesn't take it from the one who opens it again.
    await run.lifecycle.onRemoved();
    expect(run.answers()).toEqual([null, 'M']);
    await end();
    expect(run.answers()).toEqual(CLOSED);
  });
});

describe('letters of other drives', () => {
  it('are left to them: the space moves on, and the next start finds it there', async () => {
    await buildAndClose();
    // With M and N taken, the space has to go to the next letter, O.
    pc.plugIn('MN');
    expect(await run.lifecycle.restore(pc.serial)).toMatchObject({ kind: 'restored', driveLetter: 'O:' });
    expect(read('O')).toBe('kept');

    run = await pc.start();
    await run.lifecycle.onRemoved();
    // The new run has to close O, which it did not open itself, and leave the two foreign drives
    // alone.
    expect([...'MNO'].map((letter) => pc.drives.folder(letter) !== null)).toEqual([true, true, false]);
    expect(run.answers()).toEqual(CLOSED);
  });

  it('are never shown as the space when none is free', async () => {
    // All 14 letters from M to Z are taken, so the build finds none. M is then freed for one build
    // and taken again, which leaves the opening without a letter.
    pc.plugIn('MNOPQRSTUVWXYZ');
    expect(await run.build()).toEqual({ kind: 'failed', retryable: true });
    pc.drives.unmap('M');
    await buildAndClose();
    pc.plugIn('M');
    expect([await run.open(), run.answers(), run.opened]).toEqual(['drive-occupied', CLOSED, ['M']]);
  });

  it('are not taken for the space when one appears during the format', async () => {
    // M was free when the build began and is taken before the mount. The build must look again and
    // not take whatever stands at M for its own drive.
    run.onStep = (step) => (step === 'QCRDFormatVolume done' ? pc.plugIn('M') : undefined);
    expect([await run.build(), run.opened]).toEqual([{ ...BUILT, drive: 'N:' }, ['N']]);
  });
});

it('takes over nothing from a card without a space, and builds all the same', async () => {
  mkdirSync(pc.folderOf('OLD'), { recursive: true });
  await run.lifecycle.handOver({ from: 'OLD', to: pc.serial }, async () =>
    renameSync(pc.folderOf('OLD'), pc.folder),
  );
  // The note of the handover came along with the folder, but it doesn't make the folder count as
  // in use. The build then clears it away.
  expect([run.lifecycle.isInUse(pc.serial), readdirSync(pc.folder)]).toEqual([false, ['handover.json']]);
  expect([await run.build(), run.lifecycle.hasSpace(pc.serial)]).toEqual([BUILT, true]);
  expect(readdirSync(pc.folder)).not.toContain('handover.json');
});

it('opens no drive while its folder goes to another card', async () => {
  await buildAndClose();
  let opening: Promise<unknown> | undefined;
  await run.lifecycle.handOver({ from: pc.serial, to: 'NEW' }, async () => {
    opening = run.open();
    // Time in which an opening that does not wait for the handover would show its drive.
    await new Promise((done) => setTimeout(done, 200));
    expect(pc.drives.folder('M')).toBeNull();
    renameSync(pc.folder, pc.folderOf('NEW'));
  });
  // The opening gets its turn after the move, when the old card has no folder any more.
  expect(await opening).toBe('reconcile-required');
  expect([(await run.lifecycle.restore('NEW')).kind, read()]).toEqual(['restored', 'kept']);
});

it('deletes and hands over nothing whose drive stands', async () => {
  await run.build();
  write('kept');
  // Uses up the attempts of the deletion itself. It must give up rather than remove the file below
  // a standing drive; the close goes on by itself afterwards.
  failNext('QCRDDismountVolume', 2, DISK_FULL);
  await expect(run.lifecycle.deletePartitionForCard(pc.serial)).rejects.toThrow('drive-stands');
  await expect.poll(run.answers).toEqual(CLOSED);
  expect([await run.open(), read()]).toEqual(['restored', 'kept']);
  failNext('QCRDDismountVolume', 2, DISK_FULL);
  const move = vi.fn();
  await expect(run.lifecycle.handOver({ from: pc.serial, to: 'NEW' }, move)).rejects.toThrow();
  // The folder must not be moved while its file is mounted.
  expect(move).not.toHaveBeenCalled();
});

it('deletes a space with its files, and builds the next in its place', async () => {
  await run.build();
  const { partitionId } = run.lifecycle.listPartitions()[0]!;
  expect(await run.lifecycle.deletePartitionForCard(pc.serial)).toBe(partitionId);
  expect([run.answers(), existsSync(join(pc.folder, spaceFile()))]).toEqual([CLOSED, false]);
  // With nothing left to delete the answer is null and not an error.
  expect(await run.lifecycle.deletePartitionForCard(pc.serial)).toBeNull();

  expect(await run.build()).toEqual(BUILT);
  // The second space has an id of its own, though it took the place of the first.
  expect(await run.lifecycle.deleteActivePartition()).not.toBe(partitionId);
  // Index 0 goes back into the pool when its space is deleted.
  expect(recordOf('registry.full.json')).toMatchObject({ partitions: [], indexSets: { freeIndexPool: [0] } });
});

describe('ended at any file write or volume call', () => {
  // Steps that can change something. A volume call counts twice, before and after the driver's
  // work; reads and lists do not count.
  const isStep = (step: string) => /^(write|remove)|Volume/.test(step);

  /** Gives the step, from which on nothing of the run reaches disk or driver; null when the work ended before it. */
  function endAt(at: number, work: () => Promise<unknown>): Promise<string | null> {
    return new Promise((done) => {
      let steps = 0;
      // From step `at` on, reads fail as well: a client that has ended does nothing more. A driver
      // call hangs for good, and a file call throws, as it cannot wait. The first `done` decides,
      // so the null at the end has no effect once a step was given.
      run.onStep = (step) => {
        if (isStep(step)) steps += 1;
        if (steps < at) return;
        done(step);
        if (step.startsWith('QCRD')) return new Promise(() => undefined);
        throw new Error('ended');
      };
      void work()
        .catch(() => undefined)
        .then(() => done(null));
    });
  }

  const scenes: Record<string, { before(): Promise<unknown>; work(): Promise<unknown>; kept?: true }> = {
    'a build': { before: async () => undefined, work: () => run.build() },
    'a build after one that ended in the format': {
      before: async () => {
        // Step 6 is the moment at which the driver has formatted but the build has not heard of
        // it. If a build gets other steps before that, this number has to change too.
        expect(await endAt(6, run.build)).toBe('QCRDFormatVolume done');
        run = await pc.start();
      },
      work: () => run.build(),
    },
    'an opening': { before: buildAndClose, work: () => run.open(), kept: true },
    'a closing': {
      before: () => run.build().then(() => write('kept')),
      work: () => run.lifecycle.onRemoved(),
      kept: true,
    },
  };

  it.each(Object.keys(scenes))('of %s, the next start builds or opens the space', async (name) => {
    const scene = scenes[name]!;
    for (let at = 1; ; at++) {
      pc = newComputer();
      run = await pc.start();
      await scene.before();
      const step = await endAt(at, scene.work);
      // The work ended before step `at`, so each of its steps has been tried.
      if (step === null) return expect(at).toBeGreaterThan(5);

      run = await pc.start();
      // Clears away the drive that the ended run may have left standing.
      await run.lifecycle.onRemoved();
      expect(pc.drives.folder('M'), step).toBeNull();
      expect(run.lifecycle.hasUnregisteredSpaceFile(pc.serial), step).toBe(false);
      // Both are right, depending on how far the work had come. What may not happen is a space
      // that neither opens nor can be built.
      if (run.lifecycle.hasSpace(pc.serial)) expect(await run.open(), step).toBe('restored');
      else expect(await run.build(), step).toEqual(BUILT);
      if (scene.kept) expect(read(), step).toBe('kept');
    }
  });

  it('in a handover can read no record for a moment, and the space is found all the same', async () => {
    for (let at = 1; ; at++) {
      pc = newComputer();
      run = await pc.start();
      await buildAndClose();
      let reads = 0;
      run.onStep = (step) => {
        // One failing read, either in the handover or in the question after it. The handover has
        // to go through all the same, since a rejection would fail the test here.
        if (step.startsWith('read') && ++reads === at) throw new Error('EBUSY');
      };
      await run.lifecycle.handOver({ from: pc.serial, to: 'NEW' }, async () =>
        renameSync(pc.folder, pc.folderOf('NEW')),
      );
      // May still meet the failing read, so its answer is ignored. The question after it is
      // undisturbed and has to find the space.
      run.lifecycle.hasSpace('NEW');
      run.onStep = () => undefined;
      expect(
        [run.lifecycle.hasSpace('NEW'), (await run.lifecycle.restore('NEW')).kind],
        `read ${at}`,
      ).toEqual([true, 'restored']);
      if (reads < at) return expect(at).toBeGreaterThan(10);
    }
  });

  it('of a handover, the next start finds the space with one of the two cards', async () => {
    const toNew = () =>
      run.lifecycle.handOver({ from: pc.serial, to: 'NEW' }, async () =>
        renameSync(pc.folder, pc.folderOf('NEW')),
      );
    for (let at = 1; ; at++) {
      pc = newComputer();
      run = await pc.start();
      await buildAndClose();
      // The question belongs to the work, because the new card's records may be finished there.
      // Its steps are therefore ended as well.
      const step = await endAt(at, () => toNew().finally(() => run.lifecycle.hasSpace('NEW')));

      run = await pc.start();
      // Ended before the move: the space still belongs to the old card, opens there, and can be
      // handed over again. The second handover closes the drive itself.
      if (existsSync(pc.folder)) {
        expect([await run.open(), read()], step ?? '').toEqual(['restored', 'kept']);
        await toNew();
      }
      expect((await run.lifecycle.restore('NEW')).kind, step ?? '').toBe('restored');
      expect(read()).toBe('kept');
      const records = readdirSync(pc.folderOf('NEW')).filter((name) => !name.endsWith('.vhdx'));
      // The sidecar and the three copies of the registry. A note of the handover that stayed
      // behind would be a fifth.
      expect(records).toHaveLength(4);
      for (const name of records)
        expect(readFileSync(join(pc.folderOf('NEW'), name), 'utf8'), name).toContain('"cardSerial": "NEW"');
      // Exact on purpose: the work has 7 steps, so the eighth round is the first to run
      // undisturbed. A handover with one step more or less changes this number.
      if (step === null) return expect(at).toBe(8);
    }
  });
});
