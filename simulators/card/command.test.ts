/*
 * Runs the real command against a desk in a temporary folder and a stubbed `fetch`: the first card
 * takes its PIN, a second try on it is refused, and after a swap the other card takes a PIN of its
 * own.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openDesk } from './desk';
import { cardLevers } from './levers';

it('puts a card into service once, and leaves it to its owner from then on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'command-'));
  const { argv } = process;
  onTestFinished(() => {
    // The refused run sets the exit code of this process, which would outlive the test.
    Object.assign(process, { argv, exitCode: undefined });
    vi.unstubAllEnvs();
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
    rmSync(folder, { recursive: true });
  });
  vi.stubEnv('CVL_CARD_FOLDER', folder);
  const service = vi.fn(async () => new Response('{}'));
  vi.stubGlobal('fetch', service);
  vi.spyOn(console, 'log').mockReturnValue();
  const refusal = vi.spyOn(console, 'error').mockReturnValue();
  const putIntoService = (pin: string) => {
    process.argv = ['node', 'card', 'put-into-service', '13800000001', pin];
    // The command does its work while it is imported; without the reset a second import would give
    // the cached module and do nothing.
    vi.resetModules();
    return import('./command');
  };
  const pins = () => Object.values(openDesk(folder).read().cards).map(({ pin }) => pin);

  await putIntoService('11112222');
  await putIntoService('33334444');
  // One request for two tries: the refusal comes before the service is asked.
  expect([pins(), service.mock.calls.length, process.exitCode]).toEqual([['11112222'], 1, 1]);
  expect(refusal).toHaveBeenCalledWith(expect.stringContaining('npm run card -- swap'));

  cardLevers(folder).swap();
  await putIntoService('33334444');
  expect(pins()).toEqual(['11112222', '33334444']);
});
