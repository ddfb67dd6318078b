// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { cleanup, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ComponentType } from 'react';
import { afterEach, expect, it } from 'vitest';
import { CloudPage } from '../cloud';
import { ConversationPage } from '../conversation';
import { takeSettingsItem } from '../kit';
import { OverviewPage } from '../overview';
import { showScreen } from '../runtime/show-screen';
import { HardwareSettings } from '../settings/card/hardware-settings';
import { CardStatusDrawer } from '../shell/card-status-drawer';
import { VaultHomePage } from '../vault/vault-home-page';
import { SpacePage } from './space-page';

const PIN_REQUIRED = { kind: 'pin-required' } as const;
/**
 * The kind stays the same and just the flag is added, so a page that went by the kind alone would
 * ask for the PIN in use instead of leading to the new one.
 */
const NEW_PIN_DUE = { ...PIN_REQUIRED, newPinDue: true } as const;

afterEach(cleanup);

/**
 * The first part of each entry fills the test's title. The card settings need a wrapper for their
 * onNavigate prop, which may do nothing because the tests read the destination from module().
 */
const PAGES: [string, ComponentType][] = [
  ['home', OverviewPage],
  ['drive', SpacePage],
  ['vault', VaultHomePage],
  ['cloud', CloudPage],
  ['conversations', ConversationPage],
  ['card drawer', CardStatusDrawer],
  ['card settings', () => <HardwareSettings onNavigate={() => undefined} />],
];

it.each(PAGES)(
  'leads from the %s page to the new PIN that is due, and asks for no other',
  async (_, Page) => {
    // The conversation status carries no newPinDue, so that page has to learn of the new PIN from
    // space.status and not from its own status.
    const { module } = await showScreen(<Page />, {
      'space.status': () => NEW_PIN_DUE,
      'vault.status': () => NEW_PIN_DUE,
      'conversation.status': () => PIN_REQUIRED,
    });
    for (const request of ['settings.hw.verify-pin', 'settings.hw.pin-required'] as const)
      expect(screen.queryByText(lookup(request))).toBeNull();
    // With hidden set, the query also matches buttons that the accessibility tree leaves out,
    // since the test takes no step to open the drawer.
    await userEvent.click(
      await screen.findByRole('button', { name: lookup('settings.rpin.forced.title'), hidden: true }),
    );
    expect(document.querySelector('input')).toBeNull();
    // The click has to leave two traces, the section and the item requested for it, which
    // toSettings in useCardWay sets one after the other.
    expect([module(), takeSettingsItem()]).toEqual(['settings', 'pin']);
  },
);

it.each(PAGES)('names the same way out of a lost card on the %s page', async (_, Page) => {
  // Vault and conversation wrap the card's status in a kind of their own, while the drive reports
  // card-lost directly. The pages must reach the same way out from either shape.
  const shut = () => ({ kind: 'card', card: { kind: 'card-lost' } }) as const;
  const { module } = await showScreen(<Page />, {
    'space.status': () => ({ kind: 'card-lost' }),
    'vault.status': shut,
    'conversation.status': shut,
  });
  expect(screen.getByText(lookup('activation.result.blocked.lost'))).toBeTruthy();
  await userEvent.click(screen.getByText(lookup('settings.lost.recover.title')));
  expect([module(), takeSettingsItem()]).toEqual(['settings', 'loss']);
});

it('takes the field from a request for the PIN that is open already', async () => {
  const { module, send } = await showScreen(<SpacePage />, {
    'space.status': () => PIN_REQUIRED,
    'space.open': () => ({ needsPin: true, status: PIN_REQUIRED }),
  });
  // The answer to space.open brings up the PIN field. The check that follows matters, because
  // without a field to begin with, its absence later would prove nothing.
  await userEvent.click(screen.getByRole('button', { name: lookup('space.action.open') }));
  expect(document.querySelector('input')).toBeTruthy();
  await send('host.space.status', NEW_PIN_DUE);
  // The field may vanish a little after the status has been sent, hence the wait instead of a
  // single look.
  await waitFor(() => expect(document.querySelector('input')).toBeNull());
  await userEvent.click(
    screen.getByRole('button', { name: lookup('settings.rpin.forced.title'), hidden: true }),
  );
  expect([module(), takeSettingsItem()]).toEqual(['settings', 'pin']);
});

it('asks for the PIN again as soon as the status does', async () => {
  const { send } = await showScreen(<CardStatusDrawer />, { 'space.status': () => NEW_PIN_DUE });
  // A function, so that each call searches the page afresh; a stored result would still show the
  // state before the new status.
  const verifyPin = () => screen.queryByText(lookup('drawer.card-status.action.verify-pin'));
  expect(verifyPin()).toBeNull();
  await send('host.space.status', PIN_REQUIRED);
  expect(verifyPin()).toBeTruthy();
});
