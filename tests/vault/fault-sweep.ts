/** Spoils the library's script at one point after the other, and looks at what each leaves. Needs Linux. */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { toWindows } from '@corvel/windows-files';
import { build } from 'vite';
import { expect } from 'vitest';
import { verifyContent } from '../../src/main/vault/library/asset-reads';
import { createLabel } from '../../src/main/vault/library/labels';
import { openLibrary } from '../../src/main/vault/library/open-library';
import { newRunFolder } from '../client/run-folders';
import { type Encryption, startEncryption } from '../crypto/encryption';
import { Script, SOURCES, stateOf } from './library-script';
import type { ProgramCall, StepReport } from './script-program';
import type { SmallDisk } from './small-disk';

/**
 * The status is 0 only if strace exists and may trace a child; a missing binary gives null, and a
 * refusal gives another number.
 */
export const hasStrace = spawnSync('strace', ['-f', '-e', 'trace=none', 'true']).status === 0;
export const NO_STRACE = 'skipped: this machine has no strace, or may not trace';

/** System calls, each under all the names that it has on some machine. */
const CHANGING = [
  'openat',
  'pwrite64',
  'ftruncate',
  'fsync',
  'fdatasync',
  'rename(at2?)?',
  'link(at)?',
  'unlink(at)?',
  'mkdir(at)?',
];
/**
 * These calls change nothing in the vault, so they serve the I/O errors and not the kill.
 */
const READING = ['statx', 'pread64', 'getdents64'];

/**
 * inject gives the part of the strace expression after the call's name, where k is the place of
 * the call among those of its kind: for k = 12 a kill becomes signal=KILL:when=12.
 */
export const FAULTS = {
  killed: { calls: CHANGING, inject: (k: number) => `signal=KILL:when=${k}` },
  'with one I/O error': { calls: [...CHANGING, ...READING], inject: (k: number) => `error=EIO:when=${k}` },
  'with I/O errors from then on': {
    calls: [...CHANGING, ...READING],
    // The plus sign makes the fault last: from call k on, each further call of that kind fails
    // too.
    inject: (k: number) => `error=EIO:when=${k}+`,
  },
};
export type FaultName = keyof typeof FAULTS;

interface Run {
  folder: string;
  reports: StepReport[];
  trace: string;
  isKilled: boolean;
}

/**
 * One sweep owns a base folder, the sources in it and an encryption. Its runs put their folders
 * and their trace below that base, so removing it clears up after them.
 */
export class FaultSweep {
  private readonly base = newRunFolder();
  private readonly sources = join(this.base, 'sources');

  /**
   * Private, so that a sweep comes from run, which also stops the encryption and removes the base
   * when the work throws.
   */
  private constructor(private readonly encryption: Encryption) {
    mkdirSync(this.sources);
    for (const [name, bytes] of Object.entries(SOURCES)) writeFileSync(join(this.sources, name), bytes);
  }

  static async run<T>(work: (sweep: FaultSweep) => Promise<T>): Promise<T> {
    const sweep = new FaultSweep(await startEncryption());
    try {
      return await work(sweep);
    } finally {
      await sweep.encryption.stop();
      rmSync(sweep.base, { recursive: true });
    }
  }

  /** At every `stride`th of the script's system calls. Gives how many runs there were, and how many met their fault. */
  async atSystemCalls(fault: FaultName, stride = 1): Promise<{ runs: number; spoiled: number }> {
    await this.buildProgram();
    const { calls, inject } = FAULTS[fault];
    // A run without faults comes first. It gives the expected state after each step and the trace
    // in which numbersOf counts. The access calls are traced besides those that a fault may hit.
    const sound = await this.runProgram([`trace=/^(${calls.join('|')}|access|faccessat2?)$`]);
    expect(sound.reports.filter(({ ok }) => !ok)).toEqual([]);
    const states = sound.reports.map(({ state }) => state);
    const points = calls.flatMap((call) => numbersOf(call, sound.trace).map((k) => ({ call, k })));

    const figures = { runs: 0, spoiled: 0 };
    // Takes the middle of each stride: with 80 the points 40, 120, 200 and so on, with 1 every
    // point. A list of 40 points or fewer would give no run at a stride of 80.
    for (const { call, k } of points.filter((_point, at) => at % stride === stride >> 1)) {
      const where = `${fault} at ${call} ${k}`;
      const run = await this.runProgram(
        [`trace=/^${call}$`, `inject=/^${call}$:${inject(k)}`],
        (folder, report) => this.checkReport(folder, report, states, where),
      );
      const done = run.reports.filter(({ ok }) => ok).length;
      // A single error may cost a try, but in the end each step must have been reported as done.
      if (fault === 'with one I/O error') expect(done, where).toBe(states.length);
      // The step after the last one reported may have reached the disk or not, so both states are
      // right. With 3 steps done these are states[2] and states[3]; after the last step the second
      // is undefined and matches nothing.
      expect([states[done - 1], states[done]], where).toContainEqual(await this.restart(run.folder, where));
      rmSync(run.folder, { recursive: true });
      figures.runs += 1;
      // Ids differ between runs, so a run can have fewer calls than were counted and end before
      // call k. Such a run passes the checks but isn't counted as spoiled.
      if (run.isKilled || run.trace.includes('(INJECTED)')) figures.spoiled += 1;
    }
    return figures;
  }

