import { randomUUID } from 'node:crypto';
import type { AppUpdateReport } from '@corvel/contract';
import type { Collection, Store } from '../frame/store';

const LATEST = 'latest';

/** The release on offer, and what clients have told about their updates. */
export class Updates {
  private readonly offers: Collection<{ info: object | null }>;
  private readonly received: Collection<AppUpdateReport>;

  constructor(store: Store) {
    this.offers = store.collection('update-offers');
    this.received = store.collection('update-reports');
  }

  /** Every check gets it as given, whichever version asks; null for no update. */
  offer(info: object | null): void {
    this.offers.put(LATEST, { info });
  }

  offered(): object | null {
    return this.offers.get(LATEST)?.info ?? null;
  }

  note(report: AppUpdateReport): void {
    this.received.put(randomUUID(), report);
  }

  /** In the order of their arrival. */
  reports(): AppUpdateReport[] {
    return Array.from(this.received.entries(), ([, report]) => report);
  }
}
