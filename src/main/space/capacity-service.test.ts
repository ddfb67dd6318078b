/*
 * Runs `SpaceCapacityService` against a pretended drive and a task service held in memory. The
 * fake dependencies change the shared `space` and note their names in its `steps`, from which the
 * tests read how far a job came and in what order. Tests bring in faults by changing `deps` in
 * place: the service keeps that same object and looks up each function when it calls it. A new
 * `space`, `deps` and task service are made before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { CardAccess } from '#shared/space';
import { GIB, MIB } from '#shared/storage-sizes';
import { memoryTasks } from '../task/memory-tasks';
import type { TaskService } from '../task/task-service';
import { type SpaceCapacityDeps, SpaceCapacityService } from './capacity-service';
import { growAllowed } from './growth-rules';

const NO_CARD: CardAccess = { kind: 'blocked', status: { kind: 'no-card' } };
const fails = () => Promise.reject(new Error());

/**
 * `file` is the size of the space file and `total` that of the file system in it. They are
 * separate because a growth changes them in two steps, and a job can stop in between.
 */
let space: {
  access: CardAccess;
  file: number;
  total: number;
  open: boolean;
  isUnderMaintenance: boolean;
  steps: string[];
};
let deps: SpaceCapacityDeps;
let capacity: SpaceCapacityService;
let tasks: TaskService;

beforeEach(async () => {
  space = {
    access: { kind: 'verified', serial: 'A' },
    file: 40 * GIB,
    total: 40 * GIB,
    open: true,
    isUnderMaintenance: false,
    steps: [],
  };
  // Gives the new length of `steps`, which is at least 1. The conditions in `closeForMaintenance`
  // and `reopen` are therefore true, and these fakes succeed.
  const step = (name: string, change: Partial<typeof space>) => Object.assign(space, change).steps.push(name);
  ({ service: tasks } = await memoryTasks());
  deps = {
    access: () => space.access,
    spaceTarget: () => ({ partitionId: 'p', fileName: 'D:\\space\\a.vhdx', driveLetter: 'M:' }),
    driverCapabilities: async () => 1,
    canReopen: async () => true,
    closeForMaintenance: async () =>
      step('close', { open: false, isUnderMaintenance: true }) ? 'closed' : 'failed',
    endMaintenance: () => void Object.assign(space, { isUnderMaintenance: false }),
    expandSpaceFile: async (_serial, size) => void step('expand', { file: Number(size) }),
    reopen: async () => (step('reopen', { open: true }) ? 'M:' : null),
    // The file system ends up 16 MiB smaller than its file, which must still count as having
    // reached the target.
    extendMountedSpace: async () => void step('extend', { total: space.file - 16 * MIB }),
    openDrive: () => (space.open ? 'M:' : null),
    refreshSpace: () => undefined,
    spaceBusy: () => false,
    reservedBytes: async () => 0,
    tasks,
    freeBytes: async () => 30 * GIB,
    fileSize: async () => space.file,
    driveTotalBytes: () => space.total,
    busyPollMs: 1,
  };
  capacity = new SpaceCapacityService(deps);
  tasks.register(capacity.executor());
});

async function submit(): Promise<string> {
  const result = await capacity.submit({ targetGiB: 50 });
  if (result.state !== 'submitted') throw new Error(result.reason);
  return result.taskId;
}

// The first four rows close in on the limit from both sides: 40 to 50 GiB needs more than the 10
// GiB that the file gains. The last two are refused although there is plenty of room.
it.each([
  [40, 50, 12.5, true],
  [40, 50, 12.49, false],
  [45, 50, 7.0625, true],
  [45, 50, 7.06, false],
  [50, 50, 100, false],
  [490, 510, 1000, false],
])('%d to %d GiB with %d free: %s', (from, to, free, allowed) =>
  expect(growAllowed(from * GIB, to * GIB, free * GIB)).toBe(allowed),
);

