import { expect, it } from 'vitest';
import { type WindowKind, WindowManager, type WindowPort } from './window-manager';

class WindowStandIn implements WindowPort {
  readonly doings: string[] = [];
  minimized = false;
  destroyed = false;
  private closed = () => {};

  isDestroyed = () => this.destroyed;
  isMinimized = () => this.minimized;
  restore = () => void this.doings.push('restore');
  focus = () => void this.doings.push('focus');
  show = () => {};
  close = () => void this.doings.push('close');
  loadRoute = (kind: WindowKind) => void this.doings.push(`load ${kind}`);
  onReady = () => {};
  /**
   * Keeps only the latest callback, which is enough because the manager registers one per window.
   */
  onClosed = (callback: () => void) => {
    this.closed = callback;
  };
  setCloseGuard = () => {};

  /** The closed event may arrive late, when the window has long been replaced. */
  reportClosed() {
    this.closed();
  }
}

function setUp() {
  const created: WindowStandIn[] = [];
  const manager = new WindowManager({
    create: () => {
      const window = new WindowStandIn();
      created.push(window);
      return window;
    },
  });
  let changes = 0;
  manager.onChange(() => {
    changes++;
  });
  // `changes` is a function because a plain number would be copied here and stay 0.
  return { manager, created, changes: () => changes };
}

it('brings a minimised window back instead of opening a second one', () => {
  const { manager, created, changes } = setUp();
  manager.open('workspace');
  created[0]!.minimized = true;
  expect(manager.open('workspace')).toBe(created[0]);
  expect(created).toHaveLength(1);
  // The single load comes from the first `open`; the second only restores and focuses, and
  // announces no change.
  expect(created[0]!.doings).toEqual(['load workspace', 'restore', 'focus']);
  expect(changes()).toBe(1);
});

it('keeps a reopened window when the old one reports its end late', () => {
  const { manager, created, changes } = setUp();
  manager.open('workspace');
  // Destroyed, but not yet reported closed: the next `open` drops the dead entry silently and
  // creates a second window.
  created[0]!.destroyed = true;
  manager.open('workspace');
  created[0]!.reportClosed();
  expect(manager.get('workspace')).toBe(created[1]);
  // Two openings make two changes; the late report adds none, as its window no longer holds the
  // place.
  expect(changes()).toBe(2);
  created[1]!.reportClosed();
  expect(manager.openKinds()).toEqual([]);
  expect(changes()).toBe(3);
});

it('focuses the main window first, then whatever is open', () => {
  const { manager, created } = setUp();
  expect(manager.focusAny()).toBe(false);
  manager.open('settings');
  expect(manager.focusAny()).toBe(true);
  expect(created[0]!.doings).toContain('focus');
  // Opened second, yet focused first, because `WINDOW_KINDS` lists `workspace` before `settings`.
  manager.open('workspace');
  manager.focusAny();
  expect(created[1]!.doings).toContain('focus');
  manager.reloadAll();
  expect(created.map((window) => window.doings.at(-1))).toEqual(['load settings', 'load workspace']);
});