  /** Tries each step with ever more room until it is done. Gives how many tries failed. */
  async onFullDisk(
    disk: SmallDisk,
    { pagesMore, reopens }: { pagesMore: number; reopens: boolean },
  ): Promise<number> {
    const ring = this.encryption.keyrings.create();
    const scriptIn = (folder: string) =>
      new Script({ folder: toWindows(folder), sources: toWindows(this.sources) }, ring);
    // This script works outside the small disk and does each step first, so that states[index] is
    // there when checkReport needs it.
    const sound = scriptIn(mkdtempSync(join(this.base, 'run-')));
    const folder = mkdtempSync(join(disk.folder, 'run-'));
    const script = scriptIn(folder);
    const states: string[][] = [];
    let failures = 0;
    for (const [index, [name]] of script.steps.entries()) {
      expect(await sound.attempt(index)).toBe(true);
      states.push(stateOf(sound.library!));
      // Each step starts again with no free page. With pagesMore 8 it is tried at 0, 8, 16 and so
      // on, and the limit of 400 ends a step that would not fit with any room.
      for (let pages = 0, ok = false; !ok; pages += pagesMore) {
        const where = `${name} with ${pages} pages free`;
        expect(pages, where).toBeLessThan(400);
        await disk.leaveFree(pages);
        ok = await script.attempt(index);
        // Steps whose name begins with open must succeed at the first try, with no page free.
        if (name.startsWith('open')) expect(ok, where).toBe(true);
        const state = script.library && stateOf(script.library);
        await this.checkReport(folder, { index, ok, state }, states, where);
        if (ok) continue;
        failures += 1;
        if (!reopens || !state) continue;
        // Opening again must work without any room and show what was shown after the failure.
        await disk.leaveFree(0);
        await script.reopen();
        expect(stateOf(script.library!), where).toEqual(state);
      }
    }
    await script.library?.close();
    await ring.keys.clear();
    // restart adds a label, which needs room to be written.
    await disk.leaveFree(1000);
    expect(await this.restart(folder, 'at the end')).toEqual(states.at(-1));
    return failures;
  }

  /** What is told as done is done; after a failure the disk holds just what the user is shown. */
  private async checkReport(
    folder: string,
    report: StepReport,
    states: unknown[],
    where: string,
  ): Promise<void> {
    const { index, ok, state } = report;
    if (ok) return expect(state, where).toEqual(states[index]);
    // Without an open library there is no state to compare. The caller still looks at the folder
    // when the run is over.
    if (!state) return;
    expect([states[index - 1], states[index]], where).toContainEqual(state);
    // restart changes the vault that it opens, while the script still needs its own folder for the
    // steps to come. So it gets a copy.
    const copy = mkdtempSync(join(this.base, 'copy-'));
    cpSync(folder, copy, { recursive: true });
    expect(await this.restart(copy, where), where).toEqual(state);
    rmSync(copy, { recursive: true });
  }

  /** The vault opens with every content sound and nothing left over, takes a change and opens again. */
  private async restart(folder: string, where: string): Promise<string[]> {
    const root = join(folder, 'vault');
    const ring = this.encryption.keyrings.create();
    const library = await openLibrary(toWindows(root), ring).catch((cause) => {
      throw new Error(`${where}: the vault does not open`, { cause });
    });
    // Taken before the label is added below, so that callers can compare the result with the
    // states of the script.
    const state = stateOf(library);
    const files = readdirSync(root, { recursive: true, encoding: 'utf8' });
    for (const { assetId } of library.catalog.assets.values()) {
      expect(await verifyContent(library, assetId), where).toBe('ready');
      // Exactly one file per asset: none would be a lost content, two would be a version left
      // behind by a change.
      expect(files.filter((path) => basename(path).startsWith(assetId)).length, where).toBe(1);
    }
    expect(
      files.filter((path) => /^staging\/|\.tmp$|^creating$/.test(path)),
      where,
    ).toEqual([]);
    const exported = join(folder, 'copy.txt');
    // The exported copy may be missing, but if it has its final name it must be whole.
    if (existsSync(exported)) expect(readFileSync(exported), where).toEqual(SOURCES['second.txt']);

    expect(await createLabel(library, 'category', 'afterwards'), where).toMatchObject({ ok: true });
    await library.close();
    expect(stateOf(await openLibrary(toWindows(root), ring)), where).toEqual(stateOf(library));
    await ring.keys.clear();
    return state;
  }

