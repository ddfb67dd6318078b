import {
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
import { FsMetaSidecarStore, realWorkspaceFilePort, rebasingRegistry, type WorkspaceFiles } from './stores';

/** One card's folder in the space area, with its records. */
export class CardSpace {
  readonly client: WorkspaceLifecycleClient;
  private readonly registry: RegistryStore;
  private readonly sidecars: MetaSidecarStore;
  private readonly deleteRunner: DeleteTransactionRunner;

  constructor(
    readonly serial: string,
    clientDeps: WorkspaceClientDeps,
    files: WorkspaceFiles,
  ) {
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

  /** Of whatever card the registry names. A write of it that was cut off is finished first. */
  partitions(): PartitionMeta[] {
    const read = () => readSnapshot(this.registry, this.sidecars);
    const { arbitration, snapshot } = read();
    const mended = arbitration.layer === '3' && finishCutOffWrite(this.registry, this.sidecars, this.serial);
    return (mended ? read().snapshot : snapshot)?.partitions ?? [];
  }

  /** This card's, in any state. */
  registered(): PartitionMeta | undefined {
    return this.partitions().find(({ cardSerial }) => cardSerial === this.serial);
  }

  /** The same, unless its build ended before the driver had formatted it: nothing was ever put into that one. */
  space(): PartitionMeta | undefined {
    const partition = this.registered();
    return partition?.state === 'unformatted' ? undefined : partition;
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
}
