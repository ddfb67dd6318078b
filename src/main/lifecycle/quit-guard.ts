import type { Cancellable, DesktopApp, DesktopDialogs } from '@corvel/desktop';
import { lookup } from '@corvel/i18n';
import { log } from '@corvel/log';
import type { CloseDelay } from '#shared/space';
import type { MountedSpace } from '../space/client-space';
import { ClosingNotice, tellStillOpen } from './closing-notice';
import { GRACEFUL_QUIT } from './main-window';

export interface QuitGuardDeps {
  dialogs: Pick<DesktopDialogs, 'message'>;
  space: MountedSpace;
  /** From now on no opening begins or goes on: its drive would outlive the client. */
  keepSpaceClosed: () => void;
  /** Whether the driver is still closing a drive whose root may be gone: no reason to ask, but one to wait. */
  isClosingSpace: () => boolean;
  /** What keeps a drive open that was to be closed. */
  closeDelay: () => CloseDelay | null;
  /** Jobs that are queued or active. */
  pendingJobs: () => number;
  /** Whether the list of jobs is being written: no reason to ask, but one to wait. */
  isSavingJobs: () => boolean;
  /** Brings the running jobs to a point from which they can go on later; takes a few seconds at most. */
  suspendJobs: () => Promise<void>;
  /** Asked to quit, it raises "before quit" again. */
  app: Pick<DesktopApp, 'quit' | 'holdSecondStarts'>;
}

const QUIT_BUTTON = 1;
/**
 * A driver that refuses to close the drive is asked again for so long. After that the next start closes it. A close that
 * is under way is waited for, however long it takes.
 */
const CLOSE_LIMIT_MS = 10_000;
const LOOK_MS = 100;

/**
 * Keeps the user from quitting by accident, and the client from ending before its jobs are suspended and the
 * space is closed. The question does not block: what asked is refused at once, and asked again after a yes.
 */
export class QuitGuard {
  private quitConfirmed = false;
  private tearingDown = false;
  private tornDown = false;
  /** The answer to come, while the question is shown. */
  private question: Promise<boolean> | null = null;
  /** Whoever said yes is there to read what has become of it. */
  private isAttended = false;
  /** Ends what is asked or told: nobody is there, or it has become pointless. */
  private readonly messages = new AbortController();

  constructor(private readonly deps: QuitGuardDeps) {}

  /** From now on nothing asks any more. */
  stopAsking(): void {
    this.quitConfirmed = true;
  }

  /** Nor does anything wait for anybody. */
  confirm(): void {
    this.stopAsking();
    this.isAttended = false;
    this.messages.abort();
  }

  /** Whether a drive stays open, readable to all, if the client ends without closing it. */
  leavesDriveOpen(): boolean {
    return this.deps.space.drive() !== null || this.deps.isClosingSpace();
  }

  /** Whether a window may close now; `close` closes it again once the user has agreed. */
  allowsClose(close: () => void): boolean {
    if (this.quitConfirmed || !this.quitNeedsConfirm()) return true;
    this.ask(close);
    return false;
  }

  /** For what will end the client without asking. A yes counts for that alone: any other quit asks again. */
  async allowsQuit(): Promise<boolean> {
    return !this.quitNeedsConfirm() || this.answer();
  }

  onBeforeQuit(event: Cancellable): void {
    if (this.tornDown) return;
    if (this.tearingDown) {
      // Ending now would leave the drive open and the jobs' progress unsaved.
      event.cancel();
      return;
    }
    const needsConfirm = this.quitNeedsConfirm();
    if (!needsConfirm && !this.deps.isSavingJobs() && !this.deps.isClosingSpace()) {
      // The windows take a moment to go, and nothing may hold them back any more.
      this.quitConfirmed = true;
      this.deps.keepSpaceClosed();
      return;
    }
    event.cancel();
    if (this.quitConfirmed || !needsConfirm) void this.tearDown();
    else this.ask(() => this.deps.app.quit());
  }

  private quitNeedsConfirm(): boolean {
    return this.deps.space.drive() !== null || this.deps.pendingJobs() > 0;
  }

  private ask(proceed: () => void): void {
    void this.answer().then((yes) => {
      if (!yes) return;
      this.isAttended ||= !this.quitConfirmed;
      this.quitConfirmed = true;
      proceed();
    });
  }

  private answer(): Promise<boolean> {
    this.question ??= this.confirmQuit()
      .catch((error: unknown) => {
        log.error('[client] the question before quitting could not be shown', error);
        return false;
      })
      .finally(() => {
        this.question = null;
      });
    return this.question;
  }

  private async confirmQuit(): Promise<boolean> {
    const count = this.deps.pendingJobs();
    const mounted = this.deps.space.drive() !== null;
    const detail = [
      ...(count > 0 ? [lookup('quitguard.tasks.detail', { count })] : []),
      ...(mounted ? [lookup('quitguard.detail')] : []),
    ];
    const answer = await this.deps.dialogs.message({
      kind: 'warning',
      title: mounted ? lookup('quitguard.title') : lookup('quitguard.tasks.title'),
      message: lookup('quitguard.quit.message'),
      detail: detail.join('\n\n'),
      buttons: [lookup('quitguard.cancel'), lookup('quitguard.quit.confirm')],
      defaultButton: 0,
      cancelButton: 0,
      until: this.messages.signal,
    });
    return answer === QUIT_BUTTON;
  }

  private async tearDown(): Promise<void> {
    this.tearingDown = true;
    this.quitConfirmed = true;
    const { app, space, dialogs, isClosingSpace, closeDelay } = this.deps;
    // A driver that refuses is asked again and again, which is nothing to wait for.
    const notice = new ClosingNotice({
      dialogs,
      isClosing: () => isClosingSpace() && [null, 'closing'].includes(closeDelay()),
    });
    app.holdSecondStarts((commandLine) => {
      if (commandLine.includes(GRACEFUL_QUIT)) this.confirm();
      else notice.restartAsked();
    });
    await this.deps.suspendJobs().catch(() => undefined);
    this.deps.keepSpaceClosed();
    notice.begin();
    if (this.leavesDriveOpen()) {
      await space.close().catch((error: unknown) => {
        log.error('[workspace] 退出前卸载失败', error);
      });
    }
    // Who is there learns at once what only they can change. It is tried on all the same.
    await this.outlastRefusals(this.isAttended && closeDelay() === 'disk-full' ? 0 : CLOSE_LIMIT_MS);
    await notice.end();
    if (space.drive() !== null) await this.tellStillOpen();
    this.tornDown = true;
    app.quit();
  }

  private async outlastRefusals(limitMs: number): Promise<void> {
    const { space, isClosingSpace } = this.deps;
    for (let ms = 0; space.drive() !== null && (ms < limitMs || isClosingSpace()); ms += LOOK_MS) {
      await new Promise((done) => setTimeout(done, LOOK_MS));
    }
  }

  private async tellStillOpen(): Promise<void> {
    const { space, dialogs, closeDelay } = this.deps;
    const isDiskFull = closeDelay() === 'disk-full';
    const cause = isDiskFull ? 'the disk is full' : 'the driver refuses';
    log.warn(`[client] the drive is still open, since ${cause}: the next start closes it`);
    if (!this.isAttended) return;
    // It is still tried: with room on the disk it may yet go.
    const watch = setInterval(() => space.drive() === null && this.messages.abort(), LOOK_MS);
    await tellStillOpen(dialogs, isDiskFull, this.messages.signal);
    clearInterval(watch);
    await this.outlastRefusals(0);
  }
}
