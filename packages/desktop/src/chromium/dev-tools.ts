/*
 * Opens the developer tools of a page as a browser target and remembers its id, which also tells
 * whether they are open. Closing only asks the browser; the id is cleared when the browser reports
 * the target destroyed.
 */
import type { DevToolsPipe } from './devtools-pipe';

/** The browser's developer tools for one page, in a window of their own. */
export class DevToolsWindow {
  private target: string | null = null;

  isOpen(): boolean {
    return this.target !== null;
  }

  async open(pipe: DevToolsPipe, pageTarget: string): Promise<void> {
    if (this.target !== null) return;
    pipe.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === this.target) this.target = null;
    });
    // Without discovery the browser sends no targetDestroyed events.
    await pipe.send('Target.setDiscoverTargets', { discover: true });
    const { targetId } = await pipe.send('Target.openDevTools', { targetId: pageTarget });
    this.target = targetId as string;
  }

  async close(pipe: DevToolsPipe): Promise<void> {
    if (this.target !== null) await pipe.send('Target.closeTarget', { targetId: this.target });
  }
}
