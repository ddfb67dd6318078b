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
 * Joins a long row of card calls into card operations of about a hundred calls each: presence is read between them,
 * and not after every call, since each read costs calls of its own. Whoever has begun one ends it.
 */
export class CardBatches {
  private calls = 0;
  private endOpen: (() => Promise<void>) | null = null;

  constructor(private readonly card: GmCardPort) {}

  /** Before a step that calls the card. */
  begin(): void {
    if (this.endOpen) return;
    let end = () => {};
    const ending = new Promise<void>((resolve) => {
      end = resolve;
    });
    const ended = asOneOperation(this.card, () => ending);
    this.endOpen = () => {
      end();
      return ended;
    };
  }

  /** After it, with the calls that it has made. */
  async count(calls: number): Promise<void> {
    this.calls += calls;
    if (this.calls >= BATCH_CALLS) await this.end();
  }

  async end(): Promise<void> {
    const { endOpen } = this;
    this.endOpen = null;
    this.calls = 0;
    await endOpen?.();
  }
}

/**
 * Runs `steps` in batches; it yields the number of card calls it made since it last did. Sealing or opening many
 * small objects is such a row as well.
 */
export async function inBatches<T>(card: GmCardPort, steps: AsyncGenerator<number, T, void>): Promise<T> {
  const batches = new CardBatches(card);
  try {
    for (;;) {
      batches.begin();
      const step = await steps.next();
      if (step.done) return step.value;
      await batches.count(step.value);
    }
  } finally {
    await batches.end();
  }
}
