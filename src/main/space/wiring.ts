/*
 * Connects the space host with the card, the activation checks and the workspace lifecycle, and
 * hands the result to the client as one object. Card events and window focus go into the host,
 * whose questions and orders go out through the functions built in createHost. Changes in the
 * lifecycle come back as a refresh of the host, which then asks anew. Without the card host there
 * is no lifecycle, and the functions fall back to fixed answers.
 */
import { log } from '@corvel/log';
import { type CloseDelay, normalizeDrive, SPACE_STATUS_TOPIC } from '#shared/space';
import type { CardChecks } from '../activation/activation-host';
import type { ClientCard } from '../card/wiring';
import type { ClientContext } from '../context';
import { serialChain } from '../order/serial-chain';
import type { DataArea } from '../recovery/data-area';
import { readCapacity } from '../workspace/drive-probes';
import { rootOf } from '../workspace/layout';
import { workspaceFiles } from '../workspace/stores';
import { applySpaceVolumeLabel } from '../workspace/volume-label';
import { resolveActiveDecryptSession } from '../workspace/volume-port';
import { buildWorkspaceLifecycle, type WorkspaceLifecycle } from '../workspace/workspace-lifecycle';
import { NO_WORKSPACE, workspaceSetup } from '../workspace/workspace-setup';
import type { ClientSpace, MountedSpace } from './client-space';
import { SpaceHost } from './space-host';

/**
 * Not the SpaceContext of space-status.ts, which holds facts about a card's space; this is the
 * slice of client services needed here.
 */
type SpaceContext = Pick<ClientContext, 'desktop' | 'events' | 'env' | 'files'>;

interface SpaceNeighbours {
  card: Pick<ClientCard, 'signals' | 'real' | 'onEvent' | 'readPresence'>;
  /** The activation host of the moment. */
  checks: () => Pick<CardChecks, 'inspect' | 'newPinDue' | 'verifyPinForSpace' | 'checkPcBound'>;
}

/** With what only the composition root and the space's own growth use. */
export interface WiredSpace extends ClientSpace {
  host: SpaceHost;
  /** Null without the card host. */
  lifecycle: WorkspaceLifecycle | null;
  dataArea: DataArea;
  /** Once the card host runs: closes a drive that has outlived an earlier run of the client. */
  start(): void;
  /** The client is ending: no drive opens any more. */
  keepClosed(): void;
  isClosing(): boolean;
  /** What keeps a drive open that nobody may use any more; null for the first moments of its closing. */
  closeDelay(): CloseDelay | null;
  /** While it holds, nobody but the growth that has closed the drive may open it. */
  isUnderMaintenance(): boolean;
}

/** What Windows itself puts into every drive. */
const SYSTEM_FOLDERS = /^(?:\$RECYCLE\.BIN|System Volume Information)$/i;

const note = (line: string) => log.info(`[workspace] ${line}`);

/**
 * Lifecycle and host need each other. The lifecycle is built first and reaches the host through
 * callbacks, while the host gets the lifecycle as an argument.
 */
