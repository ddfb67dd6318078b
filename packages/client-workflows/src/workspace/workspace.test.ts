/*
 * Drives the workspace lifecycle against one in-memory map that stands for the whole computer:
 * registry copies under their kind, sidecars and the volume file under their path. Each change to
 * it by the code under test goes through one function, which first calls a replaceable hook, so a
 * test can make a chosen write fail and then look at what is left. The map and the hook are
 * renewed before each test. The groups go from the pure index arithmetic to the stored records,
 * then to building a workspace and to deleting it.
 */
import { createHash, createHmac } from 'node:crypto';
import { beforeEach, describe, expect, it } from 'vitest';
import {
  allocateIndex,
  arbitrateRead,
  DeleteTransactionRunner,
  emptyIndexSets,
  type MetaSidecarFile,
  type MetaSidecarStore,
  type RegistryCopies,
  type RegistryKind,
  type RegistryStore,
  releaseIndex,
  reserveIndex,
  type VolumeErrorKind,
  verifyMetaChecksum,
  type WorkspaceClientDeps,
  WorkspaceLifecycleClient,
  WorkspaceVolumeError,
  writeSnapshot,
} from '.';

const NOW = 1_700_000_000_123;
/**
 * Follows from the install folder `D:\space\` and the serial `SN/1`: the trailing backslash gives
 * way to a slash, and the slash in the serial becomes an underscore.
 */
const FILE = 'D:\\space/SN_1.vhdx';
const META = `${FILE}.meta`;
const CARD = { cardSerial: 'SN/1' };

let disk: Map<string, unknown>;
let beforeChange: (name: string) => void;
beforeEach(() => {
  disk = new Map();
  beforeChange = () => undefined;
});

/**
 * Serves as write and as delete, since a missing value removes the entry. The hook runs first, so
 * when it throws the old entry stays. Storing a clone keeps later edits of the caller's object out
 * of the map.
 */
function put(name: string, value?: unknown): void {
  beforeChange(name);
  if (value === undefined) disk.delete(name);
  else disk.set(name, structuredClone(value));
}
/**
 * Gives the stored object itself, not a clone, so a test that changes it changes the disk without
 * passing the hook.
 */
const copyOf = <Kind extends RegistryKind>(kind: Kind) => disk.get(kind) as RegistryCopies[Kind];
const registry: RegistryStore = {
  read: (kind) => (disk.has(kind) ? { ok: true, copy: copyOf(kind) } : { ok: false, reason: 'missing' }),
  write: put,
};
const sidecars: MetaSidecarStore = {
  read: (path) => (disk.get(path) as MetaSidecarFile) ?? null,
  atomicWrite: put,
  delete: put,
  list: () => [],
};

/**
 * `deps` is spread last and can replace any of the fixed dependencies. With `formatFails` the
 * format rejects before the volume file exists.
 */
function client(deps: Partial<WorkspaceClientDeps> = {}, formatFails?: VolumeErrorKind) {
  const volume = {
    format: async () =>
      formatFails ? Promise.reject(new WorkspaceVolumeError(formatFails)) : put(FILE, 'volume'),
    mount: async () => undefined,
    dismount: async () => undefined,
  };
  const fixed = { installDir: 'D:\\space\\', uuid: () => 'p1', now: () => NOW };
  return new WorkspaceLifecycleClient(
    { ...fixed, volume, f03: { activate: () => undefined }, ...deps },
    registry,
    sidecars,
  );
}

describe('device indexes', () => {
  const sets = (freeIndexPool: number[], allocatedIndexes: number[] = []) => ({
    freeIndexPool,
    allocatedIndexes,
    reservedIndexes: [],
  });
  const proof = {
    datDeleted: true,
    tombstoneQuorumConfirmed: true,
    metaDeleted: true,
    cardSerialMatches: true,
  };
  // Moves index 2 from allocated to reserved.
  const reserved = reserveIndex(sets([], [2]), 2, 'format-uncertain', NOW);

  it('come from the free pool first, and go back there', () => {
    expect(allocateIndex(emptyIndexSets()).index).toBe(0);
    expect(allocateIndex(sets([3, 5]))).toEqual({ index: 3, sets: sets([5], [3]) });
    // Reserved index 2 isn't handed out again: the next new one is 3. This needs the cap lifted,
    // because a reserved index counts toward it, as the first refusal below shows.
    expect(allocateIndex(reserved, { productCap: false }).index).toBe(3);
    // The pool stays in ascending order: 3 goes in front of 5.
    expect(releaseIndex(sets([5], [3]), 3, proof)).toEqual(sets([3, 5]));
  });

  // A release needs an index that is allocated, not just reserved, and every part of the proof. An
  // index that is both free and allocated is refused as well.
  it.each([
    ['SINGLE_SPACE_CAP_REACHED', () => allocateIndex(reserved)],
    ['INDEX_POOL_EXHAUSTED', () => allocateIndex(sets([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]))],
    ['INDEX_INVARIANT_VIOLATION', () => allocateIndex(sets([], [9]), { productCap: false })],
    ['INDEX_INVARIANT_VIOLATION', () => allocateIndex(sets([1], [1]))],
    ['INDEX_RELEASE_GATE_UNMET', () => releaseIndex(reserved, 2, proof)],
    ['INDEX_RELEASE_GATE_UNMET', () => releaseIndex(sets([], [0]), 0, { ...proof, metaDeleted: false })],
  ])('refuse with %s', (code, work) => expect(work).toThrow(expect.objectContaining({ code })));
});

