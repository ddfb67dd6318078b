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
      for (const item of this.all()) this.add(item);
    }
    return [...this.few];
  }

  add(item: T): void {
    const { few, limit, order } = this;
    if (!few || (few.length === limit && order(item, few.at(-1)!) >= 0)) return;
    this.few = [...few, item].sort(order).slice(0, limit);
  }

  remove(item: T): void {
    if (this.few?.includes(item)) this.few = null;
  }
}
