/*
 * Keeps accounts under their user id, with phone and handle as further ways to find them, and
 * checks and hashes passwords. A new account takes the hash that `soundPassword` gave, so the slow
 * part is over before `create`, which awaits nothing between its checks and the write. Changes go
 * through `update`, and `hasPassword` reads the account again to notice one made meanwhile.
 */
import { randomInt, randomUUID } from 'node:crypto';
import { Refusal } from '../frame/refusal';
import { passwordFits, passwordHash } from '../frame/secrets';
import type { Collection, Store } from '../frame/store';

export interface Account {
  userId: string;
  phone: string;
  password: string;
  /** Ten digits by which others find the account. */
  handle: string;
  nickname: string | null;
  avatarUrl: string | null;
  registeredAt: string;
}

/** Eight ASCII letters and digits, at least one of each. */
const SOUND_PASSWORD = /^(?=.*[A-Za-z])(?=.*\d)[A-Za-z\d]{8}$/;

export class Accounts {
  private readonly accounts: Collection<Account, 'phone' | 'handle'>;

  constructor(
    store: Store,
    private readonly now: () => number,
  ) {
    this.accounts = store.collection('accounts', {
      phone: (account: Account) => account.phone,
      handle: (account: Account) => account.handle,
    });
  }

  get(userId: string): Readonly<Account> {
    const account = this.accounts.get(userId);
    if (!account) throw new Error(`no account ${userId}`);
    return account;
  }

  byPhone(phone: string): Readonly<Account> | undefined {
    return this.accounts.first('phone', phone);
  }

  byHandle(handle: string): Readonly<Account> | undefined {
    return this.accounts.first('handle', handle);
  }

  /** `password` is the hash that `soundPassword` gave. */
  create(phone: string, password: string, nickname: string | null): Readonly<Account> {
    // Needed even after the SMS step, since another registration for the number may have gone
    // through in between.
    if (this.byPhone(phone)) throw phoneTaken();
    const account: Account = {
      userId: randomUUID(),
      phone,
      password,
      handle: this.freeHandle(),
      nickname,
      avatarUrl: null,
      registeredAt: new Date(this.now()).toISOString(),
    };
    this.accounts.put(account.userId, account);
    return account;
  }

  update(userId: string, changes: Partial<Pick<Account, 'nickname' | 'avatarUrl' | 'password'>>): Account {
    // A new object, not a change to the old one: `hasPassword` compares an account read earlier
    // with the current one. A key present in `changes` overwrites even when its value is
    // undefined.
    const account = { ...this.get(userId), ...changes };
    this.accounts.put(userId, account);
    return account;
  }

  async hasPassword(account: Readonly<Account> | undefined, password: string): Promise<boolean> {
    const fits = await passwordFits(password, account?.password);
    // The comparison takes a while, in which the password may have been replaced.
    return fits && account !== undefined && this.get(account.userId).password === account.password;
  }

  private freeHandle(): string {
    // The upper bound is exclusive, so this gives 1000000000 to 9999999999: ten digits, never a
    // leading zero. A taken handle is drawn again.
    const handle = String(randomInt(1_000_000_000, 10_000_000_000));
    return this.byHandle(handle) ? this.freeHandle() : handle;
  }
}

/** Its hash. */
export async function soundPassword(password: string): Promise<string> {
  // `abc12345` passes; `abcdefgh` lacks a digit and `abc123456` is one too long.
  if (!SOUND_PASSWORD.test(password)) {
    throw new Refusal(422, 'F50_WEAK_PASSWORD', 'a password is 8 letters and digits, with both among them');
  }
  return passwordHash(password);
}

export function phoneTaken(): Refusal {
  return new Refusal(409, 'F50_PHONE_TAKEN', 'this number has an account');
}

export function maskedPhone(phone: string): string {
  return `${phone.slice(0, 3)}****${phone.slice(-4)}`;
}
