import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { type ContentPart, partLabel } from "../rewriting/contentParts";
import { type CidReading, cidsOf } from "../rewriting/fontAdvances";
import { type EmbeddedLetters, embeddedLetters, encodingOf, isSymbolic } from "./embeddedLetters";
import { isFontEmbedded } from "./fontPrograms";
import { readShownTexts } from "./shownTexts";

/** What is wrong with the letters that a font in the file shows. */
export interface LetterFault {
  readonly font: PDFDict;
  readonly kind: "unreadable" | "missing" | "width" | "encoding";
  /** The codes, or the CIDs, concerned. */
  readonly codes: readonly number[];
}

export interface LetterFaults {
  readonly faults: readonly LetterFault[];
  /** The parts whose texts weren't read to their end. */
  readonly unread: readonly string[];
}

/** By how much widths may differ, in thousandths of the font size: programs and files round them. */
const TOLERANCE = 1.001;

/** Compares the texts of a document with the font programs that it carries. */
export function findLetterFaults(document: PDFDocument, parts: readonly ContentPart[]): LetterFaults {
  const fonts = new Map<PDFDict, ShownLetters | null>();
  const unread = parts.filter((part) => {
    return !readShownTexts(document, part, (font, bytes, isVisible) => {
      if (!fonts.has(font)) fonts.set(font, shownLetters(font));
      fonts.get(font)?.add(bytes, isVisible);
    });
  });
  const faults = [...fonts.values()].flatMap((letters) => letters?.faults() ?? []);
  return { faults, unread: unread.map(partLabel) };
}

/** Null for a font whose letters can't be compared: it isn't in the file, its letters are drawings, or its codes are unknown. */
function shownLetters(font: PDFDict): ShownLetters | null {
  if (nameEntry(font, "Subtype") === "Type3" || !isFontEmbedded(font)) return null;
  const cids = nameEntry(font, "Subtype") === "Type0" ? cidsOf(font) : undefined;
  return cids === null ? null : new ShownLetters(font, cids);
}

class ShownLetters {
  readonly #visible = new Set<number>();
  readonly #hidden = new Set<number>();

  constructor(
    private readonly font: PDFDict,
    private readonly cids: CidReading | undefined,
  ) {}

  add(bytes: Uint8Array, isVisible: boolean): void {
    const codes = isVisible ? this.#visible : this.#hidden;
    for (const code of this.cids?.read(bytes) ?? bytes) codes.add(code);
  }

  faults(): LetterFault[] {
    const { font } = this;
    const letters = embeddedLetters(font);
    if (!letters) return [{ font, kind: "unreadable", codes: [] }];
    const shown = new Set([...this.#visible, ...this.#hidden]);
    const missing = [...shown].filter((code) => letters.glyphsOf(code).length === 0);
    const wrong = this.cids?.vertical ? [] : [...this.#visible].filter((code) => hasOtherWidth(letters, code));
    const isUnclear = letters.ways !== undefined && !hasClearEncoding(font);
    const faults: LetterFault[] = [
      { font, kind: "encoding", codes: isUnclear ? [...shown] : [] },
      { font, kind: "missing", codes: missing },
      { font, kind: "width", codes: wrong },
    ];
    return faults.filter(({ codes }) => codes.length > 0);
  }
}

/** TrueType programs have their own codes for symbols. For letters the file must name them, each reader the same. */
function hasClearEncoding(font: PDFDict): boolean {
  if (isSymbolic(font)) return entryOf(font, "Encoding") === undefined;
  const { base } = encodingOf(font);
  return base === "WinAnsiEncoding" || base === "MacRomanEncoding";
}

function hasOtherWidth(letters: EmbeddedLetters, code: number): boolean {
  const glyphs = letters.glyphsOf(code);
  const stated = letters.statedWidth(code);
  return glyphs.length > 0 && glyphs.every((glyph) => !(Math.abs(letters.advance(glyph) - stated) <= TOLERANCE));
}
