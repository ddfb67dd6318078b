/*
 * Carries one update from check to download to launch, and publishes a full state through
 * `onState` at each change. The phase decides what is allowed: `download` and `install` return the
 * current state unchanged when it doesn't fit. Checks may overlap with each other and with a
 * download, so `check` looks at the phase again after its waits and drops an answer that came too
 * late. The offer of the last successful check supplies the version, size and digest for the later
 * steps.
 */
import { type AppUpdateInfo, isNewerVersion } from '@corvel/contract';
import { log } from '@corvel/log';
import type { UpdateErrorCode, UpdatePhase, UpdateState } from '#shared/update';
import { UpdateClient, type UpdateClientOptions } from './update-client';
import { type DownloadResult, downloadResumable } from './update-downloader';
import { UpdateFolder } from './update-folder';
import { INSTALLER_CHANGED, spawnInstaller } from './update-installer';

export const DAY_MS = 24 * 60 * 60 * 1000;
/** By then a launched installer has closed the client. */
export const INSTALL_LAUNCH_WATCHDOG_MS = 30_000;

export interface UpdateServiceOptions extends UpdateClientOptions {
  artifactDir: string;
  onState(state: UpdateState): void;
  download?: typeof downloadResumable;
  launch?: typeof spawnInstaller;
  /** Milliseconds since 1970. */
  now?(): number;
}

/** The user has taken the offer up: no check is made, and no late answer to one counts. */
const COMMITTED: readonly UpdatePhase[] = ['downloading', 'ready', 'installing'];

/** Looks for a newer release by itself; downloads and installs it when the user says so. Nothing here throws. */
export class UpdateService {
  private readonly client: UpdateClient;
  private readonly folder: UpdateFolder;
  /**
   * Replaced as a whole by `enter`, so an error never outlives the phase it belongs to.
   */
  private standing: Pick<UpdateState, 'phase' | 'errorCode' | 'failedDuring'> = { phase: 'idle' };
  /**
   * Survives a failed check; only a successful one replaces or clears it.
   */
  private offer: AppUpdateInfo | null = null;
  private downloadedBytes = 0;
  private lastCheckedAt: number | undefined;
  private daily: NodeJS.Timeout | undefined;

  constructor(private readonly options: UpdateServiceOptions) {
    this.client = new UpdateClient(options);
    this.folder = new UpdateFolder(options.artifactDir);
  }

  /**
   * Fields without a value are left out rather than set to undefined. With no offer, `mandatory`
   * is false and `totalBytes` is 0.
   */
  getState(): UpdateState {
    const { offer, lastCheckedAt } = this;
    const { phase, errorCode, failedDuring } = this.standing;
    return {
      phase,
      currentVersion: this.options.currentVersion,
      ...(offer && { latestVersion: offer.version }),
      mandatory: offer?.mandatory ?? false,
      downloadedBytes: this.downloadedBytes,
      totalBytes: offer?.size ?? 0,
      ...(offer?.releaseNotes && { releaseNotes: offer.releaseNotes }),
      ...(errorCode && { errorCode }),
      ...(lastCheckedAt !== undefined && { lastCheckedAt }),
      ...(failedDuring && { failedDuring }),
    };
  }

  /** Checks now and every day. Settles after the first check. */
  async start(): Promise<void> {
    const { serverUrl, currentVersion } = this.options;
    if (serverUrl !== '') {
      // Unreferenced, so the timer alone doesn't keep the process running.
      this.daily = setInterval(() => void this.check(), DAY_MS).unref();
      // Goes by the running version: under 1.0.0 it deletes files of 1.0.0 and 0.9.0 and keeps a
      // partial 1.2.0 to be resumed.
      void this.folder.remove(({ version }) => !isNewerVersion(currentVersion, version));
      const stored = await this.folder.lastCheck();
      // A check that finished during the read has set a later time, which must win over the stored
      // one.
      this.lastCheckedAt ??= stored;
    }
    await this.check();
  }

  /**
   * Ends only the daily checks; a running check or download goes on.
   */
  stop(): void {
    clearInterval(this.daily);
  }

  async check(): Promise<UpdateState> {
    if (this.options.serverUrl === '') return this.enter('up-to-date');
    if (this.isCommitted()) return this.getState();
    this.enter('checking');
    const answer = await this.client.check();
    // The user may have started the download while the request was out.
    if (this.isCommitted()) return this.getState();
    if (!answer.ok) return this.enter('error', answer.code, 'check');

    const { offer } = answer;
    // Set only after an answer that succeeded, so `lastCheckedAt` doesn't move on a failure.
    this.lastCheckedAt = this.options.now?.() ?? Date.now();
    await this.folder.noteCheck(this.lastCheckedAt);
    const isHere = offer !== null && (await this.folder.holds(offer));
    // Writing the time and hashing the installer take a while too. Without this look, a download
    // begun meanwhile would lose its offer and its progress.
    if (this.isCommitted()) return this.getState();
    this.offer = offer;
    this.downloadedBytes = isHere ? offer.size : 0;
    if (!offer) return this.enter('up-to-date');
    return this.enter(isHere ? 'ready' : 'available');
  }

