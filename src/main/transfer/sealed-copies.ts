import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { deriveCardScopeId } from '../card-scope';
import type { ServerApiResult } from '../server-api/server-api-client';
import { ifExists } from '../user-files/file-errors';
import { dropTemporary } from '../user-files/temporaries';

export type CopyKind = 'cloud-up' | 'cloud-down' | 'cloud-asset' | 'send' | 'recv-task';

export function copyName(kind: CopyKind, cardSn: string, id: string): string {
  return `${kind}-${deriveCardScopeId(cardSn)}-${id}.c`;
}

/** The ciphertexts on their way to and from the server, under names that tell for whose card they were made. */
export class SealedCopies {
  constructor(
    private readonly folder: string,
    /** Serials of the cards that this one replaced. */
    private readonly predecessors: (cardSn: string) => Promise<ServerApiResult<string[]>>,
  ) {}

  pathOf(kind: CopyKind, cardSn: string, id: string): string {
    return windowsPath.join(this.folder, copyName(kind, cardSn, id));
  }

  /** Deletes those of the cards that this one replaced: only they could read the jobs that needed them. Never fails. */
  async dropReplaced(cardSn: string): Promise<void> {
    try {
      const names = await ifExists(windowsFiles.readdir(this.folder), []);
      const others = names.filter((name) => !name.includes(deriveCardScopeId(cardSn)));
      if (others.length === 0) return;
      const replaced = await this.predecessors(cardSn);
      const scopes = replaced.ok ? replaced.value.map(deriveCardScopeId) : [];
      for (const name of others) {
        if (scopes.some((scope) => name.includes(scope)))
          await dropTemporary(windowsPath.join(this.folder, name));
      }
    } catch (error) {
      log.warn('[transfer] the copies of replaced cards stay for now', error);
    }
  }
}
