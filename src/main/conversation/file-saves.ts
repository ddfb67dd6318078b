/*
 * Saves a received file either to a path the user picks or into the vault. Both ways first settle
 * what can be answered at once, then hand the work to a job through `run`, wait until it has
 * stopped, and turn its status and reason into a result. The scope read at the start is compared
 * again after the waits, so answers gathered under one account and card don't start a job under
 * another. A job that stopped for a final reason is ended here; one that needs action for another
 * reason is left in place.
 */
import { randomUUID } from 'node:crypto';
import { windowsFiles } from '@corvel/windows-files';
import type {
  FilePlace,
  FileSaveFailure,
  FileSaveResult,
  VaultSaveFailure,
  VaultSaveRequest,
  VaultSaveResult,
} from '#shared/conversation';
import { cipherSizeOf } from '../gm/object-format';
import { newToken } from '../new-token';
import { failed } from '../results';
import { copyName } from '../transfer/sealed-copies';
import { locateTarget } from '../user-files/import-source';
import type { Pickers } from '../user-files/pickers';
import type { FileJobDeps, Jobs, ReasonTable } from './file-jobs';
import type { ConvSaveFileIntent } from './save-file-job';
import { isSameScope, type RelationshipScope, type ScopeOf } from './scope';

/** After these the job is ended; after any other it waits in the task center. */
const FINAL_FOR_PATH: ReasonTable<FileSaveFailure> = {
  'tasks.reason.target-exists': 'target-exists',
  'tasks.reason.source-missing': 'not-found',
  'tasks.reason.integrity': 'integrity',
};
/**
 * The vault has no table of resumable reasons: one that isn't listed here is told as `io-failed`,
 * and its job stays.
 */
const FINAL_FOR_VAULT: ReasonTable<VaultSaveFailure> = {
  'tasks.reason.asset-name-taken': 'name-conflict',
  'tasks.reason.target-missing': 'folder-not-found',
  'tasks.reason.source-missing': 'source-unreadable',
  'tasks.reason.disk-space': 'disk-space',
  'tasks.reason.space-unknown': 'space-unknown',
};
/**
 * These only choose the answer; the job is not ended. A reason found in neither table is told as
 * `network`.
 */
const RESUMABLE_FOR_PATH: ReasonTable<FileSaveFailure> = {
  'tasks.reason.not-ready': 'not-ready',
  'tasks.reason.space-closed': 'space-not-open',
  'tasks.reason.disk-full': 'disk-full',
};

export interface FileSavesDeps
  extends Pick<FileJobDeps, 'messages' | 'assets' | 'spaceMount'>,
    Pick<Pickers, 'pickSaveTarget'> {
  /** Null unless the conversations are ready. */
  readyScope: ScopeOf;
  tasks: Jobs;
}

/** Saving a received file: what can be told beforehand is, then a job does the work. */
export class FileSaves {
  constructor(private readonly deps: FileSavesDeps) {}

