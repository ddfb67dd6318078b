/** The first few of many in some order. All are gone through only at first, and after one of the few has left. */
export class Leaders<T> {
  private few: T[] | null = null;

  constructor(
    private readonly limit: number,
    private readonly order: (a: T, b: T) => number,
    private readonly all: () => Iterable<T>,
  ) {}

  list(): readonly T[] {
    if (!this.few) {
      this.few = [];
      // The leaders tend to have come last: from there, nearly all others are turned down by one comparison.
      for (const item of [...this.all()].reverse()) this.add(item);
    }
    return [...this.few];
  }

  /** One has come, gone, or taken another's place. */
  change(before: T | undefined, after: T | undefined): void {
    if (before && this.few?.includes(before)) {
      const isStillAmongThem = after && this.order(after, before) <= 0;
      this.few = isStillAmongThem ? this.few.filter((item) => item !== before) : null;
    }
    if (after) this.add(after);
  }

  private add(item: T): void {
    const { few, limit, order } = this;
    if (!few || (few.length === limit && order(item, few.at(-1)!) >= 0)) return;
    this.few = [...few, item].sort(order).slice(0, limit);
  }
}
