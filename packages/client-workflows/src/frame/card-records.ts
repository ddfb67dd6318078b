/** One record for each card, kept as it was when it was put. */
export class CardRecords<Entry extends { cardId: string }> {
  private readonly entries = new Map<string, Entry>();

  get(cardId: string): Entry | null {
    const entry = this.entries.get(cardId);
    return entry ? { ...entry } : null;
  }

  put(entry: Entry): void {
    this.entries.set(entry.cardId, { ...entry });
  }

  clear(cardId: string): void {
    this.entries.delete(cardId);
  }
}