it('offers the sizes that fit beside what other jobs have reserved', async () => {
  // Leaves 20 of the 30 free GiB usable. Growing from 40 to 50 fits, while 60 would take all 20
  // and is refused. `hostFreeBytes` still shows the full 30.
  deps.reservedBytes = async () => 10 * GIB;
  const info = await capacity.info();
  expect(info).toMatchObject({
    hostFreeBytes: 30 * GIB,
    fsTotalBytes: 40 * GIB,
    options: { length: 46 },
    taskId: null,
  });
  expect(info.state === 'ready' && info.options.filter(({ ok }) => ok)).toEqual([
    { targetGiB: 50, ok: true },
  ]);

  Object.assign(deps, { driverCapabilities: async () => null, openDrive: () => 'uncertain' });
  expect(await capacity.info()).toMatchObject({
    supported: null,
    options: [],
    spaceState: 'uncertain',
    fsTotalBytes: null,
  });
  // `info` has read the card by the time it returns its promise, so the card goes while the sizes
  // are being read. That gives "not-ready" without a reason; the second call finds no card at its
  // start and can name it.
  const asked = capacity.info();
  space.access = NO_CARD;
  expect([await asked, await capacity.info()]).toEqual([
    { state: 'not-ready' },
    { state: 'not-ready', reason: 'no-card' },
  ]);
});

// Each row fails one check of `submit`. Capability 2 lacks the bit with value 1, and 70 GiB would
// add 30 to the file, which is all that is free.
it.each<[number, Partial<SpaceCapacityDeps>, string]>([
  [50, { access: () => NO_CARD }, 'not-ready'],
  [50, { spaceTarget: () => null }, 'not-ready'],
  [50, { fileSize: fails }, 'not-ready'],
  [55, {}, 'invalid'],
  [510, {}, 'invalid'],
  [40, {}, 'invalid'],
  [Number.NaN, {}, 'invalid'],
  [50, { driverCapabilities: async () => 2 }, 'unsupported'],
  [70, {}, 'disk-space'],
  [50, { freeBytes: fails }, 'disk-space'],
])('refuses %d GiB with %o: %s', async (targetGiB, change, reason) => {
  Object.assign(deps, change);
  expect(await capacity.submit({ targetGiB })).toEqual({ state: 'failed', reason });
});

/**
 * The card goes and the step fails at once, so the job must name the missing card and must not
 * open the drive again.
 */
const pullsTheCard = () => {
  space.access = NO_CARD;
  return fails();
};

// Columns: the fault, the reason, the steps done before the stop, and those done after resuming. A
// replaced dependency notes no step. A failed enlargement opens the drive again and later starts
// over from "close"; once the file has grown, neither "close" nor "expand" is repeated. In the
// last row the total is one byte short after everything ran, so resuming just measures again.
it.each<[Partial<SpaceCapacityDeps>, string, string, string]>([
  [{ canReopen: async () => false }, 'offline', '', 'close expand reopen extend'],
  [{ closeForMaintenance: async () => 'busy' }, 'space-busy', '', 'close expand reopen extend'],
  [{ closeForMaintenance: fails }, 'failed', '', 'close expand reopen extend'],
  [{ expandSpaceFile: fails }, 'failed', 'close reopen', 'close expand reopen extend'],
  [{ expandSpaceFile: pullsTheCard }, 'space-removed', 'close', 'close expand reopen extend'],
  [{ reopen: fails }, 'space-reopen-failed', 'close expand', 'reopen extend'],
  [{ extendMountedSpace: fails }, 'space-extend-pending', 'close expand reopen', 'extend'],
  [
    { driveTotalBytes: () => 50 * GIB - 16 * MIB - 1 },
    'space-extend-pending',
    'close expand reopen extend',
    '',
  ],
])('stops at %o with "%s" after "%s", and goes on with "%s"', async (fault, reason, before, after) => {
  // A copy of the working functions. They are put back into the same `deps` below, as the service
  // holds that object.
  const sound = { ...deps };
  Object.assign(deps, fault);
  const id = await submit();
  expect(await tasks.wait(id)).toMatchObject({ status: 'needs-action', reason: `tasks.reason.${reason}` });
  // `splice(0)` also empties the list, so that the last line of the test sees nothing but the
  // steps after resuming.
  expect([space.steps.splice(0).join(' '), space.isUnderMaintenance]).toEqual([before, false]);

  Object.assign(deps, sound);
  space.access = { kind: 'verified', serial: 'A' };
  // A job that waits for action still counts as pending, so a second growth is refused.
  expect(await capacity.submit({ targetGiB: 60 })).toEqual({ state: 'failed', reason: 'pending' });
  await tasks.control(id, 'resume');
  expect(await tasks.wait(id)).toMatchObject({ status: 'completed' });
  expect(space.steps.join(' ')).toBe(after);
});

