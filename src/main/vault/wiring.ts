/*
 * Builds the parts of the vault, ties them to card access and the task center, and returns them as
 * one object. The host comes first, because the others reach the open library through it. Requests
 * and jobs share state inside these objects, so the instance that submits a job must also be the
 * one whose executor is registered. A change of card access makes the host refresh, which may open
 * a library through `openWithKeys` with a new key ring.
 */
import type { Desktop } from '@corvel/desktop';
import { log } from '@corvel/log';
import { windowsFiles } from '@corvel/windows-files';
import { VAULT_STATUS_TOPIC, type VaultStatus } from '#shared/vault';
import type { ClientCard } from '../card/wiring';
import { cardFolder } from '../card-scope';
import type { ClientContext } from '../context';
import type { GmKeyring } from '../gm/key-service';
import type { Keyrings } from '../gm/wiring';
import type { DataArea } from '../recovery/data-area';
import type { ClientSpace, SpacePort } from '../space/client-space';
import type { TaskCenter } from '../task/task-executor';
import { errorCode } from '../user-files/file-errors';
import { Admission } from './admission';
import { VaultBrowser } from './browser';
import { COPY_KINDS, copyExecutor } from './copy-job';
import { VaultExporter } from './exporter';
import { VaultImporter } from './importer';
import { isUsed, openLibrary } from './library/open-library';
import { vaultLayout } from './library/schema';
import { VaultOrganizer } from './organizer';
import { PickedSources } from './picked-sources';
import { VaultPreviews } from './previews';
import { VaultReplacer } from './replacer';
import { vaultAssets } from './vault-assets';
import type { VaultAssetsPort } from './vault-assets-port';
import { VaultHost, type VaultLibraryHandle } from './vault-host';
import { VaultWorkCopies } from './work-copies';

export interface VaultContext extends Pick<ClientContext, 'pickers'> {
  events: { publish(topic: typeof VAULT_STATUS_TOPIC, status: VaultStatus): unknown };
  env: Pick<ClientContext['env'], 'installDir'>;
  desktop: {
    app: Pick<Desktop['app'], 'documentsDir'>;
    shell: Pick<Desktop['shell'], 'openPath' | 'showInFolder'>;
  };
}

export interface VaultDeps {
  card: Pick<ClientCard, 'readPresence'>;
  keyrings: Pick<Keyrings, 'create'>;
  space: Pick<ClientSpace, 'spaceMount' | 'isOnClosedDrive'> & {
    host: Pick<SpacePort, 'cardAccess'> & { onAccessChange(listener: () => void): unknown };
  };
  tasks: Omit<TaskCenter, 'view'>;
  /** In place of the volume's own figure. */
  freeBytesOf?: (folder: string) => Promise<number>;
  /** In place of 16 MiB. */
  encryptCheckpointBytes?: number;
}

/** The vault by subject, as its handlers call it, and what other areas have of it. */
export interface ClientVault {
  host: VaultHost;
  browser: VaultBrowser;
  organizer: VaultOrganizer;
  previews: VaultPreviews;
  sources: PickedSources;
  importer: VaultImporter;
  replacer: VaultReplacer;
  exporter: VaultExporter;
  workCopies: VaultWorkCopies;
  /** For the cloud space and the conversations. */
  assets: VaultAssetsPort;
  /** For the move to a replacement card. */
  dataArea: Required<DataArea>;
  /** What unfinished imports and replacements will still write to the installation's volume. */
  reservedBytes(): Promise<number>;
}

