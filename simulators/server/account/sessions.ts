import { randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import { newToken, tokenHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';

export const SESSION_LIFE_MS = 7 * 24 * 3600 * 1000;
/** On how many computers an account may be signed in at once. */
const SESSION_CAP = 10;

/** Why a session no longer holds, in the words that clients know. */
type EndReason = 'account-device-revoked' | 'expired' | 'invalid';

interface Session {
  sessionId: string;
  userId: string;
  accountDeviceId: string;
  tokenHash: string;
  issuedAt: number;
  ended?: EndReason;
}

interface Device {
  accountDeviceId: string;
  userId: string;
  installationId: string;
  label: string;
}

/** Who sends a request, by its session headers. */
export interface Caller {
  userId: string;
  accountDeviceId: string;
  sessionId: string;
}

export interface OpenedSession {
  token: string;
  accountDeviceSession: { accountDeviceId: string; sessionId: string; issuedAt: number };
}

export class Sessions {
  private readonly sessions: Collection<Session, 'token' | 'user' | 'device'>;
  private readonly devices: Collection<Device, 'installation'>;
  private readonly endListeners: (() => void)[] = [];

  constructor(
    private readonly store: Store,
    private readonly now: () => number,
  ) {
    this.sessions = store.collection('sessions', {
      token: (session: Session) => session.tokenHash,
      user: (session: Session) => session.userId,
      device: (session: Session) => session.accountDeviceId,
    });
    this.devices = store.collection('devices', {
      installation: (device: Device) => installationKey(device.userId, device.installationId),
    });
  }

  /** In place of the session that the same device still has; its sign-out may never have arrived. */
  open(userId: string, installationId: string, label: string): OpenedSession {
    return this.store.atomically(() => {
      const { accountDeviceId } = this.deviceOf(userId, installationId, label);
      this.forgetOld(userId);
      for (const session of this.sessions.where('device', accountDeviceId)) this.end(session, 'invalid');
      if (this.live(userId).length >= SESSION_CAP) {
        throw new Refusal(409, 'F50_SESSION_CAP_EXCEEDED', 'signed in on too many devices');
      }
      const token = newToken();
      const session = { sessionId: randomUUID(), accountDeviceId, issuedAt: this.now() };
      this.sessions.put(session.sessionId, { ...session, userId, tokenHash: tokenHash(token) });
      return { token, accountDeviceSession: session };
    });
  }

  /** The sender of a request with these headers; without a session that holds, the refusal says why. */
  caller(authorization: string | undefined, accountDeviceId: string | undefined): Caller {
    const token = /^Bearer (\S+)$/.exec(authorization ?? '')?.[1] ?? '';
    const session = this.sessions.first('token', tokenHash(token));
    if (!session || session.accountDeviceId !== accountDeviceId) throw ended('invalid');
    if (session.ended) throw ended(session.ended);
    if (this.isOver(session)) throw ended('expired');
    return { userId: session.userId, accountDeviceId, sessionId: session.sessionId };
  }

  /** The same session with another token and a new life. */
  renew(caller: Caller): OpenedSession {
    const token = newToken();
    const session = { ...this.sessions.get(caller.sessionId)!, issuedAt: this.now() };
    this.sessions.put(session.sessionId, { ...session, tokenHash: tokenHash(token) });
    const { accountDeviceId, sessionId, issuedAt } = session;
    return { token, accountDeviceSession: { accountDeviceId, sessionId, issuedAt } };
  }

  close(caller: Caller): void {
    const session = this.sessions.get(caller.sessionId);
    if (session) this.end(session, 'invalid');
  }

  closeAll(userId: string): void {
    this.store.atomically(() => {
      for (const session of this.live(userId)) this.end(session, 'account-device-revoked');
    });
  }

  holds(sessionId: string): boolean {
    const session = this.sessions.get(sessionId);
    return session !== undefined && !session.ended && !this.isOver(session);
  }

  /** Told when a session is ended, not when one runs out. */
  onEnd(listener: () => void): void {
    this.endListeners.push(listener);
  }

  /** The host name that the device gave when it last signed in. */
  labelOf(accountDeviceId: string): string {
    return this.devices.get(accountDeviceId)?.label ?? '';
  }

  private deviceOf(userId: string, installationId: string, label: string): Readonly<Device> {
    const known = this.devices.first('installation', installationKey(userId, installationId));
    if (known?.label === label) return known;
    const device = { accountDeviceId: known?.accountDeviceId ?? randomUUID(), userId, installationId, label };
    this.devices.put(device.accountDeviceId, device);
    return device;
  }

  private end(session: Readonly<Session>, reason: EndReason): void {
    if (!session.ended) this.sessions.put(session.sessionId, { ...session, ended: reason });
    for (const listener of this.endListeners) listener();
  }

  private live(userId: string): Readonly<Session>[] {
    return this.sessions.where('user', userId).filter(({ sessionId }) => this.holds(sessionId));
  }

  private isOver(session: Readonly<Session>): boolean {
    return this.now() >= session.issuedAt + SESSION_LIFE_MS;
  }

  /** A client that still holds one of these knows by itself that it is over. */
  private forgetOld(userId: string): void {
    for (const session of this.sessions.where('user', userId)) {
      if (this.isOver(session)) this.sessions.delete(session.sessionId);
    }
  }
}

function installationKey(userId: string, installationId: string): string {
  return `${userId} ${installationId}`;
}

function ended(reason: EndReason): Refusal {
  const code = reason === 'account-device-revoked' ? 'F40_ACCOUNT_DEVICE_REVOKED' : 'F40_SESSION_EXPIRED';
  return new Refusal(401, code, 'the session has ended', { reason });
}
