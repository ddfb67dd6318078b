import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createCardAdapter } from '@corvel/card-adapter';
import type { NativeHostBindingFactory, QcrdResult } from '@corvel/native-card';
import type { CloseDelay } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import { CallLog } from '../../simulators/card/call-log';
import { type Job, runJob } from '../../simulators/card/card-processor';
import { openDesk } from '../../simulators/card/desk';
import { type DeclaredFunction, PARAMETERS } from '../../simulators/card/driver-library';
import { withFaults } from '../../simulators/card/fault-driver';
import { cardLevers } from '../../simulators/card/levers';
import { simulatedDriver } from '../../simulators/card/simulated-driver';
import { refuse, STATUS } from '../../simulators/card/statuses';
import { volumeDriver } from '../../simulators/card/volume-driver';
import { cardFolder } from '../../src/main/card-scope';
import { serialChain } from '../../src/main/order/serial-chain';
import { workspaceFiles } from '../../src/main/workspace/stores';
import { buildWorkspaceLifecycle } from '../../src/main/workspace/workspace-lifecycle';
import { workspaceSetup } from '../../src/main/workspace/workspace-setup';
import { drivesIn } from '../client/drives';
import { newRunFolder } from '../client/run-folders';

const PIN = '24681357';
const INSTALL_DIR = 'D:\\';
const compute = (async (name: string, ...args: unknown[]) =>
  runJob({ name, args } as unknown as Job)) as never;

export type Computer = ReturnType<typeof newComputer>;
export type Run = Awaited<ReturnType<Computer['start']>>;

/** Hears of each small file and driver call, as "write registry.full.json" or "QCRDMountVolume done". */
type OnStep = (step: string) => void | Promise<void>;

/** A disk, drive letters and a card in service. It becomes the computer of this process. */
export function newComputer(diskBytes = 100 * GIB) {
  const base = newRunFolder();
  const desk = join(base, 'card');
  process.env.CVL_DRIVES = join(base, 'drives');
  const drives = drivesIn(process.env.CVL_DRIVES);
  drives.map('D', join(base, 'disk'), diskBytes);
  const card = cardLevers(desk);
  card.putIntoService(PIN);
  const { serial } = card.identity();
  const folderOf = (cardSn: string) =>
    join(base, 'disk', ...cardFolder(INSTALL_DIR, 'space', cardSn).split('\\').slice(1));

  /**
   * One run of the client's space over the simulated driver, with the card logged in. Pauses take no time. It has more
   * patience with a close than a busy machine needs.
   */
  async function start({ closePatienceMs = 60_000 } = {}) {
    const state = openDesk(desk);
    const library = { ...simulatedDriver(state, compute), ...volumeDriver(desk, state, compute) };
    const driver = withFaults(library, state, new CallLog(desk));
    const call = async ({ fn, ...args }: { fn: DeclaredFunction } & Record<string, unknown>) => {
      await step(fn);
      // Only by force does the driver take a drive from whoever has its files open.
      if (run.hasOpenFiles && fn === 'QCRDDismountVolume' && !args.bForce) return refuse(STATUS.fail);
      const answer = await (driver[fn] as (...args: unknown[]) => QcrdResult)(
        ...PARAMETERS[fn].map((name) => args[name]),
      );
      await step(`${fn} done`);
      return answer;
    };
    const bindingFactory = {
      create: () => ({ call, generationId: 0 }),
    } as unknown as NativeHostBindingFactory;
    const adapter = createCardAdapter({ bindingFactory, presencePollMs: 0 });

    const run = {
      onStep: (() => undefined) as OnStep,
      steps: [] as string[],
      waitedMs: 0,
      hasOpenFiles: false,
      opened: [] as string[],
      /** What `overdue` answered each time that it had changed. */
      overdue: [] as (CloseDelay | null)[],
    };
    function step(name: string) {
      run.steps.push(name);
      return run.onStep(name);
    }
    const nameOf = (path: string) => path.split(/[\\/]/).pop();
    const lifecycle = buildWorkspaceLifecycle({
      getAdapter: () => adapter,
      runVolumeOp: serialChain(),
      installDir: INSTALL_DIR,
      files: {
        ...workspaceFiles,
        existsSync: (path) => {
          try {
            // Not for the root of a drive.
            if (path.length > 'M:\\'.length) void step(`list ${nameOf(path)}`);
          } catch {
            return false;
          }
          return workspaceFiles.existsSync(path);
        },
        readdirSync: (path) => {
          void step(`list ${nameOf(path)}`);
          return workspaceFiles.readdirSync(path);
        },
        read: (path) => {
          void step(`read ${nameOf(path)}`);
          return workspaceFiles.read(path);
        },
        replace: (path, data) => {
          void step(`write ${nameOf(path)}`);
          workspaceFiles.replace(path, data);
        },
        renameSync: (from, to) => {
          void step('rename');
          workspaceFiles.renameSync(from, to);
        },
        remove: (path) => {
          void step(`remove ${nameOf(path)}`);
          workspaceFiles.remove(path);
        },
      },
      onOpened: (letter) => run.opened.push(letter),
      onChange: () => {
        const delay = lifecycle.drive.overdue();
        if (delay !== (run.overdue.at(-1) ?? null)) run.overdue.push(delay);
      },
      closeAgainMs: 20,
      closePatienceMs,
      log: () => undefined,
      sleep: async (ms, signal) => {
        signal?.throwIfAborted();
        run.waitedMs += ms;
      },
    });
    const logIn = () => adapter.session.verifyPin(PIN);
    await logIn();
    run.steps.length = 0;
    const setup = workspaceSetup(lifecycle, () => undefined);
    return Object.assign(run, {
      lifecycle,
      logIn,
      precheck: () => setup.precheckWorkspace(serial),
      build: () => setup.buildWorkspace(serial),
      open: async () => (await lifecycle.restore(serial)).kind,
      calls: (fn: string) => run.steps.filter((name) => name === fn).length,
      /** Whether the drive may be used, and whether it stands. */
      answers: () => [lifecycle.drive.usable(), lifecycle.drive.standing()],
    });
  }

  return {
    card,
    serial,
    drives,
    start,
    /** Native: the installation folder, and a card's folder in its space area, that of the inserted one first. */
    disk: join(base, 'disk'),
    folder: folderOf(serial),
    folderOf,
    /** Somebody else's drives at these letters. */
    plugIn(letters: string): void {
      for (const letter of letters) {
        mkdirSync(join(base, 'sticks'), { recursive: true });
        drives.map(letter, join(base, 'sticks', letter));
      }
    },
  };
}
