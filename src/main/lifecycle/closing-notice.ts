import type { DesktopDialogs, MessageBox } from '@corvel/desktop';
import { lookup } from '@corvel/i18n';
import { log } from '@corvel/log';

/** A close that takes longer is told of. */
const PATIENCE_MS = 4000;

export interface ClosingNoticeDeps {
  dialogs: Pick<DesktopDialogs, 'message'>;
  /** Whether the drive is being closed just now. */
  isClosing: () => boolean;
}

/** Tells who quits, and who starts the client anew meanwhile, that the drive is still being closed. */
export class ClosingNotice {
  private isTold = false;
  private isRestarting = false;
  /** While the message is on the screen. */
  private shown: { close: AbortController; gone: Promise<void> } | null = null;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly deps: ClosingNoticeDeps) {}

  begin(): void {
    this.timer = setInterval(() => this.show(), PATIENCE_MS);
  }

  /** Whoever starts the client anew learns why it doesn't come. */
  restartAsked(): void {
    if (this.isRestarting && this.shown) return;
    this.isRestarting = true;
    this.isTold = false;
    this.shown?.close.abort();
  }

  /** Settles when nothing is left of the message. */
  async end(): Promise<void> {
    clearInterval(this.timer);
    this.shown?.close.abort();
    await this.shown?.gone;
  }

  /** Once: whoever has closed it knows. */
  private show(): void {
    if (this.isTold || this.shown || !this.deps.isClosing()) return;
    log.info('[client] quits once the drive is closed, which takes longer with many files in it');
    this.isTold = true;
    const close = new AbortController();
    const gone = tell(this.deps.dialogs, {
      ...closingBox(lookup('space.state.closing.desc')),
      detail: lookup(this.isRestarting ? 'quitguard.closing.restart' : 'quitguard.closing.exit'),
      until: close.signal,
    }).then(() => {
      this.shown = null;
    });
    this.shown = { close, gone };
  }
}

const closingBox = (message: string): MessageBox => ({
  kind: 'info',
  title: lookup('space.state.closing.title'),
  message,
  buttons: [lookup('wakeguard.confirm')],
  defaultButton: 0,
  cancelButton: 0,
});

/** Settles once it has been read, or the signal closes it: the drive is gone after all. */
export function tellStillOpen(
  dialogs: Pick<DesktopDialogs, 'message'>,
  isDiskFull: boolean,
  until: AbortSignal,
): Promise<void> {
  return tell(dialogs, {
    ...closingBox(lookup('quitguard.unclosed.message')),
    kind: 'warning',
    title: lookup('space.state.close-failed.title'),
    detail: lookup(isDiskFull ? 'quitguard.unclosed.disk-full' : 'quitguard.unclosed.detail'),
    until,
  });
}

async function tell(dialogs: Pick<DesktopDialogs, 'message'>, box: MessageBox): Promise<void> {
  try {
    await dialogs.message(box);
  } catch (error) {
    log.error('[client] the message was not shown', error);
  }
}