it('finds an unfinished growth in a list that is still being read', async () => {
  const { service, scope } = await memoryTasks([capacity.executor()]);
  Object.assign(deps, { tasks: service, reopen: fails });
  await service.wait(await submit());
  // Not awaited: `submit` must itself wait for the list, or it would miss the stopped job and
  // start a second one.
  void service.attach(scope);
  expect(await capacity.submit({ targetGiB: 60 })).toEqual({ state: 'failed', reason: 'pending' });
});

it('knows after a pulled card that the file has grown', async () => {
  const { service, scope } = await memoryTasks([capacity.executor()]);
  const { expandSpaceFile } = deps;
  // The file grows first, then the task service loses its list, before the job gets to save its
  // checkpoint.
  const expandAndPull = (...order: [string, bigint]) =>
    expandSpaceFile(...order).finally(() => service.detach());
  Object.assign(deps, { tasks: service, expandSpaceFile: expandAndPull });
  const id = await submit();
  await vi.waitUntil(() => service.snapshot().kind === 'restricted');
  await service.attach(scope);
  // The stage comes from `onLoaded`, which measures the file and finds it at its target size.
  await vi.waitFor(() =>
    expect(service.view(id)).toMatchObject({ status: 'unknown', stage: 'space-reopening' }),
  );
});

it('goes on when only the answer to the enlargement was lost', async () => {
  const { expandSpaceFile } = deps;
  // The file does grow, but the call rejects. The job must go by the size of the file and carry
  // on.
  deps.expandSpaceFile = (serial, size) => expandSpaceFile(serial, size).then(fails);
  expect(await tasks.wait(await submit())).toMatchObject({ status: 'completed' });
});

it('keeps the drive from others although an earlier growth, cancelled while it waited, ends meanwhile', async () => {
  const held: Array<() => void> = [];
  const hold = () => new Promise<void>((release) => held.push(release));
  // Holds just the first growth, in its wait before the drive is closed; later calls answer at
  // once.
  deps.canReopen = vi.fn(async () => true).mockImplementationOnce(() => hold().then(() => true));
  const first = await submit();
  await vi.waitUntil(() => held.length === 1);
  await tasks.control(first, 'cancel');
  deps.expandSpaceFile = hold;
  // Accepted because a job that is being cancelled doesn't count as pending. This one closes the
  // drive and then stays in `expandSpaceFile`.
  void submit();
  await vi.waitUntil(() => held.length === 2);
  held[0]!();
  expect(await tasks.wait(first)).toMatchObject({ status: 'cancelled' });
  // The first job ended without having closed the drive, so it must not end the maintenance of the
  // second.
  expect(space.isUnderMaintenance).toBe(true);
});

it('waits for the jobs that use the drive, and can be cancelled meanwhile', async () => {
  deps.spaceBusy = vi.fn(() => true);
  const id = await submit();
  // Each pass of the waiting loop asks twice, so a third call proves that the job has paused and
  // looked again.
  await vi.waitUntil(() => vi.mocked(deps.spaceBusy).mock.calls.length > 2);
  await tasks.control(id, 'cancel');
  expect([(await tasks.wait(id))?.status, space.steps]).toEqual(['cancelled', []]);
});