export function createSpace(context: SpaceContext, neighbours: SpaceNeighbours): WiredSpace {
  const { desktop, env, files } = context;
  const { card } = neighbours;
  note(
    `installDir=${env.installDir} (${process.env.CVL_WORKSPACE_INSTALL_DIR ? 'CVL_WORKSPACE_INSTALL_DIR' : 'default'})`,
  );
  // `host` is initialised only by the next statement, so neither callback that names it may run
  // during the build: onChange would throw there.
  const lifecycle =
    card.real &&
    buildWorkspaceLifecycle({
      getAdapter: () => card.real?.supervisor.getAdapter() ?? null,
      runVolumeOp: serialChain(),
      installDir: env.installDir,
      files: workspaceFiles,
      // Not awaited, so an opening doesn't wait for the label.
      onOpened: (letter) => void applySpaceVolumeLabel(letter, { log: note }),
      onChange: () => host.refresh(),
      log: note,
    });
  // The arrow delays the lookup of closeLogged, which is defined further down; the host must not
  // close a drive from within its constructor.
  const host = createHost(context, neighbours, lifecycle, () => void closeLogged());

  const mounted: MountedSpace = {
    drive: () => lifecycle?.drive.standing() ?? null,
    // Refreshes the host twice: once when the drive's use has ended, once when the closing has
    // settled, even if it failed. A failure still reaches the caller.
    close: async () => {
      const closing = lifecycle?.onRemoved();
      // Its use has ended already. Not at once: the caller may have more to tell the host, such as sleep.
      queueMicrotask(() => host.refresh());
      await closing?.finally(() => host.refresh());
    },
  };
  // For callers that don't await the closing: a failure ends in the log instead of as an unhandled
  // rejection.
  const closeLogged = () =>
    mounted.close().catch((error) => log.error('[workspace] the close failed', error));

  card.onEvent((event) => host.applyCardEvent(event));
  desktop.windows.onFocus(() => host.refresh());

  const verifiedSerial = () => {
    const access = host.cardAccess();
    return access.kind === 'verified' ? access.serial : null;
  };

  /** The card whose drive had nothing in it when it was closed to make way for another. */
  let emptiedFor: string | null = null;
  // Says true only when the listing proves it. An empty listing or just '$RECYCLE.BIN' counts as
  // empty, while 'a.txt' beside it doesn't. An uncertain location, another card or a failed
  // listing gives false.
  const hasEmptyDrive = async (serial: string) => {
    const drive = host.location();
    if (drive === null || drive === 'uncertain' || verifiedSerial() !== serial) return false;
    const names = await files.readdir(rootOf(drive)).catch(() => null);
    return names?.every((name) => SYSTEM_FOLDERS.test(name)) ?? false;
  };

  return {
    host,
    lifecycle,
    mounted,
    setup: lifecycle ? workspaceSetup(lifecycle, () => host.refresh()) : NO_WORKSPACE,
    verifiedSerial,
    spaceMount: () => host.location(),
    // Tells whether a path lies on the letter meant for the verified card's space while the host
    // doesn't place the space there. With target 'M:' and location null, 'm:\a.txt' gives true;
    // with location 'M:' it gives false. An 'uncertain' location also counts as not there. Only
    // the path is upper-cased here, so the comparison relies on the form normalizeDrive returns.
    isOnClosedDrive: (path) => {
      const serial = verifiedSerial();
      const letter = serial !== null && lifecycle?.spaceTarget(serial)?.driveLetter;
      if (!letter) return false;
      const drive = normalizeDrive(letter);
      return path.toUpperCase().startsWith(drive) && host.location() !== drive;
    },
    start: () => void closeLogged(),
    keepClosed: () => lifecycle?.drive.refuseOpenings(),
    isClosing: () => lifecycle?.drive.isClosing() ?? false,
    closeDelay: () => lifecycle?.drive.overdue() ?? null,
    isUnderMaintenance: () => lifecycle?.drive.isUnderMaintenance() ?? false,
    dataArea: {
      // 'none' means neither a registered space nor an unregistered file; 'incomplete' means that
      // it couldn't be settled.
      async verifyRecovery() {
        const serial = verifiedSerial();
        if (serial === null) return 'incomplete';
        if (!lifecycle?.hasSpace(serial))
          return lifecycle?.hasUnregisteredSpaceFile(serial) ? 'incomplete' : 'none';
        // The outcome of opening isn't read; the location asked for next decides.
        if (lifecycle.drive.usable() === null) await host.open({ explorer: false });
        const drive = host.location();
        if (drive === null || drive === 'uncertain') return 'incomplete';
        // The names don't matter, only that the drive can be listed. A failure rejects instead of
        // giving 'incomplete'.
        await files.readdir(rootOf(drive));
        return 'ok';
      },
      // Without a lifecycle the answer is true, the cautious one. emptiedFor stands in for the
      // listing while the drive is closed and can't be looked into.
      isInUse: async (serial) =>
        (lifecycle?.isInUse(serial) ?? true) && emptiedFor !== serial && !(await hasEmptyDrive(serial)),
      async whileClosed(move, cards) {
        if (!lifecycle || !cards) return move();
        // Must come before handOver, since a closed drive can no longer be listed.
        emptiedFor = (await hasEmptyDrive(cards.to)) ? cards.to : null;
        try {
          await lifecycle.handOver(cards, move);
        } finally {
          // Reset even after a failed move, because the note holds only for this one closing.
          emptiedFor = null;
          host.refresh();
        }
      },
    },
  };
}

function createHost(
  { desktop, events, files }: SpaceContext,
  { card: { signals, real, readPresence }, checks }: SpaceNeighbours,
  lifecycle: WorkspaceLifecycle | null,
  closeDrive: () => void,
): SpaceHost {
  return new SpaceHost({
    presence: () => signals.presenceView(),
    publish: (status) => events.publish(SPACE_STATUS_TOPIC, status),
    resyncPresence: () => real?.source.resync(),
    // checks() is called on each use, here and below, so that a replaced activation host is never
    // held on to.
    inspect: () => checks().inspect(),
    newPinDue: (serial) => checks().newPinDue(serial),
    verifyPin: (serial, pin) => checks().verifyPinForSpace(serial, pin),
    checkPcBound: (serial) => checks().checkPcBound(serial),
    hasSpace: (serial) => lifecycle?.hasSpace(serial) ?? false,
    hasUnregisteredSpaceFile: (serial) => lifecycle?.hasUnregisteredSpaceFile(serial) ?? false,
    mountedDrive: () => lifecycle?.drive.usable() ?? null,
    isDriveLost: () => lifecycle?.drive.isLost() ?? false,
    closeDrive,
    // The inner `?? null` matters: without a lifecycle the value is undefined, which would
    // otherwise pass as readable.
    isDriveReadable: () => (lifecycle?.drive.readable() ?? null) !== null,
    isClosing: () => lifecycle?.drive.isClosing() ?? false,
    closeDelay: () => lifecycle?.drive.overdue() ?? null,
    // Without a lifecycle this is a fresh signal that nobody can abort, so a listener just never
    // hears of a closing.
    nextClose: () => lifecycle?.drive.nextClose() ?? new AbortController().signal,
    async sessionActive() {
      const adapter = real?.supervisor.getAdapter();
      if (!real || !adapter) return false;
      return (await real.gate.run(() => resolveActiveDecryptSession(adapter))).active;
    },
    // Reduces the lifecycle's result to what the host tells apart. 'no-active-mounted' with reason
    // 'disk-full' gives 'disk-full'; other failures, and a missing lifecycle, give 'failed'.
    async mountSpace(serial) {
      const result = await lifecycle?.restore(serial);
      if (result?.kind === 'restored') return { kind: 'mounted', drive: result.driveLetter };
      // Pulled out, the card ends an opening before anybody knows that it has gone.
      await readPresence();
      if (result) note(`not opened · ${result.kind}${'reason' in result ? ` ${result.reason}` : ''}`);
      const isDiskFull = result?.kind === 'no-active-mounted' && result.reason === 'disk-full';
      return { kind: isDiskFull ? 'disk-full' : 'failed' };
    },
    readCapacity: (drive) => readCapacity(drive, files),
    openExplorer: async (drive) => (await desktop.shell.openPath(rootOf(drive))) === '',
  });
}