  async saveFile(conversationId: string, seq: number, at: FilePlace): Promise<FileSaveResult> {
    const { messages, readyScope, spaceMount, pickSaveTarget, tasks } = this.deps;
    const scope = readyScope();
    if (!scope) return failed('not-ready');
    // This reading only proposes a folder and refuses a closed space before any dialog opens. What
    // the job gets is read again after the pick.
    const proposed = spaceMount();
    if (at === 'space' && (proposed === null || proposed === 'uncertain')) return failed('space-not-open');
    const message = await messages.reads.message(conversationId, seq);
    if (!message?.file) return failed(message ? 'undecryptable' : 'not-found');
    const { name } = message.file;
    const destPath = await pickSaveTarget({ name, folder: at === 'space' ? `${proposed}\\` : undefined });
    if (destPath === null) return failed('cancelled');

    // The dialog may have been open for long, so the mount is read anew and the chosen path is
    // judged against this reading, not the one before it.
    const drive = spaceMount();
    const place = await locateTarget(destPath, drive);
    const isTaken = await windowsFiles.exists(destPath);
    // The scope comes first: after a change of account or card, the findings about place and name
    // no longer matter.
    if (!isSameScope(scope, readyScope())) return failed('not-ready');
    if (at === 'space' && place !== 'in-space')
      return failed(place === 'uncertain' ? 'space-not-open' : 'outside-space');
    if (isTaken) return failed('target-exists');

    // The drive goes along only when the path lies in the space, also when the user got there from
    // a local save. Otherwise the spread adds no field.
    const target = { kind: 'path', destPath, ...(place === 'in-space' && drive && { drive }) } as const;
    const job = await this.run(scope, name, { conversationId, seq, target });
    if (!job) return failed('not-ready');
    if (job.status === 'completed') return { state: 'saved' };
    if (job.status !== 'needs-action') return failed(job.status === 'unknown' ? 'network' : 'cancelled');
    // For example, `tasks.reason.disk-full` is not in the final table, so the job stays and the
    // answer is `disk-full`; `tasks.reason.integrity` is, so the job is ended first.
    const final = job.reason && FINAL_FOR_PATH[job.reason];
    if (final) await tasks.control(job.id, 'end');
    return failed(final ?? (job.reason && RESUMABLE_FOR_PATH[job.reason]) ?? 'network');
  }

  async saveToVault({ conversationId, seq, name, folderId }: VaultSaveRequest): Promise<VaultSaveResult> {
    const { messages, readyScope, assets, tasks } = this.deps;
    const scope = readyScope();
    if (!scope) return { state: 'interrupted' };
    const file = (await messages.reads.message(conversationId, seq))?.file;
    if (!file) return failed('source-unreadable');
    const nameCheck = assets.checkImportName({ folderId, name, fileName: file.name });
    if (nameCheck === 'not-ready') return { state: 'interrupted' };
    if (nameCheck !== 'ok') return failed(nameCheck === 'name-taken' ? 'name-conflict' : 'folder-not-found');
    const room = await assets.spaceForSave(file.size, cipherSizeOf(file.size));
    if (!isSameScope(scope, readyScope())) return { state: 'interrupted' };
    if (room !== 'ok') return failed(room === 'insufficient' ? 'disk-space' : 'space-unknown');

    // Made here rather than in the job, so that the import can be looked up afterwards, and the
    // caller has it too when the outcome stays open.
    const opId = newToken('imp');
    const target = { kind: 'vault', name, folderId, opId } as const;
    const job = await this.run(scope, file.name, { conversationId, seq, target });
    if (!job) return { state: 'interrupted' };
    if (job.status === 'completed') {
      // A completed job alone is not reported as success: the import's own state decides, and
      // anything but `completed` becomes `unknown`.
      const check = await assets.checkImport(opId);
      return check.state === 'completed' ? check : { state: 'unknown', opId };
    }
    if (job.status !== 'needs-action')
      return { state: job.status === 'unknown' ? 'unknown' : 'interrupted', opId };
    const final = job.reason && FINAL_FOR_VAULT[job.reason];
    if (final) await tasks.control(job.id, 'end');
    return failed(final ?? 'io-failed');
  }

  /** The job's view once it has stopped; null when it was refused, or its list has gone. */
  private async run(
    { userId: owner, cardSerial }: RelationshipScope,
    name: string,
    wish: Omit<ConvSaveFileIntent, 'owner' | 'tmpKey'>,
  ) {
    // A fresh UUID goes into each key, so two saves of the same message don't ask for the same
    // one.
    const tmpKey = copyName('recv-task', cardSerial, randomUUID());
    const intent: ConvSaveFileIntent = { owner, tmpKey, ...wish };
    const id = await this.deps.tasks.submit({ kind: 'conv-save-file', name, intent });
    return id && this.deps.tasks.wait(id);
  }
}
