import {
  changeOwner,
  type DeleteOutcome,
  DeleteTransactionRunner,
  finishCutOffWrite,
  type MetaSidecarStore,
  type PartitionMeta,
  type RegistryStore,
  readSnapshot,
  type WorkspaceClientDeps,
  WorkspaceLifecycleClient,
} from '@corvel/client-workflows';
import { windowsPath } from '@corvel/windows-files';
import {
  atomicWriteJson,
  FsMetaSidecarStore,
  readRecord,
  realWorkspaceFilePort,
  rebasingRegistry,
  type WorkspaceFiles,
} from './stores';

/** Names two cards, `from` and `to`. It counts only in the folder of the second, where one rename has brought it. */
const HANDOVER_FILE = 'handover.json';

/** Whether the driver is known to have formatted it: nothing was ever put into one that it hasn't. */
export const isFormatted = ({ state }: PartitionMeta): boolean =>
  state !== 'unformatted' && state !== 'format-uncertain';

/** One card's folder in the space area, with its records. */
export class CardSpace {
  readonly client: WorkspaceLifecycleClient;
  private readonly registry: RegistryStore;
  private readonly sidecars: MetaSidecarStore;
  private readonly deleteRunner: DeleteTransactionRunner;
  private readonly handoverPath: string;

  constructor(
    readonly serial: string,
    clientDeps: WorkspaceClientDeps,
    private readonly files: WorkspaceFiles,
  ) {
    this.handoverPath = windowsPath.join(clientDeps.installDir, HANDOVER_FILE);
    const registry = rebasingRegistry(clientDeps.installDir, files);
    const sidecars = new FsMetaSidecarStore(files);
    this.registry = registry;
    this.sidecars = sidecars;
    this.client = new WorkspaceLifecycleClient(clientDeps, registry, sidecars);
    this.deleteRunner = new DeleteTransactionRunner({
      registry,
      sidecars,
      files: realWorkspaceFilePort(files),
      deleterPid: process.pid,
    });
  }

  /** Whoever has the folder after `move`, this card or the other, has the space. Without one it does no harm. */
  async handOver(to: string, move: () => Promise<void>): Promise<void> {
    atomicWriteJson(this.handoverPath, { from: this.serial, to }, this.files);
    try {
      await move();
    } finally {
      this.files.remove(this.handoverPath);
    }
  }

  /** Of whatever card the registry names. A handover and a write that were cut off are finished first. */
  partitions(): PartitionMeta[] {
    this.finishHandover();
    const read = () => readSnapshot(this.registry, this.sidecars);
    const { arbitration, snapshot } = read();
    const mended = arbitration.layer === '3' && finishCutOffWrite(this.registry, this.sidecars, this.serial);
    return (mended ? read().snapshot : snapshot)?.partitions ?? [];
  }

  /** This card's, in any state. */
  registered(): PartitionMeta | undefined {
    return this.partitions().find(({ cardSerial }) => cardSerial === this.serial);
  }

  /** The same, once it is formatted. */
  space(): PartitionMeta | undefined {
    const partition = this.registered();
    return partition && isFormatted(partition) ? partition : undefined;
  }

  /** With its files, once it is dismounted. Throws unless it is gone; `tell` hears the outcome before that. */
  delete(partitionId: string, tell: (outcome: DeleteOutcome) => void): void {
    const outcome = this.deleteRunner.runDelete(partitionId);
    tell(outcome);
    if (outcome.kind === 'deleted' || outcome.kind === 'resumed-deleted') return;
    throw new Error(
      `delete not completed: ${outcome.kind} ${outcome.kind === 'blocked' ? outcome.reason : ''}`,
    );
  }

  private finishHandover(): void {
    const handover = readRecord(this.handoverPath, this.files);
    if (typeof handover === 'string' || handover.to !== this.serial) return;
    try {
      const cards = { from: String(handover.from), to: this.serial };
      if (changeOwner(this.registry, this.sidecars, cards)) this.files.remove(this.handoverPath);
    } catch {
      // A full disk, say: the next look at the space tries again.
    }
  }
}
