import { type AccountSession, isFreshSession, type SessionStore } from '@corvel/account-host';

/** Every session ends seven days after its issue; only one that the user wants remembered outlives the program. */
export class RememberSessionStore implements SessionStore {
  private session: AccountSession | null = null;
  private remember = false;
  private lapsed = false;
  private dropped: () => void = () => undefined;

  constructor(
    private readonly disk: SessionStore,
    private readonly nowMs: () => number = Date.now,
  ) {
    const kept = disk.load();
    if (!kept) return;
    if (isFreshSession(kept, nowMs())) {
      this.session = kept;
      this.remember = true;
    } else {
      disk.clear();
      this.lapsed = true;
    }
  }

  /** The user's choice for the sign-in that follows. */
  setRemember(remember: boolean): void {
    this.remember = remember;
  }

  remembering(): boolean {
    return this.session !== null && this.remember;
  }

  /** Whether the last session was a remembered one whose seven days are over. */
  expired(): boolean {
    return this.lapsed;
  }

  onDropped(listener: () => void): void {
    this.dropped = listener;
  }

  load(): AccountSession | null {
    if (!this.session || isFreshSession(this.session, this.nowMs())) return this.session;
    const wasRemembered = this.remember;
    this.clear();
    this.lapsed = wasRemembered;
    this.dropped();
    return null;
  }

  persist(session: AccountSession): void {
    this.session = session;
    this.lapsed = false;
    if (this.remember && isFreshSession(session, this.nowMs())) this.disk.persist(session);
    else this.disk.clear();
  }

  clear(): void {
    this.session = null;
    this.remember = false;
    this.lapsed = false;
    this.disk.clear();
  }
}