describe('records', () => {
  beforeEach(() =>
    client()
      .createFirstWorkspace(CARD)
      .then(() => undefined),
  );
  const nameHash = createHash('sha256').update('工作资料').digest('hex');

  // Compares text rather than objects, so the order of the fields counts too.
  it('are written in the form that stored files have', () => {
    const indexSets = '"indexSets":{"freeIndexPool":[],"allocatedIndexes":[0],"reservedIndexes":[]}';
    expect(JSON.stringify(copyOf('full'))).toBe(
      `{"kind":"full","cardSerial":"SN/1","partitions":[{"partitionId":"p1","cardSerial":"SN/1","name":"工作资料","nDeviceIndex":0,"driveLetter":"E:","lpFileName":${JSON.stringify(FILE)},"nAllocSize":524288,"state":"mounted","isLastActive":true,"createdAt":${NOW},"updatedAt":${NOW}}],${indexSets},"lastActivePartitionId":"p1"}`,
    );
    // The backup has the hash of the name in place of the name, and neither drive letter nor file
    // path. Its times are cut to the start of the UTC day: 1700000000123 becomes 19675 × 86400000
    // = 1699920000000.
    expect(JSON.stringify(copyOf('portable-backup'))).toBe(
      `{"kind":"portable-backup","cardSerial":"SN/1","partitions":[{"partitionId":"p1","cardSerial":"SN/1","nameHash":"${nameHash}","nDeviceIndex":0,"nAllocSize":524288,"state":"mounted","createdAt":1699920000000,"updatedAt":1699920000000}],${indexSets}}`,
    );
    // The checksum covers the other fields with their names sorted by character code, which puts
    // `nDeviceIndex` before `nameHash`.
    const canonical = `{"cardSerial":"SN/1","createdAt":${NOW},"nDeviceIndex":0,"nameHash":"${nameHash}","partitionId":"p1","schemaVersion":2,"status":"active","statusUpdatedAt":${NOW}}`;
    const key = createHash('sha256').update('SN/1').digest();
    expect(sidecars.read(META)?.checksum).toBe(createHmac('sha256', key).update(canonical).digest('hex'));
  });

  it('show an edited sidecar, whatever the order of its fields', () => {
    const sidecar = Object.fromEntries(Object.entries(sidecars.read(META)!).reverse()) as MetaSidecarFile;
    // The empty edit shows that the reversed order alone does no harm. A checksum of the wrong
    // length and a serial that is no string must give false, not an exception.
    const edits = [{}, { status: 'deleting' }, { checksum: 'short' }, { cardSerial: 7 }];
    expect(edits.map((edit) => verifyMetaChecksum({ ...sidecar, ...edit } as never))).toEqual([
      true,
      false,
      false,
      false,
    ]);
  });

  // Name and drive letter may differ between the full copy and the backup, but a differing state
  // leads to layer 3. A full copy left alone is still good for a mount; without it, none is
  // allowed.
  it.each([
    [['redacted-public'], { name: 'other', driveLetter: 'N:' }, '1'],
    [[], { state: 'formatted-dismounted' }, '3'],
    [['redacted-public', 'portable-backup'], {}, '2a'],
    [['full'], {}, '2b'],
    [['full', 'redacted-public', 'portable-backup'], {}, '3'],
  ])('without %j, the full copy changed by %j, read as layer %s', (missing, change, layer) => {
    // Must come before the removals, since some rows remove the full copy itself.
    Object.assign(copyOf('full').partitions[0]!, change);
    for (const kind of missing) disk.delete(kind);
    expect(arbitrateRead(registry)).toMatchObject({
      layer,
      allowRestoreMount: layer === '1' || layer === '2a',
    });
  });

  it('count as written with the full copy and one more', () => {
    // Returns a function so that `toThrow` can call it. Each call replaces the hook, so the
    // failures don't add up.
    const writeFailing = (pattern: RegExp) => () => {
      beforeChange = (name) => {
        if (pattern.test(name)) throw new Error('disk full');
      };
      return writeSnapshot(registry, copyOf('full'));
    };
    expect(writeFailing(/public/)()).toEqual({ written: 2, fullWritten: true, degraded: true });
    expect(writeFailing(/public|backup/)).toThrow('quorum 未达');
    expect(writeFailing(/full/)).toThrow('full 副本写失败：disk full');
  });
});

