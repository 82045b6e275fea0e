import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { CreatedPage } from "../faces/createdPage";
import type { PageSize, ParaFormat } from "../word-reading/model";
import { drawLine, lineMetrics, offsetInLine, type Word } from "./wordLines";

/** Where text gives way to a table. */
export interface Zone {
  readonly page: CreatedPage;
  readonly x1: number;
  readonly x2: number;
  readonly top: number;
  readonly bottom: number;
}

const MAX_ZONES = 500;
/** Text stands in no narrower place beside a table. */
const LEAST_INTERVAL = 30;

/** The pages of a document as they fill up from the top. */
export class PageFlow {
  #size: PageSize;
  page: CreatedPage;
  /** Where the next line begins, from the bottom of the page. */
  y: number;
  readonly #pages: CreatedPage[] = [];
  readonly #zones: Zone[] = [];

  constructor(
    private readonly document: PDFDocument,
    size: PageSize,
  ) {
    this.#size = size;
    this.y = this.top;
    this.page = this.#addPage();
  }

  get width(): number {
    return this.#size.width;
  }

  get height(): number {
    return this.#size.height;
  }

  /** On all four sides. */
  get margin(): number {
    const { width, height, margin } = this.#size;
    return Math.min(margin, width / 4, height / 4);
  }

  /** Between the margins. */
  get room(): number {
    return this.width - 2 * this.margin;
  }

  get top(): number {
    return this.height - this.margin;
  }

  #addPage(): CreatedPage {
    const page = new CreatedPage(this.document, this.width, this.height);
    this.#pages.push(page);
    return page;
  }

  /** Goes on to a new page when so much doesn't fit on this one. */
  makeRoom(height: number): void {
    if (this.y - height >= this.margin || this.y >= this.top) return;
    this.page = this.#addPage();
    this.y = this.top;
  }

  /** With a size, that page and all after it have it. */
  newPage(isAlways: boolean, size = this.#size): void {
    const isBlank = this.y >= this.top && this.page.isBlank;
    this.#size = size;
    if (isAlways || !isBlank) this.page = this.#addPage();
    else this.page.resize(size.width, size.height);
    this.y = this.top;
  }

  addZone(zone: Zone): void {
    if (this.#zones.length < MAX_ZONES) this.#zones.push(zone);
  }

  get hasZones(): boolean {
    return this.#zones.some(({ page }) => page === this.page);
  }

  line(words: readonly Word[], format: ParaFormat): void {
    const { height, drop } = lineMetrics(words, format);
    this.makeRoom(height);
    this.y -= height;
    drawLine(this.page, words, this.margin + offsetInLine(words, this.room, format.align), this.y + drop);
  }

  /** Draws words around the tables of the page. */
  around(words: readonly Word[], format: ParaFormat): void {
    const rest = words.toReversed();
    for (let next = rest.at(-1); next; next = rest.at(-1)) {
      const { height } = lineMetrics([next], format);
      this.makeRoom(height);
      const band = this.#zones.filter(
        ({ page, top, bottom }) => page === this.page && top > this.y - height && bottom < this.y,
      );
      const free = this.#freeIntervals(band);
      const { w } = next;
      const isTooNarrow = band.length > 0 && free.every(([from, to]) => to - from < w);
      if (isTooNarrow) this.y = Math.min(...band.map(({ bottom }) => bottom));
      else this.#fillBand(rest, free, format);
    }
  }

  #freeIntervals(band: readonly Zone[]): (readonly [from: number, to: number])[] {
    const free: (readonly [number, number])[] = [];
    let from = this.margin;
    for (const { x1, x2 } of band.toSorted((a, b) => a.x1 - b.x1)) {
      free.push([from, Math.min(x1, this.margin + this.room)]);
      from = Math.max(from, x2);
    }
    free.push([from, this.margin + this.room]);
    return band.length === 0 ? free : free.filter(([start, end]) => end - start >= LEAST_INTERVAL);
  }

  /** Takes the words off the end of `rest`. A word that fits nowhere stands in the first interval. */
  #fillBand(rest: Word[], free: readonly (readonly [number, number])[], format: ParaFormat): void {
    const top = this.y;
    for (const [at, [from, to]] of free.entries()) {
      const line: Word[] = [];
      let x = from;
      let next = rest.at(-1);
      for (; next && !next.br; next = rest.at(-1)) {
        if (x + next.w > to && (line.length > 0 || at > 0)) break;
        line.push(next);
        x += next.w + next.space;
        rest.pop();
      }
      if (line.length > 0) {
        const { height, drop } = lineMetrics(line, format);
        drawLine(this.page, line, from + offsetInLine(line, to - from, format.align), top - height + drop);
        this.y = Math.min(this.y, top - height);
      }
      if (!next?.br) continue;
      rest.pop();
      return;
    }
  }

  finish(): void {
    for (const page of this.#pages) page.finish();
  }
}
