/*
 * Runs the whole client and checks what its page learns about the card through `card.presence`
 * events and snapshots. The first test plays through insertion, removal, a swap, a second card and
 * passing faults; the others check how injected card states behave with and without a real card
 * source. Each test leaves its client in `client` for the hook to stop.
 */
import type { RendererCardEvent } from '@corvel/shell-contract/card-presence';
import { afterEach, expect, it } from 'vitest';
import { type Client, startClient } from '../client/start-client';
import { soon } from './soon';

let client: Client;
afterEach(() => client.stop());

/** Each event in a word or two. */
function told(event: RendererCardEvent): string {
  switch (event.type) {
    case 'inserted':
    case 'state-changed':
    case 'fault':
      return `${event.type} ${event.card.serial} ${event.card.state}`;
    case 'removed':
      // A removal with a blank serial leaves a space at the end, which is cut so that it reads
      // just `removed`.
      return `removed ${event.serial}`.trimEnd();
    default:
      return event.type;
  }
}

it('shows each card that comes, goes or fails, in order', async () => {
  client = await startClient({ card: 'none' });
  const { card, power } = client;
  const events = () =>
    client.events('card.presence').map(({ payload }) => told(payload as RendererCardEvent));
  /** What the page is told from now on; a resumed client reads the card's state at once. */
  const after = async (act: () => void, ...expected: string[]) => {
    // The count is taken before acting, so that the comparison covers just the events that follow.
    const before = events().length;
    act();
    await soon(() => expect(events().slice(before)).toEqual(expected));
  };
  const own = card.identity().serial;
  const sound = 'present-inactive';

  await after(card.insert, 'detecting', `inserted ${own} ${sound}`);
  await after(card.pull, `removed ${own}`);
  await after(card.insert, 'detecting', `inserted ${own} ${sound}`);

  card.swap();
  // Read after the swap, since `identity` speaks for the card now in place; `own` keeps the first
  // card's serial for the removal.
  const other = card.identity().serial;
  await after(power.resume, `removed ${own}`, `inserted ${other} ${sound}`);

  card.addSecond();
  await after(power.resume, 'multi-card-detected');
  await after(card.pullSecond, `state-changed ${other} ${sound}`);

  card.fault({ fn: 'QCRDCheckCardPresent', call: 1, how: 17 });
  // Both orders concern the same function, for its first and second call from now on. Nothing is
  // pulled or inserted: the regular reads run into the faults, and once these are used up the card
  // is reported sound again.
  for (const call of [1, 2]) card.fault({ fn: 'QCRDQueryCardInfo', call, how: 17 });
  await after(
    () => undefined,
    `state-changed ${other} present-fault`,
    `fault ${other} present-fault`,
    `state-changed ${other} ${sound}`,
  );
  expect(await client.invoke('card.presenceSnapshot')).toMatchObject({
    result: { serial: other, state: sound },
  });
});

it('never takes an injected card for a real one', async () => {
  client = await startClient();
  const snapshot = async () => (await client.invoke('card.presenceSnapshot')) as { result: unknown };
  // The real card must have arrived first, or the snapshot would be null and the refusal below
  // would not show a real card being protected.
  await soon(async () => expect((await snapshot()).result).not.toBeNull());
  expect(await client.invoke('dev.inject', { kind: 'card', state: 'locked' })).toMatchObject({
    ok: false,
    error: { code: 'E_HANDLER', message: expect.stringContaining('卡态注入被拒绝') },
  });
  // The refusal concerns card states; a preflight state can still be injected beside a real card.
  await client.invoke('dev.inject', { kind: 'preflight', blocked: true });
  expect(await client.invoke('card.preflightSnapshot')).toMatchObject({ result: { blocked: true } });
  // Two events, one `detecting` and one `inserted`, are those of the real card; the refused
  // injection has added none.
  expect(await client.invoke('card.realSourceStats')).toMatchObject({
    result: { enabled: true, tier: 'non-sensitive', cardEvents: 2, byType: { detecting: 1, inserted: 1 } },
  });
});

it('takes injected cards without a card host', async () => {
  // With this setting the real card source is off, so the same kind of injection that is refused
  // above goes through.
  client = await startClient({ env: { CVL_NATIVE_HOST: '0' } });
  expect(await client.invoke('dev.inject', { kind: 'card', state: 'multi-card' })).toMatchObject({
    ok: true,
  });
  await soon(() => expect(client.events('card.presence')).toHaveLength(1));
  expect(await client.invoke('card.realSourceStats')).toMatchObject({ result: { enabled: false } });
});
