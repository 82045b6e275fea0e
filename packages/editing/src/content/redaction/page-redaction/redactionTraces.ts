import type { PDFDict, PDFObject, PDFPageLeaf, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

/** Where else in the document the content that a redaction took out may still stand. */
export class RedactionTraces {
  /** What was drawn under the areas (pictures, forms, patterns), with the copy that is drawn now, if there is one. */
  readonly replaced = new Map<PDFObject, PDFRef | null>();
  /** By the page or form that holds them, the numbers of the marked content that lost something. */
  readonly marks = new Map<PDFPageLeaf | PDFStream, Set<number>>();
  /** Fonts whose glyphs are drawings, with the codes that were removed. */
  readonly drawnGlyphs = new Map<PDFDict, Set<number>>();
  /** All fonts that lost letters. */
  readonly fonts = new Set<PDFDict>();
  /** Annotations and form fields, as the lists of the document held them. */
  readonly annotations = new Set<PDFObject>();
  readonly pages = new Set<PDFPageLeaf>();

  addMark(owner: PDFPageLeaf | PDFStream, mark: number): void {
    addTo(this.marks, owner, mark);
  }

  addGlyph(font: PDFDict, code: number): void {
    addTo(this.drawnGlyphs, font, code);
  }
}

function addTo<Key>(sets: Map<Key, Set<number>>, key: Key, value: number): void {
  const set = sets.get(key) ?? new Set();
  sets.set(key, set.add(value));
}
