/*
 * Builds the vault for a jobs program and returns its task executors together with commands that
 * start imports and exports by file name. Each executor that the wiring registers is wrapped, so
 * the commands can tell what progress it reported and which asset it resumed. The last reported
 * figure also decides when the card's SM3 update stops answering, which makes a job stand still at
 * a chosen point. All of this state belongs to one call of the function.
 */
import { mkdirSync } from 'node:fs';
import { toNative } from '@corvel/windows-files';
import type { TaskExecutor } from '../../src/main/task/task-executor';
import type { ImportResume } from '../../src/main/vault/library/imports';
import { createVault } from '../../src/main/vault/wiring';
import type { JobsModule } from '../tasks/jobs-program';

/** The vault in a program that can be killed. Its jobs stand still after the bytes named to `holdAfter`. */
const vaultExecutors: JobsModule = ({
  tasks,
  keyrings,
  installDir,
  verifiedSerial,
  onAccessChange,
  path,
}) => {
  let chosen = '';
  let holdAfter = Number.POSITIVE_INFINITY;
  let resumedAssetId: string | undefined;
  const reported: number[] = [];
  const { card } = keyrings.create();
  const { sm3Update } = card;
  // Full pieces of 1 MiB are the only ones held, so shorter input still gets its hash. With
  // `holdAfter` at 3145728, the next full piece after a report of 3145728 or more waits; before
  // the first report the figure counts as 0.
  const isHeld = (data: Uint8Array) => data.length === 2 ** 20 && (reported.at(-1) ?? 0) >= holdAfter;
  // Held by nobody, a job would be cleared away together with the file that it has open, which ends the program.
  const held: unknown[] = [];
  // The original function was taken out of `card` above, so this call doesn't run into itself.
  card.sm3Update = (ctx, data) =>
    isHeld(data) ? new Promise((goOn) => held.push(goOn)) : sm3Update(ctx, data);

  const executors: TaskExecutor[] = [];
  const register = (executor: TaskExecutor) =>
    executors.push({
      ...executor,
      run: (context) => {
        // Set anew at each run: one that starts without a checkpoint puts it back to undefined.
        resumedAssetId = (context.checkpoint as { resume: ImportResume } | null)?.resume.assetId;
        return executor.run({
          ...context,
          progress: (stage, done, total) => {
            reported.push(done);
            context.progress(stage, done, total);
          },
        });
      },
    });
  const { host, sources, importer, exporter } = createVault(
    {
      env: { installDir },
      events: { publish: () => undefined },
      pickers: { pickFile: async () => chosen, pickSaveTarget: async () => chosen },
      desktop: {
        app: { documentsDir: installDir },
        shell: { openPath: async () => '', showInFolder: () => {} },
      },
    },
    {
      card: { readPresence: async () => undefined },
      keyrings,
      tasks: {
        register,
        submit: (job) => tasks.submit(job),
        wait: (id) => tasks.wait(id),
        control: (id, action) => tasks.control(id, action),
        listIsRead: () => tasks.listIsRead(),
        intentsOf: (kind) => tasks.intentsOf(kind),
      },
      space: {
        spaceMount: () => null,
        isOnClosedDrive: () => false,
        host: { cardAccess: () => ({ kind: 'verified', serial: verifiedSerial() ?? '' }), onAccessChange },
      },
    },
  );
  mkdirSync(toNative(path('out')), { recursive: true });

  const commands = {
    opened: () => host.recheck(),
    holdAfter: (bytes: number) => {
      // A figure left by an earlier job could otherwise hold the next one at its first full piece.
      reported.length = 0;
      holdAfter = bytes;
    },
    reported: () => reported,
    assets: () => [...host.library()!.catalog.activeAssets()],
    resumedAssetId: () => resumedAssetId,
    startImport: async (name: string) => {
      chosen = path(name);
      const pick = await sources.pickSource();
      // Not awaited: a held job doesn't settle, and the command has to return while it stands
      // still.
      if (pick.state === 'picked')
        void importer.importPicked({ token: pick.token, name: pick.baseName, folderId: null });
    },
    startExport: async (assetId: string, name: string) => {
      chosen = path(name);
      const pick = await exporter.pickExportTarget(assetId);
      if (pick.state === 'picked') void exporter.exportPicked(pick.token);
    },
  };
  return { executors, commands };
};

export default vaultExecutors;
