/*
 * Turns a picked file into a vault asset by submitting a job and waiting until it stops. The
 * source and the target are checked first, so that a bad token or name is refused without a job;
 * the executor then has the file encrypted through the shared intake work. Request, job and later
 * check are tied together by one operation id, under which the catalog finds the finished asset.
 */
import { windowsPath } from '@corvel/windows-files';
import type {
  VaultImportCheck,
  VaultImportFailure,
  VaultImportRequest,
  VaultImportResult,
} from '#shared/vault';
import { fileNameOf } from '#shared/vault-names';
import { newToken } from '../new-token';
import { failed } from '../results';
import { executorOf, type TaskExecutor } from '../task/task-executor';
import { INTAKE_FAILURES, type IntakeDeps, type IntakeIntent, intakeWork, runToItsEnd } from './intake-job';
import { takeFailure } from './job-failures';
import { checkImportTarget, type ImportRefusal, type ImportResume, importFile } from './library/imports';
import { failureOf } from './results';
import { assetWire } from './vault-views';

export type VaultImportIntent = IntakeIntent & Omit<VaultImportRequest, 'token'>;

/**
 * Any other reason reaches the caller as "io-failed", and takeFailure then leaves the job in the
 * task center.
 */
const TOLD = ['name-conflict', 'folder-not-found', ...INTAKE_FAILURES] as const;

export function importFailure(reason: ImportRefusal): VaultImportFailure {
  return reason === 'invalid-op' || reason === 'label-not-found' ? 'io-failed' : failureOf(reason);
}

/** Brings a picked file into the vault, as a job. The token outlasts every failure that the user can correct. */
export class VaultImporter {
  constructor(private readonly deps: IntakeDeps) {}

  async importPicked({
    token,
    name,
    folderId,
    categoryId,
    tagIds,
  }: VaultImportRequest): Promise<VaultImportResult> {
    const { vault, sources, tasks } = this.deps;
    const [library, serial] = [vault.library(), vault.readySerial()];
    if (!library || !serial) return { state: 'interrupted' };
    const confirmed = await sources.confirm(token);
    // Compares the library itself, not just whether one is open: the checks below must run on the
    // one that the serial was read with.
    if (vault.library() !== library) return { state: 'interrupted' };
    if (!confirmed.ok) return failed(confirmed.reason);
    const target = checkImportTarget(library, windowsPath.basename(confirmed.file.path), { folderId, name });
    if (!target.ok) return failed(importFailure(target.reason));

    const opId = newToken('imp');
    const intent: VaultImportIntent = {
      ...confirmed.file,
      serial,
      opId,
      token,
      name,
      folderId,
      categoryId,
      tagIds: tagIds?.length ? tagIds : undefined,
    };
    const job = await runToItsEnd(this.deps, {
      kind: 'vault-import',
      name: fileNameOf(name, target.ext),
      intent,
    });
    // A refused job was not taken on, so there is no id to ask about; for one that is gone, the id
    // lets checkImport find out later.
    if (job === 'refused') return { state: 'interrupted' };
    if (job === 'gone') return { state: 'interrupted', opId };
    switch (job.status) {
      // The job's status carries no asset, so it is read from the catalog; if the vault has closed
      // meanwhile, the answer is "unknown".
      case 'completed': {
        const check = this.checkImport(opId);
        return check.state === 'completed' ? check : { state: 'unknown', opId };
      }
      case 'unknown':
        return { state: 'unknown', opId };
      case 'needs-action':
        return failed(await takeFailure(tasks, job, TOLD));
      default:
        return { state: 'interrupted', opId };
    }
  }

  checkImport(opId: string): VaultImportCheck {
    const library = this.deps.vault.library();
    if (!library) return { state: 'not-ready' };
    const asset = library.catalog.assetOfOp(opId);
    return asset ? { state: 'completed', asset: assetWire(asset) } : { state: 'incomplete' };
  }

  importExecutor(): TaskExecutor {
    const work = intakeWork<VaultImportIntent, ImportResume>(this.deps, {
      // Asked before the encrypting starts and when a result is checked: if the catalog already
      // has this operation's asset, the file isn't imported a second time.
      settled: async ({ catalog }, { opId }) => (catalog.assetOfOp(opId) ? { kind: 'completed' } : null),
      takeIn: (library, { opId, name, folderId, categoryId, tagIds, source }, file, options) => {
        const request = { ...file, opId, name, folderId, categoryId, tagIds, provenance: { kind: source } };
        return importFile(library, request, options);
      },
      keepsPart: true,
    });
    return executorOf('vault-import', work);
  }
}
