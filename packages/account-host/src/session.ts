import { isToken, recordOf } from '@corvel/contract';

/** What the server says of the device that signed in. Kept whole, whatever else it holds. */
export interface AccountDeviceSession {
  accountDeviceId: string;
  sessionId?: string;
  /** Milliseconds since the epoch. */
  issuedAt?: number;
}

export interface AccountSession {
  userId: string;
  phoneNumberMasked: string;
  authToken: string;
  accountDeviceSession: AccountDeviceSession;
  nickname: string | null;
  avatarUrl: string | null;
  registeredAt: unknown;
}

/** The signed-in account as the server's clients see it. */
export interface CardFlowSession {
  authToken: string;
  accountDeviceId: string;
  userId: string;
}

export function cardFlowSessionOf(session: AccountSession): CardFlowSession {
  const { authToken, accountDeviceSession, userId } = session;
  return { authToken, accountDeviceId: accountDeviceSession.accountDeviceId, userId };
}

/** The headers by which the server knows the signed-in account. */
export function sessionHeaders({ authToken, accountDeviceId }: CardFlowSession): Record<string, string> {
  return { authorization: `Bearer ${authToken}`, 'x-account-device-id': accountDeviceId };
}

export interface SessionStore {
  load(): AccountSession | null;
  persist(session: AccountSession): void;
  clear(): void;
  /** Called each time the store drops a session by itself. */
  onDropped?(listener: () => void): void;
}

export class InMemorySessionStore implements SessionStore {
  private session: AccountSession | null = null;

  load(): AccountSession | null {
    return this.session;
  }

  persist(session: AccountSession): void {
    this.session = session;
  }

  clear(): void {
    this.session = null;
  }
}

/** How long any session lasts, from its issue on. */
export const REMEMBER_MAX_AGE_MS = 7 * 24 * 3600 * 1000;

export function isValidSession(value: unknown): value is AccountSession {
  const { authToken, accountDeviceSession } = recordOf(value);
  return isToken(authToken) && isToken(recordOf(accountDeviceSession).accountDeviceId);
}

export function isFreshSession(session: AccountSession, nowMs: number): boolean {
  const { issuedAt } = session.accountDeviceSession;
  return typeof issuedAt === 'number' && nowMs < issuedAt + REMEMBER_MAX_AGE_MS;
}