/** The vault, following card access, with its jobs registered. */
export function createVault(
  { events, env, pickers, desktop }: VaultContext,
  { card, keyrings, space, tasks, encryptCheckpointBytes, freeBytesOf = volumeFreeBytes }: VaultDeps,
): ClientVault {
  // Opening, the intake jobs and the in-use check all derive a card's folder here, so they agree
  // on where its vault lies.
  const layoutOf = (serial: string) => vaultLayout(cardFolder(env.installDir, 'vault', serial));
  const host = new VaultHost({
    access: () => space.host.cardAccess(),
    readPresence: () => card.readPresence(),
    // The ring is created inside the callback, once per opening. A ring made outside would already
    // have been cleared by the first close when the next card's vault opens.
    openLibrary: (serial, isVerified) => openWithKeys(layoutOf(serial).root, keyrings.create(), isVerified),
    publish: (status) => events.publish(VAULT_STATUS_TOPIC, status),
  });
  // The host opens and lets go of vaults in `refresh`, so without this subscription a newly
  // verified card would go unnoticed until something else refreshes it.
  space.host.onAccessChange(() => host.refresh());

  const common = { vault: host, tasks, freeBytesOf, spaceMount: () => space.spaceMount() };
  // One admission serves picked files, intake jobs, streamed imports and `reservedBytes`, so they
  // all get their answers about space from the same place.
  const admission = new Admission(common);
  const { isOnClosedDrive } = space;
  const sources = new PickedSources({ ...common, admission, isOnClosedDrive, pickFile: pickers.pickFile });
  // Importer and replacer get the same `sources` that are returned below, so a token from a picked
  // file is known to both.
  const intake = { ...common, admission, sources, layoutOf, encryptCheckpointBytes };
  const importer = new VaultImporter(intake);
  // The replacements that await a check are remembered in this instance. The organizer asks it
  // through `awaitsCheck`, and its executor clears entries, so there must be no second one.
  const replacer = new VaultReplacer(intake);
  const previews = new VaultPreviews(common);
  const copies = {
    ...common,
    pickSaveTarget: pickers.pickSaveTarget,
    // Read when it is called, not when the vault is wired up.
    documentsDir: () => desktop.app.documentsDir,
    revealPath: (path: string) => desktop.shell.showInFolder(path),
    openPath: (path: string) => desktop.shell.openPath(path),
  };

  // The executor must come from the `previews` returned below: another instance would have no box
  // for the job's token and would cancel it.
  tasks.register(previews.previewExecutor());
  tasks.register(importer.importExecutor());
  tasks.register(replacer.replaceExecutor());
  // Each kind of copy gets an executor of its own, but they all work with the same `copies`, as do
  // the exporter and the working copies.
  for (const kind of COPY_KINDS) tasks.register(copyExecutor(copies, kind));

  return {
    host,
    browser: new VaultBrowser(common),
    organizer: new VaultOrganizer({ vault: host, awaitsCheck: (assetId) => replacer.awaitsCheck(assetId) }),
    previews,
    sources,
    importer,
    replacer,
    exporter: new VaultExporter(copies),
    workCopies: new VaultWorkCopies(copies),
    assets: vaultAssets({ vault: host, admission, checkImport: (opId) => importer.checkImport(opId) }),
    dataArea: {
      verifyRecovery: () => host.verifyRecovery(),
      // The serial is the caller's and needn't be that of the verified card; the answer comes from
      // the folder's layout, not from the open library.
      isInUse: (serial) => isUsed(layoutOf(serial)),
      whileClosed: (move) => host.whileClosed(move),
    },
    reservedBytes: () => admission.reservedBytes(),
  };
}

/** The ring is this opening's own, and ends with it. */
async function openWithKeys(
  root: string,
  ring: GmKeyring,
  mayCreate: () => boolean,
): Promise<VaultLibraryHandle> {
  try {
    const library = await openLibrary(root, ring, { mayCreate });
    // The keys go only after the library has closed, because a last commit may still be ending
    // until then. The clearing itself isn't waited for.
    return { library, close: () => library.close().then(() => void ring.keys.clear()) };
  } catch (error) {
    // No handle reaches the host when opening fails, so nobody else could clear this ring.
    void ring.keys.clear();
    log.warn(`[vault] 打开个人资产库失败 · ${kindOfFailure(error)}`);
    // The same error is thrown on, not a new one, because the host tells a `VaultReadError` from
    // other failures by its class.
    throw error;
  }
}

/**
 * Names a failure for the log by the error's name and its code, or else its reason. The message is
 * left out, so nothing it may quote, such as a path, is logged. A plain `Error` with neither gives
 * "Error:", and a thrown value that is no `Error` gives "unknown".
 */
function kindOfFailure(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown';
  return `${error.name}:${errorCode(error) ?? (error as { reason?: string }).reason ?? ''}`;
}

async function volumeFreeBytes(folder: string): Promise<number> {
  return (await windowsFiles.volumeStats(folder)).freeBytes;
}
