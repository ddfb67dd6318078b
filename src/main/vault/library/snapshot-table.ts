/** About 200 KiB of assets: parsed or written out in a millisecond. */
const PIECE_RECORDS = 256;
const COMMA = Buffer.from(',');

/** Records that follow each other in the snapshot, and their text: `"id":{…},"id":{…}`. */
interface Piece<R> {
  records: Map<string, R>;
  text: Uint8Array;
}

/** A change whose text is ready, and which counts only once it is applied. */
export interface StagedChange {
  texts: Uint8Array[];
  apply(): void;
}

/** One table of the snapshot. It keeps its text in encoded pieces, of which a change renews one. */
export class SnapshotTable<R> {
  private pieces: Piece<R>[] = [];
  private readonly pieceOf = new Map<string, Piece<R>>();

  get size(): number {
    return this.pieceOf.size;
  }

  get(id: string): R | undefined {
    return this.pieceOf.get(id)?.records.get(id);
  }

  has(id: string): boolean {
    return this.pieceOf.has(id);
  }

  /** In the order in which they came. */
  *values(): Generator<R> {
    for (const { records } of this.pieces) yield* records.values();
  }

  /** Takes the text between the table's braces, a piece at each step; every id begins with `idPrefix`. */
  *load(body: Buffer, idPrefix: string): Generator<Iterable<R>> {
    // A quotation mark within a text is escaped, so this stands between two records and nowhere else.
    const boundary = Buffer.from(`},"${idPrefix}`);
    for (let start = 0; start < body.length; ) {
      let brace = start;
      for (let count = 0; count < PIECE_RECORDS && brace >= 0; count++)
        brace = body.indexOf(boundary, brace + 1);
      const text = body.subarray(start, brace < 0 ? body.length : brace + 1);
      const piece = { records: new Map(Object.entries<R>(JSON.parse(`{${text}}`))), text };
      this.pieces.push(piece);
      for (const id of piece.records.keys()) this.pieceOf.set(id, piece);
      start += text.length + COMMA.length;
      yield piece.records.values();
    }
  }

  /** The text between the table's braces. */
  texts(): Uint8Array[] {
    return joined(this.pieces.map(({ text }) => text));
  }

  /** One at a time: applied or dropped before the next. */
  stage(id: string, record: R | null): StagedChange {
    const last = this.pieces.at(-1);
    const known = this.pieceOf.get(id) ?? (last && last.records.size < PIECE_RECORDS ? last : undefined);
    const piece = known ?? { records: new Map<string, R>(), text: new Uint8Array() };
    const records = new Map(piece.records);
    if (record === null) records.delete(id);
    else records.set(id, record);
    const text = Buffer.from(JSON.stringify(Object.fromEntries(records)).slice(1, -1));
    const pieces = (known ? this.pieces : [...this.pieces, piece]).filter(
      (each) => each !== piece || records.size > 0,
    );
    return {
      texts: joined(pieces.map((each) => (each === piece ? text : each.text))),
      apply: () => {
        Object.assign(piece, { records, text });
        this.pieces = pieces;
        if (record === null) this.pieceOf.delete(id);
        else this.pieceOf.set(id, piece);
      },
    };
  }
}

function joined(texts: Uint8Array[]): Uint8Array[] {
  return texts.flatMap((text, index) => (index === 0 ? [text] : [COMMA, text]));
}
