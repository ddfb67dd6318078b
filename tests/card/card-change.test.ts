/*
 * Starts a watched card with event-driven presence, then swaps and pulls the simulated card and
 * compares the types of the events told to the pages.
 */
import { expect, it, vi } from 'vitest';
import { cardHostProgram, startWatchedCard } from './card-host-process';
import { soon } from './soon';

it('sees a swap by the driver’s own word, long before the next read is due', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const program = cardHostProgram();
  const { card, events, stop } = startWatchedCard(program, {
    eventDrivenPresence: true,
    tiers: { nonSensitiveMs: 60_000 },
  });
  const told = () => events.map(({ type }) => type);
  await soon(() => expect(told()).toEqual(['detecting', 'inserted']));
  // An entry without `end` is a call still under way, so the swap falls into the driver's open
  // wait.
  await soon(() =>
    expect(card.log().at(-1)).toEqual({ fn: 'QCRDWaitCardChange', begin: expect.any(Number) }),
  );
  card.swap();
  await soon(() => expect(told().slice(2)).toEqual(['removed', 'inserted']));
  card.pull();
  await soon(() => expect(told().slice(4)).toEqual(['removed']));
  await stop();
  program.remove();
});
