/*
 * Frames a case in which the power fails, and brings a client back to a usable drive afterwards.
 * `life` skips the case where power cannot be cut; otherwise it starts a computer, hands it over
 * and demands an empty list of losses. `reachDrive` reads how far the card has got and enters the
 * PIN or goes through the setup from there.
 */
import { expect, it, onTestFinished } from 'vitest';
import { eventually } from '../client/eventually';
import { ask, openDrive, PIN } from '../client/in-service';
import type { Client } from '../client/start-client';
import { Computer } from './computer';
import { canCutPower, NO_POWER_DISK } from './power-disk';

/** What somebody does on a computer whose power fails meanwhile. It gives what they have lost. */
export function life(
  name: string,
  place: { hasService: boolean },
  live: (computer: Computer) => Promise<string[]>,
): void {
  it(name, async ({ skip }) => {
    skip(!canCutPower, NO_POWER_DISK);
    const computer = await Computer.start(place);
    // Registered before the work begins, so the disk and the clients are cleared away even if the
    // work throws.
    onTestFinished(() => computer.remove());
    expect(await live(computer)).toEqual([]);
  });
}

/** Does all that the card still asks for, be it the PIN or any step of its setup. Gives the drive's native folder. */
export async function reachDrive(client: Client): Promise<string> {
  const status = await eventually(async () => {
    const status = await ask(client, 'space.status');
    // Any other state counts as a failed attempt and is asked for again, since a client that has
    // just started may pass through it.
    if (!/^(pin-required|needs-setup|open)$/.test(status.kind))
      throw new Error(`the client says of the card ${JSON.stringify(status)}`);
    return status;
  }, 15_000);
  if (status.kind === 'pin-required') return openDrive(client);
  if (status.kind === 'needs-setup') await finishSetup(client);
  return client.drives.folder('M')!;
}

async function finishSetup(client: Client): Promise<void> {
  await ask(client, 'activation.detect');
  const prepared = await ask(client, 'activation.preparePin');
  // A cut may have come after the PIN was set. The card then wants it verified, and setting it
  // again would be the wrong step.
  const isNew = prepared.ok && prepared.mode === 'set';
  expect(await ask(client, isNew ? 'activation.setPin' : 'activation.verifyPin', { pin: PIN })).toEqual({
    ok: true,
  });
  await ask(client, 'activation.confirmRecoveryDisclosure');
  const activated = await ask(client, 'activation.activate');
  expect(activated).toMatchObject({ ok: true });
  // Adopted data bring their space with them, so none is built.
  if (activated.ok && activated.localData === 'adopted') return;
  if (activated.ok && activated.localData === 'adoptable')
    expect(await ask(client, 'activation.adoptLocalData')).toEqual({ ok: true });
  const target = await ask(client, 'activation.precheckSpace');
  expect(await ask(client, 'activation.buildSpace', target)).toMatchObject({ ok: true });
}
