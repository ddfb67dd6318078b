/** Keeps the latest items, oldest first. */
export class BoundedList<Item> {
  private items: Item[] = [];

  constructor(private readonly capacity: number) {}

  /** Gives the item that had to go for it. */
  push(item: Item): Item | undefined {
    this.items.push(item);
    return this.items.length > this.capacity ? this.items.shift() : undefined;
  }

  list(): readonly Item[] {
    return Object.freeze([...this.items]);
  }

  clear(): void {
    this.items = [];
  }
}
