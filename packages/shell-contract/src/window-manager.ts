/** In the order in which windows are listed and looked for. */
export const WINDOW_KINDS = ['workspace', 'secure-outbound', 'my-assets', 'settings'] as const;
export type WindowKind = (typeof WINDOW_KINDS)[number];

export interface WindowSize {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
}

export interface WindowSpec extends WindowSize {
  kind: WindowKind;
  /** Dictionary key of the window's name. */
  titleKey: string;
  singleton: boolean;
}

export const WINDOW_SPECS: Readonly<Record<WindowKind, WindowSpec>> = {
  workspace: {
    kind: 'workspace',
    titleKey: 'window.workspace.title',
    width: 1180,
    height: 760,
    minWidth: 1024,
    minHeight: 640,
    singleton: true,
  },
  'secure-outbound': {
    kind: 'secure-outbound',
    titleKey: 'window.secure-outbound.title',
    width: 1160,
    height: 760,
    minWidth: 1000,
    minHeight: 640,
    singleton: true,
  },
  'my-assets': {
    kind: 'my-assets',
    titleKey: 'window.my-assets.title',
    width: 1080,
    height: 740,
    minWidth: 960,
    minHeight: 620,
    singleton: true,
  },
  settings: {
    kind: 'settings',
    titleKey: 'window.settings.title',
    width: 880,
    height: 680,
    minWidth: 760,
    minHeight: 560,
    singleton: true,
  },
};

export function windowRouteHash(kind: WindowKind): string {
  return `#/${kind}`;
}

/** Answers whether the window may close now. */
export type CloseGuard = () => boolean;

/** One live window, as the manager handles it. */
export interface WindowPort {
  isDestroyed(): boolean;
  isMinimized(): boolean;
  restore(): void;
  focus(): void;
  show(): void;
  close(): void;
  loadRoute(kind: WindowKind): void;
  /** Called once, when the page has finished loading. */
  onReady(callback: () => void): void;
  /** Called once, when the window has closed. */
  onClosed(callback: () => void): void;
  setCloseGuard(guard: CloseGuard): void;
}

export interface WindowFactory {
  create(spec: WindowSpec): WindowPort;
}

/** Keeps at most one live window of each kind. */
export class WindowManager {
  private readonly ports = new Map<WindowKind, WindowPort>();
  private readonly listeners = new Set<() => void>();

  constructor(private readonly factory: WindowFactory) {}

  /** Listens for changes of the set of windows. */
  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Brings the kind's window to the front, or opens it. */
  open(kind: WindowKind): WindowPort {
    const live = this.get(kind);
    if (live) {
      bringToFront(live);
      return live;
    }
    const port = this.factory.create(WINDOW_SPECS[kind]);
    port.onClosed(() => {
      // By now a newer window may have taken the place.
      if (this.ports.get(kind) !== port) return;
      this.ports.delete(kind);
      this.announce();
    });
    port.loadRoute(kind);
    this.ports.set(kind, port);
    this.announce();
    return port;
  }

  get(kind: WindowKind): WindowPort | undefined {
    const port = this.ports.get(kind);
    if (!port?.isDestroyed()) return port;
    this.ports.delete(kind);
    return undefined;
  }

  isOpen(kind: WindowKind): boolean {
    return this.get(kind) !== undefined;
  }

  openKinds(): WindowKind[] {
    return WINDOW_KINDS.filter((kind) => this.isOpen(kind));
  }

  /** Brings the first live window to the front; false when there is none. */
  focusAny(): boolean {
    const [first] = this.openKinds();
    const port = first && this.get(first);
    if (!port) return false;
    bringToFront(port);
    return true;
  }

  /** Asks every window to close; each guard may refuse. */
  closeAll(): void {
    for (const kind of this.openKinds()) this.get(kind)?.close();
  }

  reloadAll(): void {
    for (const kind of this.openKinds()) this.get(kind)?.loadRoute(kind);
  }

  private announce(): void {
    for (const listener of this.listeners) listener();
  }
}

function bringToFront(port: WindowPort): void {
  if (port.isMinimized()) port.restore();
  port.focus();
}
