import type { GmCardPort } from '@corvel/card-host';

const BATCH_CALLS = 96;

/** A port that doesn't join calls takes each as an operation of its own. */
export function asOneOperation<T>(
  card: Partial<Pick<GmCardPort, 'batch'>>,
  work: () => Promise<T>,
): Promise<T> {
  return card.batch ? card.batch(work) : work();
}

/**
 * Runs a long row of card calls as card operations of about a hundred calls each: presence is read between them, so
 * that a card pulled meanwhile is noticed, and not after every call, since each read costs calls of its own.
 * `steps` yields the number of card calls it made since it last did. Sealing or opening many small objects is such
 * a row as well.
 */
export async function inBatches<T>(card: GmCardPort, steps: AsyncGenerator<number, T, void>): Promise<T> {
  for (;;) {
    const end = await asOneOperation(card, async () => {
      for (let calls = 0; calls < BATCH_CALLS; ) {
        const step = await steps.next();
        if (step.done) return step;
        calls += step.value;
      }
      return null;
    });
    if (end) return end.value;
  }
}