  download(): UpdateState {
    const { phase, failedDuring } = this.standing;
    // The second case allows a retry after a failed download, and after an installer that was
    // found altered. An error from a check or a launch doesn't qualify.
    if (this.offer && (phase === 'available' || failedDuring === 'download'))
      void this.runDownload(this.offer);
    return this.getState();
  }

  install(): UpdateState {
    const { offer } = this;
    if (!offer || this.standing.phase !== 'ready') return this.getState();
    const { launch = spawnInstaller } = this.options;
    // Entered before the launch, so that no hook can be overwritten by it and a second call is
    // turned away.
    this.enter('installing');
    const hasStarted = launch(
      { path: this.folder.installerPath(offer.version), sha512: offer.sha512 },
      {
        launched: () => this.onLaunched(offer),
        failed: (exitCode) => void this.onLaunchFailed(offer, exitCode),
      },
    );
    // In this state neither `install` nor `download` does anything; the next check finds the
    // installer on disk and leads back to `ready`.
    return hasStarted ? this.getState() : this.enter('error', 'UPDATE_INSTALLER_SPAWN_FAILED', 'install');
  }

  private async runDownload(offer: AppUpdateInfo): Promise<void> {
    const { download = downloadResumable } = this.options;
    this.enter('downloading');
    this.client.report(offer.version, 'started');
    const result = await download({
      url: offer.downloadUrl,
      destPath: this.folder.installerPath(offer.version),
      expectedSize: offer.size,
      expectedSha512: offer.sha512,
      // Publishes without `enter`, because the phase stays the same.
      onProgress: ({ downloadedBytes }) => {
        this.downloadedBytes = downloadedBytes;
        this.options.onState(this.getState());
      },
    }).catch((error: unknown): DownloadResult => {
      log.warn('[update] the download could not be stored', error);
      return { ok: false, code: 'UPDATE_DOWNLOAD_FAILED' };
    });
    if (!result.ok) {
      this.enter('error', result.code, 'download');
      this.client.report(
        offer.version,
        'failed',
        result.detail ? `${result.code} ${result.detail}` : result.code,
      );
      return;
    }
    // Finished before `ready` is published, so by then other versions and partials have been
    // cleared as far as the disk allows.
    await this.folder.remove(({ version, isPartial }) => isPartial || version !== offer.version);
    this.downloadedBytes = offer.size;
    this.enter('ready');
    this.client.report(offer.version, 'completed');
  }

  private onLaunched(offer: AppUpdateInfo): void {
    this.client.report(offer.version, 'installed');
    // A successful install ends this process before the timer fires. If it does fire, the client
    // is still running, and the user gets the installer offered again.
    setTimeout(() => {
      if (this.standing.phase !== 'installing') return;
      this.client.report(offer.version, 'failed', 'install-launch-timeout');
      this.enter('ready', 'UPDATE_INSTALL_LAUNCH_TIMEOUT');
    }, INSTALL_LAUNCH_WATCHDOG_MS).unref();
  }

  private async onLaunchFailed(offer: AppUpdateInfo, exitCode: number | null): Promise<void> {
    this.client.report(offer.version, 'failed', `install-not-launched code=${exitCode ?? 'error'}`);
    // With another code, such as 1 for an error in the script or null for no script host, the
    // installer stays and can be launched again.
    if (exitCode !== INSTALLER_CHANGED) {
      this.enter('ready', 'UPDATE_INSTALL_NOT_LAUNCHED');
      return;
    }
    await this.folder.remove(({ version }) => version === offer.version);
    this.downloadedBytes = 0;
    // Recorded as a download failure although it surfaced during the install: that is what lets
    // `download` fetch the file anew.
    this.enter('error', 'UPDATE_CHECKSUM_MISMATCH', 'download');
  }

  private isCommitted(): boolean {
    return COMMITTED.includes(this.standing.phase);
  }

  /**
   * Leaving out the error arguments clears the previous error.
   */
  private enter(
    phase: UpdatePhase,
    errorCode?: UpdateErrorCode,
    failedDuring?: UpdateState['failedDuring'],
  ): UpdateState {
    this.standing = { phase, errorCode, failedDuring };
    const state = this.getState();
    this.options.onState(state);
    return state;
  }
}
