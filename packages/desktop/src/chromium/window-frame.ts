import { setTimeout as pause } from 'node:timers/promises';
import type { WindowOptions } from '..';
import type { Params } from './devtools-pipe';
import { type Bounds, type GripNews, WindowGrip } from './window-grip';

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

type Send = (method: string, params?: Params) => Promise<Params>;

/** A window's place on the screen: its state, its size, and what the user's hands do to both. */
export class WindowFrame {
  private id = 0;
  private current: WindowState = 'normal';
  private beforeMinimized: WindowState = 'normal';
  /** Maximised from the start, the window never had its normal size. */
  private unsized = false;
  private readonly grip: WindowGrip;

  constructor(
    private readonly options: WindowOptions,
    private readonly send: Send,
    private readonly onChange: (event: 'maximize' | 'unmaximize') => void,
  ) {
    const { minWidth, minHeight } = options;
    this.grip = new WindowGrip({
      minWidth,
      minHeight,
      normalBounds: () => this.normalBounds(),
      move: (bounds) => this.moveTo(bounds),
    });
  }

  get state(): WindowState {
    return this.current;
  }

  async attach(): Promise<void> {
    const { windowId } = await this.send('Browser.getWindowForTarget');
    this.id = windowId as number;
    if (!this.options.hidden) return;
    // The browser can't hide its window. It shows it white, and at once in the size that it keeps.
    await this.change('maximized');
    this.unsized = true;
  }

  hold(news: GripNews): void {
    this.grip.take(news);
  }

  async restore(): Promise<void> {
    if (this.current === 'minimized') await this.set(this.beforeMinimized);
  }

  async set(state: WindowState): Promise<void> {
    let now = (await this.read()).windowState;
    if (state === 'maximized' && (now === 'minimized' || now === 'fullscreen')) {
      // The browser maximises only a window that is open; opened, it may be maximised again by itself.
      await this.change('normal');
      now = (await this.read()).windowState;
    }
    if (now !== state) await this.change(state);
    this.note(state);
  }

  /** After something changed it: the user, the window manager, or we ourselves. */
  async look(): Promise<void> {
    const { windowState, left, top, width, height } = await this.read();
    this.note(windowState);
    const { minWidth, minHeight } = this.options;
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    // Where the system doesn't keep the smallest size itself.
    await this.moveTo({ left, top, width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
  }

  private note(state: WindowState): void {
    const before = this.current;
    if (state === 'minimized' && before !== 'minimized') this.beforeMinimized = before;
    this.current = state;
    if (state === 'maximized' && before !== 'maximized') this.onChange('maximize');
    if (state === 'normal' && before === 'maximized') this.onChange('unmaximize');
  }

  private async read(): Promise<Bounds & { windowState: WindowState }> {
    const { bounds } = await this.send('Browser.getWindowBounds', { windowId: this.id });
    return bounds as Bounds & { windowState: WindowState };
  }

  private moveTo(bounds: Bounds): Promise<Params> {
    return this.send('Browser.setWindowBounds', { windowId: this.id, bounds });
  }

  private async change(windowState: WindowState): Promise<void> {
    const before = await this.read();
    await this.send('Browser.setWindowBounds', { windowId: this.id, bounds: { windowState } });
    if (windowState === 'normal' && before.windowState === 'maximized' && this.unsized)
      await this.size(before);
  }

  /** Gives the window its normal size, in the middle of the area that it filled. */
  private async size(area: Bounds): Promise<void> {
    this.unsized = false;
    const width = Math.min(this.options.width, area.width);
    const height = Math.min(this.options.height, area.height);
    const left = area.left + Math.round((area.width - width) / 2);
    const top = area.top + Math.round((area.height - height) / 2);
    // The window manager's own answer to the change may still be under way, and undo it.
    for (let attempt = 0; attempt < 10; attempt++) {
      await this.moveTo({ left, top, width, height });
      await pause(30);
      if ((await this.read()).width === width) return;
    }
  }

  private async normalBounds(): Promise<{ bounds: Bounds; wasMaximized: boolean }> {
    const wasMaximized = (await this.read()).windowState !== 'normal';
    if (wasMaximized) await this.set('normal');
    const { left, top, width, height } = await this.read();
    return { bounds: { left, top, width, height }, wasMaximized };
  }
}
