import { it, onTestFinished } from 'vitest';
import { openDesk } from '../../simulators/card/desk';
import { cardIn } from '../client/card';
import { ask, signIn, signUp, spaceStatusIs } from '../client/in-service';
import { newRunFolder } from '../client/run-folders';
import { startClient } from '../client/start-client';

it('takes a card that reports no serial for a faulty one, and lets its owner sign out and in', async () => {
  const folder = newRunFolder();
  const card = cardIn(folder);
  card.pull();
  const client = await startClient({ server: true, env: card.env });
  onTestFinished(client.kill);
  await signUp(client);
  await client.page.getByTestId('activation-start').click();
  openDesk(folder).change(({ cards }) => {
    cards.own!.serial = '';
  });
  card.insert();
  await client.page
    .locator('[data-testid="activation-detect-result"][data-outcome="unrecognized"]')
    .waitFor();
  await spaceStatusIs(client, { kind: 'card-fault' });
  await ask(client, 'settings.logout');
  await signIn(client);
  await spaceStatusIs(client, { kind: 'card-fault' });
});
