import { firstIndexInSorted } from "@quorvel/core/sortedList";
import type { RecordedLine, RecordedPiece } from "./pageRecord";

/** Text as a page's content shows it in one go. */
export interface TextShow extends Pick<RecordedPiece, "x" | "w" | "text"> {
  readonly top: number;
  readonly size: number;
  readonly bold: boolean;
  readonly italic: boolean;
}

/** Shares of the text's size: how far apart the heights and the sizes of one line's pieces may be. */
const MAX_DROP = 0.4;
const MAX_SIZE_CHANGE = 0.3;

type GrowingLine = { -readonly [Key in keyof RecordedLine]: RecordedLine[Key] } & {
  items: RecordedPiece[];
  readonly number: number;
};

/** Gathers the texts of a page into lines. */
export class LineBuilder {
  readonly #lines: GrowingLine[] = [];
  /** As `#lines`, from top to bottom, since a drawing may have tens of thousands. */
  readonly #byTop: GrowingLine[] = [];

  add({ x, w, text, top, size, bold, italic }: TextShow): void {
    const line = this.#lineAt(top, size);
    const piece = { x, w, text, ...(bold && { bold }), ...(italic && { italic }) };
    if (line) {
      line.x = Math.min(line.x, x);
      line.bold &&= bold;
      line.italic &&= italic;
      line.items.push(piece);
      return;
    }
    const begun = { x, top, size, bold, italic, items: [piece], number: this.#lines.length };
    this.#lines.push(begun);
    this.#byTop.splice(this.#firstFrom(top), 0, begun);
  }

  get lines(): RecordedLine[] {
    return this.#lines.map(({ number: _, items, ...line }) => ({ ...line, items: items.sort((a, b) => a.x - b.x) }));
  }

  /** Of several lines the one begun first. */
  #lineAt(top: number, size: number): GrowingLine | null {
    let found: GrowingLine | null = null;
    for (let index = this.#firstFrom(top - MAX_DROP * size); index < this.#byTop.length; index++) {
      const line = this.#byTop[index];
      if (line.top >= top + MAX_DROP * size) break;
      const fits = Math.abs(line.top - top) < MAX_DROP * size && Math.abs(line.size - size) < MAX_SIZE_CHANGE * size;
      if (fits && (!found || line.number < found.number)) found = line;
    }
    return found;
  }

  #firstFrom(top: number): number {
    return firstIndexInSorted(this.#byTop, (line) => line.top >= top);
  }
}
