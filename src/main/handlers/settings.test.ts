import { afterEach, expect, it, vi } from 'vitest';
import { MockAccountHost } from '../account/mock-account-host';
import { settingsHandlers } from './settings';

afterEach(() => vi.restoreAllMocks());

it.each([
  ['no space is open', null, 'never asked', { ok: true }],
  ['the space closes', 'M', 'closes', { ok: true }],
  ['the space stays open', 'M', 'fails', { ok: false, reason: 'space-close-failed' }],
] as const)(
  'signs out only once the encrypted space is closed: %s',
  async (_case, letter, closing, answer) => {
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    let drive: string | null = letter;
    const account = new MockAccountHost();
    const logout = vi.spyOn(account, 'logout');
    const space = {
      drive: () => drive,
      close: async () => {
        if (closing !== 'closes') throw new Error('a file is in use');
        drive = null;
      },
    };
    const handlers = settingsHandlers({ account: () => account, space });
    const context = { caller: 'renderer', senderPageId: 1 } as const;
    expect(await handlers['settings.logout']?.(undefined, context)).toEqual(answer);
    expect(logout).toHaveBeenCalledTimes(answer.ok ? 1 : 0);
  },
);
