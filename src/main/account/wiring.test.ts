/*
 * Runs the account wiring against a simulated service that listens on this computer, with a
 * scripted desktop whose files lie in a temporary folder. Each call of `started` stands for one
 * start of the program, so what one start knows of an earlier one has passed through that folder
 * or the service. The tests follow one device through registration, a remembered login and a
 * logout, then cover an installation id that can't be stored and a run without the service.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ScriptedDesktop } from '@corvel/desktop/scripted';
import { toWindows } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Service, startService } from '../../../simulators/server/service';
import type { Environment } from '../environment';
import { createAccountHost } from './wiring';

const PHONE = '13800000001';
const ACCOUNT = { phone: PHONE, password: 'abcd1234' };

let folder: string;
let service: Service;
/**
 * Set whenever the service sends a code, so a test has to read it after the request for the SMS
 * has been awaited.
 */
let lastCode: string;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'account-'));
  const deliverSms = ({ code }: { code: string }) => {
    lastCode = code;
  };
  // Port 0 lets the system pick a free port, which `started` then reads from `service.port`. The
  // service has its own subfolder, which keeps its files out of the listing of the client's.
  service = await startService({ folder: join(folder, 'service'), port: 0, deliverSms });
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await service.close();
  rmSync(folder, { recursive: true });
});

/** The account of a program that has just started. */
function started(realBackend = true) {
  const desktop = new ScriptedDesktop({ root: toWindows(folder) });
  desktop.app.setName('client');
  // The cast is enough because `createAccountHost` reads just these two fields of the environment.
  const env = { realBackend, serverUrl: `http://127.0.0.1:${service.port}` } as Environment;
  return createAccountHost({ desktop, env }, () => undefined);
}

it('is the same device to the service after each start, and signed in if that was wanted', async () => {
  const first = started();
  await first.sendRegisterSms({ phone: PHONE });
  await first.verifyRegisterSms({ phone: PHONE, smsCode: lastCode });
  expect(await first.register(ACCOUNT)).toEqual({ ok: true });
  const device = first.sessionForCardFlows()?.accountDeviceId;

  // The registration didn't ask to be remembered, so this start finds no session.
  const second = started();
  expect(second.state()).toEqual({ authState: 'Unauthenticated', maskedPhone: null });
  await second.login({ ...ACCOUNT, remember: true });

  const third = started();
  expect(third.sessionForCardFlows()).toEqual(second.sessionForCardFlows());
  expect(third.sessionForCardFlows()?.accountDeviceId).toBe(device);
  expect((await third.validate()).authState).toBe('Authenticated');
  await third.logout();
  expect(started().state().authState).toBe('Unauthenticated');
  // The logout takes the session file away but leaves the two files of the installation id, by
  // which the next start is the same device again.
  expect(readdirSync(join(folder, 'client')).sort()).toEqual([
    'f40-installation-id.enc',
    'f40-installation-id.sentinel.json',
  ]);
});

it('starts with an id for this run when the lasting one cannot be written', () => {
  // A folder that isn't empty stands where the id's file belongs, so no file can be put there.
  mkdirSync(join(folder, 'client', 'f40-installation-id.enc', 'in the way'), { recursive: true });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  expect(started().state().authState).toBe('Unauthenticated');
  expect(warn).toHaveBeenCalledTimes(1);
});

it('refuses every account request without the service', async () => {
  const account = started(false);
  expect(account.state()).toEqual({ authState: 'mock', maskedPhone: null });
  expect(await account.login(ACCOUNT)).toEqual({ ok: false, reason: 'unavailable' });
});