  /**
   * Bundles the script with all its packages into one main.mjs, which node can run under strace
   * without Vite.
   */
  private async buildProgram(): Promise<void> {
    const input = join(import.meta.dirname, 'script-program.ts');
    await build({
      configFile: false,
      logLevel: 'error',
      ssr: { noExternal: true },
      build: {
        ssr: input,
        outDir: join(this.base, 'program'),
        rollupOptions: { output: { entryFileNames: 'main.mjs' } },
      },
    });
  }

  private async runProgram(
    expressions: string[],
    onReport?: (folder: string, report: StepReport) => Promise<void>,
  ): Promise<Run> {
    const folder = mkdtempSync(join(this.base, 'run-'));
    // All runs of a sweep write their trace to this one path, so they must follow one another.
    const traceFile = join(this.base, 'trace');
    const places = JSON.stringify({ folder: toWindows(folder), sources: toWindows(this.sources) });
    const program = [process.execPath, join(this.base, 'program', 'main.mjs'), places];
    const child = spawn(
      'strace',
      ['-f', '-o', traceFile, ...expressions.flatMap((e) => ['-e', e]), ...program],
      {
        // One thread does all file work, by ordinary system calls.
        env: { ...process.env, UV_THREADPOOL_SIZE: '1', UV_USE_IO_URING: '0' },
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
        serialization: 'advanced',
      },
    );

    const { card } = this.encryption.ring;
    const reports: StepReport[] = [];
    const slots: number[] = [];
    const failures: unknown[] = [];
    const report = async (told: StepReport) => {
      reports.push(told);
      await onReport?.(folder, told);
    };
    const ports: Record<ProgramCall['to'], object> = {
      card,
      client: this.encryption.client,
      test: { report },
    };
    // Answers a call of the child from this process. The reply goes out after the port is done, so
    // a report is answered once its check has finished.
    const serve = async ({ id, to, name, args }: ProgramCall) => {
      try {
        const result = await Reflect.apply(Reflect.get(ports[to], name), ports[to], args);
        // Keeps the slots of session keys on this side, since a killed child can't give them back.
        if (name.endsWith('SessionKey') && result) slots.push((result as { slot: number }).slot);
        child.send({ id, result }, () => undefined);
      } catch (error) {
        // The child gets just the text. The error itself is kept and thrown after the run, or a
        // failed expectation in a report would be lost.
        failures.push(error);
        child.send({ id, failure: String(error) }, () => undefined);
      }
    };
    const served: Promise<void>[] = [];
    child.on('message', (call: ProgramCall) => served.push(serve(call)));
    const [code, signal] = await card.batch(() => once(child, 'close'));
    // Calls that arrived before the child closed may still be at work, and may still add slots or
    // failures.
    await Promise.all(served);
    await card.batch(() => Promise.all(slots.map((slot) => card.destroySessionKey(slot))));
    if (failures.length > 0) throw failures[0];
    // strace ends by the same signal as the program that it traces, so SIGKILL here means that the
    // kill was met.
    if (signal !== 'SIGKILL') expect(code).toBe(0);
    return { folder, reports, trace: readFileSync(traceFile, 'utf8'), isKilled: signal === 'SIGKILL' };
  }
}

/** The numbers that the script's calls of this kind have among all of their thread. */
function numbersOf(call: string, trace: string): number[] {
  // Each line of the trace starts with its thread. The marker line tells which thread runs the
  // script, and where the calls of the start-up end.
  const begin = /^(\d+) .*the-script-begins/m.exec(trace)!;
  // Wants the bracket right after the name, so a call that strace splits into an unfinished and a
  // resumed line counts once.
  const count = (text: string, thread: string) =>
    text.match(new RegExp(`^${thread} +${call}\\(`, 'gm'))?.length ?? 0;
  const before = count(trace.slice(0, begin.index), begin[1]!);
  const all = count(trace, begin[1]!);
  // Else the fault would meet another thread first.
  expect(count(trace, '\\d+') - all, call).toBeLessThanOrEqual(before);
  // strace counts for each thread from its start. With 7 calls before the marker and 10 in all,
  // the script's own are 8, 9 and 10.
  return Array.from({ length: all - before }, (_none, at) => before + at + 1);
}
