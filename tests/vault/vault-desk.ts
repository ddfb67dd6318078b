import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mapDrive, toNative, toWindows } from '@corvel/windows-files';
import type { CardAccess } from '#shared/space';
import type { TaskView } from '#shared/tasks';
import type { AssetWire, VaultStatus } from '#shared/vault';
import type { GmKeyring } from '../../src/main/gm/key-service';
import { type MemoryTasks, memoryTasks } from '../../src/main/task/memory-tasks';
import type { TaskService } from '../../src/main/task/task-service';
import type { SpaceLocation } from '../../src/main/user-files/import-source';
import { type ClientVault, createVault } from '../../src/main/vault/wiring';
import type { Encryption } from '../crypto/encryption';
import { hearSteps } from '../tasks/surroundings';
import { filesIn } from './shelf';

export const VERIFIED: CardAccess = { kind: 'verified', serial: 'card' };
export const NO_CARD: CardAccess = { kind: 'blocked', status: { kind: 'no-card' } };

/** The whole vault over a real card and service, with the rest of the client as fields that a test sets. */
export class VaultDesk {
  readonly vault: ClientVault;
  /** Native paths: the user's files, and what stands behind "M:". */
  readonly home: string;
  readonly drive: string;
  readonly published: VaultStatus[] = [];
  readonly rings: GmKeyring[] = [];
  /** What the shell was given to open or to show. */
  readonly shown: string[] = [];
  mount: SpaceLocation = 'M:';
  freeBytes: number | Error = 2 ** 40;
  /** What the user chooses in the next dialog. */
  chosen: string | null = null;
  openAnswer = '';
  /** Is told each job's progress before the job goes on. */
  onProgress: (jobId: string, done: number) => unknown = () => undefined;
  private access: CardAccess = NO_CARD;
  private readonly folder: string;

  private constructor(
    encryption: Encryption,
    readonly tasks: TaskService,
    readonly jobList: Pick<MemoryTasks, 'scope' | 'store'>,
  ) {
    this.folder = toNative(encryption.path(randomUUID()));
    this.home = join(this.folder, 'home');
    this.drive = join(this.folder, 'drive');
    for (const folder of [this.home, this.drive]) mkdirSync(folder, { recursive: true });
    mapDrive('M', this.drive);

    hearSteps(tasks, (id, _stage, done) => this.onProgress(id, done));
    const show = (path: string) => void this.shown.push(path);
    const choose = async () => this.chosen;
    this.vault = createVault(
      {
        env: { installDir: toWindows(this.folder) },
        events: { publish: (_topic, status) => this.published.push(status) },
        pickers: { pickFile: choose, pickSaveTarget: choose },
        desktop: {
          app: { documentsDir: toWindows(this.home) },
          shell: { showInFolder: show, openPath: async (path) => show(path) ?? this.openAnswer },
        },
      },
      {
        card: encryption.watched.clientCard,
        keyrings: { create: () => this.rings[this.rings.push(encryption.keyrings.create()) - 1]! },
        tasks,
        space: {
          spaceMount: () => this.mount,
          isOnClosedDrive: (path) => path.startsWith('M:') && this.mount !== 'M:',
          host: { cardAccess: () => this.access, onAccessChange: () => {} },
        },
        freeBytesOf: async () =>
          this.freeBytes instanceof Error ? Promise.reject(this.freeBytes) : this.freeBytes,
        encryptCheckpointBytes: 2 ** 20,
      },
    );
  }

  /** Without a card so far. Drive letters are those of `CVL_DRIVES`. */
  static async start(encryption: Encryption): Promise<VaultDesk> {
    const { service, ...jobList } = await memoryTasks();
    return new VaultDesk(encryption, service, jobList);
  }

  setAccess(access: CardAccess): void {
    this.access = access;
    this.vault.host.refresh();
  }

  open(): Promise<VaultStatus> {
    this.setAccess(VERIFIED);
    return this.vault.host.recheck();
  }

  /** Windows path of a file in the user's home; written when there are bytes. */
  file(name: string, bytes?: Uint8Array | string): string {
    if (bytes !== undefined) writeFileSync(join(this.home, name), bytes);
    return toWindows(join(this.home, name));
  }

  /** Gives the token. */
  async pick(name: string, bytes: Uint8Array | string = name): Promise<string> {
    this.chosen = this.file(name, bytes);
    const pick = await this.vault.sources.pickSource();
    if (pick.state !== 'picked') throw new Error(`not picked: ${JSON.stringify(pick)}`);
    return pick.token;
  }

  /** By a stream, so that it takes no job and leaves no file. */
  async add(fileName: string, bytes: Uint8Array = Buffer.from(fileName), name?: string): Promise<AssetWire> {
    const request = {
      fileName,
      name: name ?? fileName.replace(/\.\w+$/, ''),
      folderId: null,
      size: bytes.length,
    };
    const result = await this.vault.assets.importStreamed(request, (onChunk) =>
      onChunk(bytes).then(() => ({ ok: true })),
    );
    if (result.state !== 'completed') throw new Error(`not imported: ${JSON.stringify(result)}`);
    return result.asset;
  }

  jobs(): readonly TaskView[] {
    const snapshot = this.tasks.snapshot();
    return snapshot.kind === 'ready' ? snapshot.tasks : [];
  }

  /** Native paths of the vault's files whose path holds that text. */
  vaultFiles(part: string): string[] {
    const area = join(this.folder, 'vault');
    return filesIn(area)
      .filter((path) => path.includes(part))
      .map((path) => join(area, path));
  }
}
