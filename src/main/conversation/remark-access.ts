import type { RemarkStore } from './remark-store';
import type { RelationshipScope, ScopeOf } from './scope';

export interface RemarkAccessDeps {
  scope: ScopeOf;
  openStore(serial: string): Promise<RemarkStore>;
}

interface Opening {
  serial: string;
  opened: Promise<RemarkStore | null>;
  store?: RemarkStore;
}

/** Keeps at most one conversation area open: that of the verified card, from its first use. */
export class RemarkAccess {
  private opening: Opening | null = null;
  /** An area is opened only once the one before it has let go of its files. */
  private free: Promise<unknown> = Promise.resolve();

  constructor(private readonly deps: RemarkAccessDeps) {}

  /** Null without a scope, or when it moved on meanwhile. After a failure the next call tries again. */
  async ready(): Promise<RemarkStore | null> {
    const scope = this.checkScope();
    if (!scope) return null;
    this.opening ??= this.open(scope.cardSerial);
    const { opening } = this;
    const store = await opening.opened;
    this.checkScope();
    return opening === this.opening ? store : null;
  }

  checkScope(): RelationshipScope | null {
    const scope = this.deps.scope();
    if (this.opening?.serial !== scope?.cardSerial) void this.close();
    return scope;
  }

  async close(): Promise<void> {
    const { opening } = this;
    this.opening = null;
    if (opening) {
      this.free =
        opening.store?.close() ??
        opening.opened.then(
          (store) => store?.close(),
          () => undefined,
        );
    }
    await this.free;
  }

  /** Whoever needs the area meanwhile waits, and gets what lies there afterwards. */
  whileClosed(work: () => Promise<void>): Promise<void> {
    const done = this.close().then(work);
    this.free = done.catch(() => undefined);
    return done;
  }

  private open(serial: string): Opening {
    const opening: Opening = {
      serial,
      opened: this.free.then(async () => {
        if (opening !== this.opening) return null;
        try {
          opening.store = await this.deps.openStore(serial);
          return opening.store;
        } catch (error) {
          if (opening === this.opening) this.opening = null;
          throw error;
        }
      }),
    };
    return opening;
  }
}