describe('a build', () => {
  it.each([
    ['SPACE_INSUFFICIENT', 'Format SPACE_INSUFFICIENT · 已安全回滚'],
    ['DRIVER_VERSION_MISMATCH', '驱动版本不配套'],
  ] as const)('refused with %s leaves nothing', async (kind, message) => {
    // Index 0 must be given back along with the partition, or the next attempt would meet the cap.
    await expect(client({}, kind).createFirstWorkspace(CARD)).rejects.toThrow(message);
    expect([copyOf('full').partitions, copyOf('full').indexSets, disk.has(META)]).toEqual([
      [],
      emptyIndexSets(),
      false,
    ]);
  });

  it('takes a name of up to 32 characters', async () => {
    expect(await client().onActivationSuccess({ ...CARD, name: 'x'.repeat(33) })).toBeNull();
    // 34 characters as given, 32 once trimmed: the limit applies to the trimmed name.
    expect(await client().onActivationSuccess({ ...CARD, name: ` ${'x'.repeat(32)} ` })).toMatchObject({
      built: true,
    });
  });

  // A query that fails counts like the answer "not ready": both lead to one wait of
  // `mountSettleMs`.
  it.each([
    [async () => true, []],
    [async () => false, [5000]],
    [() => Promise.reject(new Error()), [5000]],
  ])('waits blindly only unless the driver says ready (%#)', async (queryDriverVolumeReady, waits) => {
    const waited: number[] = [];
    const sleep = async (ms: number) => void waited.push(ms);
    await client({ mountSettleMs: 5000, queryDriverVolumeReady, sleep }).createFirstWorkspace(CARD);
    expect(waited).toEqual(waits);
  });
});

describe('a deletion', () => {
  const files = { fileExists: (path: string) => disk.has(path), deleteFile: put };
  const runner = (port = files) => new DeleteTransactionRunner({ registry, sidecars, files: port });

  // Starts at 1 because without the sidecar's change nothing has begun that could be resumed. The
  // changes number 1 + 3 × 3 + 2 = 12, so the last pass cuts off only the final write of the full
  // copy.
  it('can be resumed wherever it was cut off', async () => {
    // The sidecar, three writes of three copies, two removals, and the full copy without the partition.
    for (let done = 1; done <= 12; done++) {
      disk = new Map();
      await client().createFirstWorkspace(CARD);
      let changes = 0;
      beforeChange = () => {
        // Every later change fails too. A single failed copy would be tolerated, and the deletion
        // would go on.
        if (++changes > done) throw new Error('ended');
      };
      expect(() => runner().runDelete('p1')).toThrow();
      beforeChange = () => undefined;
      // A new runner, so all it knows of the interrupted deletion comes from the disk.
      expect(runner().resumeDelete('p1')).toMatchObject({ kind: 'resumed-deleted', nDeviceIndex: 0 });
      expect([disk.has(FILE), disk.has(META), copyOf('full').indexSets.freeIndexPool]).toEqual([
        false,
        false,
        [0],
      ]);
    }
  });

  it('is never begun by a resume, and keeps the index while the file is there', async () => {
    expect(runner().runDelete('p1')).toMatchObject({ kind: 'blocked', reason: 'registry-not-readable' });
    await client().createFirstWorkspace(CARD);
    expect([runner().resumeDelete('p1').kind, runner().runDelete('p2').kind]).toEqual([
      'not-found',
      'not-found',
    ]);
    // The removal reports no error but leaves the file, so the deletion has to check for itself.
    // The partition stays listed with its tombstone.
    expect(runner({ ...files, deleteFile: () => undefined }).runDelete('p1').kind).toBe('blocked');
    expect(copyOf('full')).toMatchObject({
      partitions: [{ deletionTombstone: { step: 'remove-partition' } }],
    });
  });
});
