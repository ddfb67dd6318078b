import { setTimeout as pause } from 'node:timers/promises';
import type { WindowOptions } from '..';
import type { Params } from './devtools-pipe';
import { type Bounds, type GripNews, type Room, type SmallestSize, WindowGrip } from './window-grip';

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

type Send = (method: string, params?: Params) => Promise<Params>;

/** A window's place on the screen: its state, its size, and what the user's hands do to both. */
export class WindowFrame {
  private id = 0;
  private current: WindowState = 'normal';
  private beforeMinimized: WindowState = 'normal';
  /** Maximised from the start, the window never had its normal size. */
  private unsized = false;
  private room: Room | null = null;
  private readonly grip: WindowGrip;

  constructor(
    private readonly options: Pick<WindowOptions, 'width' | 'height' | 'minWidth' | 'minHeight' | 'hidden'>,
    private readonly send: Send,
    private readonly onChange: (event: 'maximize' | 'unmaximize') => void,
  ) {
    this.grip = new WindowGrip({
      smallest: () => this.smallest,
      normalBounds: () => this.normalBounds(),
      move: (bounds) => this.moveTo(bounds),
    });
  }

  get state(): WindowState {
    return this.current;
  }

  /** It ends at the screen's work area: what lay beyond could not be reached. */
  get smallest(): SmallestSize {
    const { minWidth, minHeight } = this.options;
    const { width = minWidth, height = minHeight } = this.room ?? {};
    return { minWidth: Math.min(minWidth, width), minHeight: Math.min(minHeight, height) };
  }

  async middle(): Promise<{ x: number; y: number }> {
    const { left, top, width, height } = await this.read();
    return { x: left + width / 2, y: top + height / 2 };
  }

  /** Gives the window that height, as far as the screen allows, around a point or in the middle of the screen. */
  async fit(wanted: number, middle?: { x: number; y: number }): Promise<void> {
    const { width } = this.options;
    const room = this.room ?? { width, height: wanted };
    const height = Math.min(wanted, room.height);
    const { x, y } = middle ?? { x: room.width / 2, y: room.height / 2 };
    await this.moveTo({ left: Math.round(x - width / 2), top: Math.round(y - height / 2), width, height });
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
  async look(room: Room): Promise<void> {
    this.room = room;
    const { windowState, left, top, width, height } = await this.read();
    this.note(windowState);
    const { minWidth, minHeight } = this.smallest;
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
      const now = await this.read();
      if (now.width === width && Math.abs(now.top - top) <= 1) return;
    }
  }

  private async normalBounds(): Promise<{ bounds: Bounds; wasMaximized: boolean }> {
    const wasMaximized = (await this.read()).windowState !== 'normal';
    if (wasMaximized) await this.set('normal');
    const { left, top, width, height } = await this.read();
    return { bounds: { left, top, width, height }, wasMaximized };
  }
}
