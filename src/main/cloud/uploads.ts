/*
 * Turns a file the user picks, or an asset of the vault, into a cloud upload job. pickSource keeps
 * the chosen path and its stamp in the scope's picks under a random token; startUpload trades that
 * token for a job, while startUploadFromAsset begins from an asset id. Both starts meet in start,
 * which checks the name, the cloud's listing and the unfinished tasks before startJob gets the
 * intent. Steps that have waited compare the scope object with the current one, to notice that it
 * was replaced.
 */
import { randomUUID } from 'node:crypto';
import { windowsPath } from '@corvel/windows-files';
import type { CloudSourcePick, CloudTaskStart } from '#shared/cloud';
import { cloudNameProblem, foldCloudName } from '#shared/cloud-names';
import { isFinished } from '#shared/tasks';
import { singleFlightOfEqual } from '../order/single-flight';
import { failed } from '../results';
import { locateTarget } from '../user-files/import-source';
import type { Pickers } from '../user-files/pickers';
import { stampOf } from '../user-files/source-stamp';
import type { CloudScope } from './cloud-scope';
import { type CloudJobDeps, startJob } from './job-deps';
import { type CloudUploadIntent, NOT_OPENED } from './upload-job';

interface UploadTarget {
  parentId: string | null;
  name: string;
}

/** From the choice of a source to the job that uploads it. Equal starts join the one in progress. */
export class CloudUploads {
  constructor(private readonly deps: CloudJobDeps & Pick<Pickers, 'pickFile'>) {}

  async pickSource(maxFileBytes: number, from: 'local' | 'space'): Promise<CloudSourcePick> {
    const { pickFile, spaceMount } = this.deps;
    const scope = this.deps.scope();
    if (!scope) return failed('not-ready');
    const drive = spaceMount();
    if (from === 'space' && (drive === null || drive === 'uncertain')) return failed('space-not-open');
    const path = await pickFile(from === 'space' ? `${drive}\\` : undefined);
    if (path === null) return { state: 'cancelled' };
    // What the picker was given doesn't confine the choice, so the path is located afterwards,
    // against the mount as it is by then.
    if (from === 'space' && (await locateTarget(path, spaceMount())) !== 'in-space') {
      return failed('outside-space');
    }
    const stamp = await stampOf(path);
    if (!stamp) return failed('source-unreadable');
    if (stamp.size > maxFileBytes) return failed('too-large');
    // The choice and the stamp took time. startUpload looks in the current scope, so a pick stored
    // in a replaced one would never be found.
    if (this.deps.scope() !== scope) return failed('not-ready');
    const token = randomUUID();
    // The path stays here. The caller gets only the token, the base name and the size.
    scope.picks.set(token, { path, ...stamp });
    return { state: 'picked', token, fileName: windowsPath.basename(path), size: stamp.size };
  }

  readonly startUpload = singleFlightOfEqual(
    async ({ token, parentId, name }: UploadTarget & { token: string }): Promise<CloudTaskStart> => {
      const scope = this.deps.scope();
      if (!scope) return { error: 'not-ready' };
      const pick = scope.picks.get(token);
      if (!pick) return { error: 'token-expired' };
      const start = await this.start(scope, { source: 'file', ...pick, parentId, name });
      // The token is spent only when a task came of it. After 'name-taken', the same pick can be
      // started again under another name.
      if ('taskId' in start) scope.picks.delete(token);
      return start;
    },
  );

  readonly startUploadFromAsset = singleFlightOfEqual(
    async ({ assetId, parentId, name }: UploadTarget & { assetId: string }): Promise<CloudTaskStart> => {
      const scope = this.deps.scope();
      if (!scope) return { error: 'not-ready' };
      const asset = this.deps.assets.assetForSend(assetId);
      if (!asset) return { error: 'not-found' };
      const { version, size } = asset;
      return this.start(scope, { source: 'asset', assetId, version, size, parentId, name });
    },
  );

  private async start(scope: CloudScope, intent: CloudUploadIntent): Promise<CloudTaskStart> {
    const problem = cloudNameProblem(intent.name, 'file');
    if (problem) return { error: problem };
    // Where that can't be told, the server decides when the session opens.
    if (await this.cloudNameTaken(scope, intent).catch(() => false)) return { error: 'name-taken' };
    // isHeld looks through the task list without waiting, so the list has to be read first.
    // Nothing is awaited between isHeld and the call of startJob, so no other start can slip in
    // between them.
    const isListRead = await this.deps.tasks.listIsRead();
    if (!isListRead || this.deps.scope() !== scope) return { error: 'not-ready' };
    if (this.isHeld(intent)) return { error: 'upload-unfinished' };
    return startJob(this.deps, { kind: 'cloud-upload', name: intent.name, intent });
  }

  private async cloudNameTaken(scope: CloudScope, { parentId, name }: UploadTarget): Promise<boolean> {
    const nodes = await this.deps.client.list(parentId);
    // A listing that fails counts as one without files: the name is then taken to be free, as when
    // start catches a throw.
    const files = nodes.ok ? nodes.value.filter(({ kind }) => kind === 'file') : [];
    if (files.length === 0) return false;
    const tag = await scope.names.tagOf(name);
    return files.some(({ nameKey }) => nameKey === tag);
  }

  /** Whether an upload that may yet go on holds the name. No listing shows that. */
  private isHeld({ parentId, name }: UploadTarget): boolean {
    const { tasks } = this.deps;
    const wanted = foldCloudName(name);
    // A finished task no longer holds its name, nor does one whose reason is in NOT_OPENED. Both
    // names are folded before they are compared, and the parent must be the same, null included.
    return tasks
      .intentsOf<CloudUploadIntent>('cloud-upload')
      .filter(({ id, status }) => !isFinished(status) && !NOT_OPENED.includes(tasks.view(id)?.reason))
      .some(({ intent }) => intent.parentId === parentId && foldCloudName(intent.name) === wanted);
  }
}
