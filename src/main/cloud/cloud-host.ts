import type { ServerApiReason } from '@corvel/contract';
import { log } from '@corvel/log';
import type {
  CloudChangeResult,
  CloudItem,
  CloudItemKind,
  CloudListFailure,
  CloudListResult,
  CloudStatus,
} from '#shared/cloud';
import { cloudNameProblem } from '#shared/cloud-names';
import type { AreaCheck } from '#shared/recovery';
import { GmKeyError } from '../gm/key-error';
import { failed } from '../results';
import type { ServerApiResult } from '../server-api/server-api-client';
import { isCardFailure } from '../transfer/outcomes';
import type { CloudClient, SealedName } from './cloud-client';
import type { CloudScope, CurrentScope } from './cloud-scope';

const NAME_ORDER = new Intl.Collator('zh-CN');

export interface CloudHostDeps {
  client: Pick<CloudClient, 'quota' | 'provision' | 'list' | 'createFolder' | 'rename' | 'remove'>;
  scope: CurrentScope;
}

/** The cloud space's status, folders and names. Every call asks the server; none throws but the recovery check. */
export class CloudHost {
  constructor(private readonly deps: CloudHostDeps) {}

  /** Provisions the space of an account that has none yet. */
  async status(): Promise<CloudStatus> {
    const { client } = this.deps;
    const scope = this.deps.scope();
    if (!scope) return { kind: 'no-card' };
    await scope.abandoned.abortAll();
    let read = await client.quota();
    if (read.ok && !read.value.provisioned) {
      const provision = await client.provision();
      if (!provision.ok) {
        if (provision.reason === 'unknown') return { kind: 'provision-unknown' };
        return { kind: provision.reason === 'network' ? 'offline' : 'not-provisioned' };
      }
      read = await client.quota();
    }
    if (!read.ok) return read.reason === 'network' ? { kind: 'offline' } : { kind: 'ready', quota: null };
    if (!read.value.provisioned) return { kind: 'not-provisioned' };
    const { quotaBytes: totalBytes, usedBytes, reservedBytes, availableBytes, maxFileBytes } = read.value;
    return { kind: 'ready', quota: { totalBytes, usedBytes, reservedBytes, availableBytes, maxFileBytes } };
  }

  async list(parentId: string | null): Promise<CloudListResult> {
    const scope = this.deps.scope();
    if (!scope) return { ok: false, reason: 'not-ready' };
    const listing = await this.listWith(scope, parentId).catch(
      (error) => ({ ok: false, reason: failureOfError(error) }) as const,
    );
    return this.deps.scope() === scope ? listing : { ok: false, reason: 'not-ready' };
  }

  createFolder(parentId: string | null, name: string): Promise<CloudChangeResult> {
    return this.changeName(name, 'folder', (sealed) =>
      this.deps.client.createFolder({ parentId, ...sealed }),
    );
  }

  rename(nodeId: string, expectedRev: number, name: string, kind: CloudItemKind): Promise<CloudChangeResult> {
    return this.changeName(name, kind, (sealed) =>
      this.deps.client.rename(nodeId, { expectedRev, ...sealed }),
    );
  }

  remove(nodeId: string, expectedRev: number): Promise<CloudChangeResult> {
    return this.change(() => this.deps.client.remove(nodeId, expectedRev));
  }

  /** Whether a replacement card reads the names at the top. Throws when that can't be told. */
  async verifyRecovery(): Promise<AreaCheck> {
    const status = await this.status();
    if (status.kind === 'not-provisioned') return 'incomplete';
    if (status.kind !== 'ready') throw new Error(status.kind);
    const root = await this.list(null);
    if (!root.ok) throw new Error(root.reason);
    if (root.items.some(({ name }) => name === null)) return 'incomplete';
    return root.items.length === 0 && !status.quota?.usedBytes ? 'none' : 'ok';
  }

  private async listWith(scope: CloudScope, parentId: string | null): Promise<CloudListResult> {
    const nodes = await this.deps.client.list(parentId);
    if (!nodes.ok) return { ok: false, reason: failureOf(nodes.reason) };
    const names = await scope.names.openNames(nodes.value.map(({ nameCipher }) => nameCipher));
    const items = nodes.value.map(({ nodeId, kind, keyId, plainSize, updatedAt, rev }, at): CloudItem => {
      const name = names[at] ?? null;
      const size = kind === 'file' ? plainSize : null;
      if (keyId && size !== null) scope.known.set(nodeId, { nodeId, keyId, plainSize: size, name });
      return { id: nodeId, kind, name, size, updatedAt, rev };
    });
    return { ok: true, items: items.sort(inListOrder) };
  }

  private async changeName(
    name: string,
    kind: CloudItemKind,
    send: (sealed: SealedName) => Promise<ServerApiResult<unknown>>,
  ): Promise<CloudChangeResult> {
    const problem = cloudNameProblem(name, kind);
    if (problem) return failed(problem);
    return this.change(async (scope) => {
      const sealed = await scope.names.sealName(name);
      // Another account could never read a name under this one's key.
      if (this.deps.scope() !== scope) throw new GmKeyError('card');
      return send(sealed);
    });
  }

  private async change(
    send: (scope: CloudScope) => Promise<ServerApiResult<unknown>>,
  ): Promise<CloudChangeResult> {
    const scope = this.deps.scope();
    if (!scope) return failed('not-ready');
    try {
      const answer = await send(scope);
      if (answer.ok) return { state: 'done' };
      switch (answer.reason) {
        case 'unknown':
          return { state: 'unknown' };
        case 'name-taken':
        case 'stale':
        case 'folder-not-empty':
          return failed(answer.reason);
        default:
          return failed(failureOf(answer.reason));
      }
    } catch (error) {
      return failed(failureOfError(error));
    }
  }
}

function failureOf(reason: ServerApiReason): CloudListFailure {
  if (reason === 'network') return 'offline';
  return reason === 'not-found' ? reason : 'failed';
}

function failureOfError(error: unknown): CloudListFailure {
  log.warn('[cloud] names could not be sealed or opened', error);
  if (isCardFailure(error)) return 'not-ready';
  return error instanceof GmKeyError && error.reason === 'network' ? 'offline' : 'failed';
}

function inListOrder(a: CloudItem, b: CloudItem): number {
  if (a.kind !== b.kind) return a.kind === 'folder' ? -1 : 1;
  return NAME_ORDER.compare(a.name ?? '', b.name ?? '');
}
