import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { ask, PASSWORD, PHONE, spaceStatusIs, startInService } from '../client/in-service';

it('asks for the new PIN after a restart, and never for the old one, though the drive tells nothing of it', async () => {
  const client = await startInService();
  onTestFinished(client.kill);
  await client.stop();
  const disk = client.drives.folder('D')!;
  const registry = readdirSync(disk, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('registry.full.json'),
  );
  for (const name of registry) rmSync(join(disk, name));
  await client.restart();
  await spaceStatusIs(client, { kind: 'old-file' });
  await ask(client, 'settings.resetPinSms');
  const proof = { smsCode: client.server.smsCode(PHONE), password: PASSWORD };
  expect(await ask(client, 'settings.resetPin', proof)).toEqual({ ok: true });

  await client.restart();
  await spaceStatusIs(client, { kind: 'old-file' });
  const { page } = client;
  await page.getByTestId('nav-vault').click();
  await page.locator('[data-state="new-pin"]').getByRole('button').click();
  await page.getByTestId('rpin-next').waitFor();
});
