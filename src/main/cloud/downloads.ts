import { randomUUID } from 'node:crypto';
import { windowsPath } from '@corvel/windows-files';
import type { CloudTargetPick, CloudTaskStart } from '#shared/cloud';
import { splitCloudName } from '#shared/cloud-names';
import { cipherSizeOf } from '../gm/object-format';
import { singleFlightOfEqual } from '../order/single-flight';
import { failed } from '../results';
import { locateFolder } from '../user-files/import-source';
import type { Pickers } from '../user-files/pickers';
import { exists } from '../user-files/vault-fs';
import { type CloudJobDeps, startJob } from './job-deps';
import type { CloudRetrieveIntent } from './retrieve-job';
import type { CloudSaveIntent } from './save-job';

/** Starts the jobs that copy a listed file to the encrypted drive or the vault. Equal starts join each other. */
export class CloudDownloads {
  constructor(private readonly deps: CloudJobDeps & Pick<Pickers, 'pickSaveTarget'>) {}

  async pickTarget(fileName: string): Promise<CloudTargetPick> {
    const { pickSaveTarget, spaceMount } = this.deps;
    const scope = this.deps.scope();
    if (!scope) return failed('not-ready');
    const proposed = spaceMount();
    if (proposed === null) return failed('space-not-open');
    if (proposed === 'uncertain') return failed('uncertain');
    const path = await pickSaveTarget({ folder: `${proposed}\\`, name: fileName });
    if (path === null) return { state: 'cancelled' };

    const location = windowsPath.dirname(path);
    const drive = spaceMount();
    const place = await locateFolder(location, drive);
    if (this.deps.scope() !== scope) return failed('not-ready');
    if (place === 'outside') return failed('outside-space');
    if (place !== 'in-space' || drive === null)
      return failed(place === 'space-not-open' ? place : 'uncertain');
    const token = randomUUID();
    scope.targets.set(token, { path, drive });
    return { state: 'picked', token, location, fileName: windowsPath.basename(path) };
  }

  readonly startRetrieve = singleFlightOfEqual(
    async ({ nodeId, token }: { nodeId: string; token: string }): Promise<CloudTaskStart> => {
      const scope = this.deps.scope();
      if (!scope) return { error: 'not-ready' };
      const [target, file] = [scope.targets.get(token), scope.known.get(nodeId)];
      if (!target) return { error: 'token-expired' };
      if (!file) return { error: 'not-found' };
      // A place that can't be looked at fails the job, with its reason.
      if (await exists(target.path).catch(() => false)) return { error: 'target-exists' };
      if (this.deps.scope() !== scope) return { error: 'not-ready' };

      const { keyId, plainSize } = file;
      const intent: CloudRetrieveIntent = {
        nodeId,
        keyId,
        plainSize,
        targetPath: target.path,
        drive: target.drive,
      };
      const name = windowsPath.basename(target.path);
      const start = await startJob(this.deps, { kind: 'cloud-retrieve', name, intent });
      if ('taskId' in start) scope.targets.delete(token);
      return start;
    },
  );

  readonly startSaveToAssets = singleFlightOfEqual(
    async (request: { nodeId: string; folderId: string | null; name: string }): Promise<CloudTaskStart> => {
      const { assets } = this.deps;
      const { nodeId, folderId } = request;
      const scope = this.deps.scope();
      if (!scope) return { error: 'not-ready' };
      const file = scope.known.get(nodeId);
      if (!file) return { error: 'not-found' };
      const name = request.name.trim();
      const fileName = name + splitCloudName(file.name ?? '').suffix;

      const target = assets.checkImportName({ folderId, name, fileName });
      if (target === 'name-taken') return { error: 'name-taken' };
      if (target === 'folder-missing') return { error: 'not-found' };
      const { keyId, plainSize } = file;
      const room = await assets.spaceForSave(plainSize, cipherSizeOf(plainSize));
      if (room !== 'ok') return { error: room === 'insufficient' ? 'disk-space' : 'space-unknown' };
      if (this.deps.scope() !== scope) return { error: 'not-ready' };
      const intent: CloudSaveIntent = { nodeId, keyId, plainSize, folderId, name, fileName };
      return startJob(this.deps, { kind: 'cloud-save-to-vault', name: fileName, intent });
    },
  );
}
