/*
 * Finds the fonts in a form's default resources by name and lets field text be measured and
 * encoded with them. A lookup wraps the font dictionary with its metrics and remembers the
 * outcome, so repeated names cost one read. Callers should ask whether a font has a character
 * before they measure or encode it.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { FontInfo } from "../../content/font-metrics/fontInfo";
import { FontCache } from "../../content/font-metrics/resourceScope";
import { bytesString } from "../../frame/dictionaryEntries";
import type { LetterFont } from "./fieldDrawing";

/** The fonts that the fields of a form name. */
export class OwnFonts {
  readonly #cache: FontCache;
  readonly #fonts: PDFDict | null;
  readonly #found = new Map<string, OwnFont | null>();

  constructor(
    private readonly document: PDFDocument,
    form: PDFDict | null,
  ) {
    this.#cache = new FontCache(document);
    const resources = form && dictEntry(form, "DR");
    this.#fonts = resources && dictEntry(resources, "Font");
  }

  find(name: string): OwnFont | null {
    const known = this.#found.get(name);
    // Undefined means not asked for yet; null is a remembered miss and isn't read again.
    const font = known === undefined ? this.#read(name) : known;
    this.#found.set(name, font);
    return font;
  }

  #read(name: string): OwnFont | null {
    const stored = this.#fonts?.get(PDFName.of(name));
    const font = this.document.context.lookup(stored);
    if (!stored || !(font instanceof PDFDict)) return null;
    return new OwnFont(
      stored instanceof PDFRef ? stored : this.document.context.register(stored),
      this.#cache.get(font),
    );
  }
}

class OwnFont implements LetterFont {
  constructor(
    readonly ref: PDFRef,
    private readonly info: FontInfo,
  ) {}

  has(character: string): boolean {
    return this.info.encode(character) !== null;
  }

  width(text: string, size: number): number {
    const codes = this.info.codes(this.#bytes(text));
    // Widths count in parts of the font size: codes of 0.5 and 0.25 at size 10 make 7.5.
    return size * codes.reduce((width, { code }) => width + this.info.width(code), 0);
  }

  encoded(text: string): string {
    return String(bytesString(this.#bytes(text)));
  }

  #bytes(text: string): Uint8Array {
    // Text that can't be encoded becomes empty as a whole, with width 0.
    return this.info.encode(text) ?? new Uint8Array();
  }
}
