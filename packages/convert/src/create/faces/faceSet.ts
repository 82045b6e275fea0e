import { writeFaceObjects } from "@quorvel/annotations/pdf/faceObjects";
import { StandardFont } from "@quorvel/editing/pages/output/pageDrawing";
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import type { PDFDocument, PDFRef, StandardFonts } from "@quorvel/pdf/library/pdfLibrary";

import { CreateError, MAX_TEXT, type NoteLeftOut, noteNothing } from "../source-files/sourceFileLimits";

/** Regular, bold, italic, and both. */
export type FaceVariant = "r" | "b" | "i" | "bi";

export interface CreatedFileOptions {
  /** Gives a TrueType file for each style. Asked for only when the standard fonts lack a character. */
  readonly unicodeFonts?: () => Promise<Readonly<Record<FaceVariant, Uint8Array>>>;
  readonly leftOut?: NoteLeftOut;
}

/** What a text asks of its font. */
export interface FontWish {
  /** The name in the file that the text is from. */
  readonly font?: string;
  readonly bold?: boolean;
  readonly italic?: boolean;
}

/** A font that texts of the new PDF are measured and drawn with. */
export interface Face {
  readonly ref: PDFRef;
  /** What pages call it. */
  readonly name: string;
  width(text: string, size: number): number;
  /** The operand that shows a text. */
  shown(text: string): string;
}

export type FontFamily = "sans" | "serif" | "mono";

const MONO = /courier|consolas|lucida console|liberation mono|cousine|monaco|menlo|typewriter|mono\b/;
const SERIF =
  /times|cambria|georgia|garamond|palatino|book antiqua|bookman|liberation serif|caladea|tinos|serif|minion|baskerville/;
const LONGEST_NAME = 64;

/** Which of the standard fonts is most like the one of that name. */
export function familyOf(font: string): FontFamily {
  const name = font.slice(0, LONGEST_NAME).toLowerCase();
  if (MONO.test(name)) return "mono";
  return SERIF.test(name) && !name.includes("sans") ? "serif" : "sans";
}

const STANDARD_FONTS: Readonly<Record<FontFamily, Readonly<Record<FaceVariant, `${StandardFonts}`>>>> = {
  sans: { r: "Helvetica", b: "Helvetica-Bold", i: "Helvetica-Oblique", bi: "Helvetica-BoldOblique" },
  serif: { r: "Times-Roman", b: "Times-Bold", i: "Times-Italic", bi: "Times-BoldItalic" },
  mono: { r: "Courier", b: "Courier-Bold", i: "Courier-Oblique", bi: "Courier-BoldOblique" },
};

function styleOf({ bold, italic }: FontWish): FaceVariant {
  if (bold) return italic ? "bi" : "b";
  return italic ? "i" : "r";
}

/** What doesn't show is left out, and what only parts words is a blank. */
export function shownText(text: string): string {
  return text.replace(/\p{Cf}/gu, "").replace(/\s/g, " ");
}

class StandardFace implements Face {
  readonly #font: StandardFont;
  readonly #widths = new Map<string, number>();

  constructor(
    document: PDFDocument,
    readonly name: `${StandardFonts}`,
  ) {
    this.#font = new StandardFont(document, name);
  }

  get ref(): PDFRef {
    return this.#font.ref;
  }

  hasAll(text: string): boolean {
    for (const character of text) if (!this.#font.has(character)) return false;
    return true;
  }

  /** Letter by letter, as it is drawn: the font's own measure counts with kerning. */
  width(text: string, size: number): number {
    let sum = 0;
    for (const character of text) {
      let width = this.#widths.get(character);
      if (width === undefined) {
        width = this.#font.width(this.#font.drawable(character), 1);
        this.#widths.set(character, width);
      }
      sum += width;
    }
    return sum * size;
  }

  shown(text: string): string {
    return this.#font.encoded(this.#font.drawable(text));
  }
}

const MISSING = "?";

class UnicodeFace implements Face {
  readonly name: string;
  readonly ref: PDFRef;
  readonly #face: EmbeddedFace;

  constructor(
    private readonly document: PDFDocument,
    style: FaceVariant,
    file: Uint8Array,
    private readonly leftOut: NoteLeftOut,
  ) {
    this.name = `Unicode-${style}`;
    this.ref = document.context.nextRef();
    this.#face = new EmbeddedFace(readTrueType(file), this.name);
  }

  width(text: string, size: number): number {
    return (this.#face.width(this.#drawable(text)) * size) / 1000;
  }

  shown(text: string): string {
    for (const character of text) if (!this.#face.has(character.codePointAt(0)!)) this.leftOut("character");
    return `<${this.#face.encode(this.#drawable(text))}>`;
  }

  #drawable(text: string): string {
    return Array.from(text, (character) => (this.#face.has(character.codePointAt(0)!) ? character : MISSING)).join("");
  }

  finish(): void {
    writeFaceObjects(this.document.context, this.#face.parts(), this.ref);
  }
}

/** The fonts of a new PDF: those that every reader has, and one of its own for what they lack. */
export class FaceSet {
  readonly #standard = new Map<string, StandardFace>();
  readonly #unicode = new Map<FaceVariant, UnicodeFace>();

  constructor(
    private readonly document: PDFDocument,
    private readonly files: Readonly<Record<FaceVariant, Uint8Array>> | null,
    private readonly leftOut: NoteLeftOut = noteNothing,
  ) {}

  standardFace(wish: FontWish): StandardFace {
    const name = STANDARD_FONTS[familyOf(wish.font ?? "")][styleOf(wish)];
    const known = this.#standard.get(name);
    if (known) return known;
    const face = new StandardFace(this.document, name);
    this.#standard.set(name, face);
    return face;
  }

  /** The one that has all characters of the text, where there is one. */
  faceFor(text: string, wish: FontWish): Face {
    const standard = this.standardFace(wish);
    if (!this.files || standard.hasAll(text)) return standard;
    const style = styleOf(wish);
    const known = this.#unicode.get(style);
    if (known) return known;
    const face = new UnicodeFace(this.document, style, this.files[style], this.leftOut);
    this.#unicode.set(style, face);
    return face;
  }

  /** Writes the fonts into the document, once everything is drawn. */
  finish(): void {
    for (const face of this.#unicode.values()) face.finish();
  }
}

/** The fonts for these texts, which are all that will be drawn. */
export async function buildFaceSet(
  document: PDFDocument,
  texts: Iterable<string>,
  { unicodeFonts, leftOut }: CreatedFileOptions,
): Promise<FaceSet> {
  const plain = new FaceSet(document, null);
  const standard = plain.standardFace({});
  let length = 0;
  let isPlain = true;
  for (const text of texts) {
    length += text.length;
    if (length > MAX_TEXT) throw new CreateError("The file has more than 10 million characters of text.");
    isPlain &&= standard.hasAll(shownText(text));
  }
  return isPlain || !unicodeFonts ? plain : new FaceSet(document, await unicodeFonts(), leftOut);
}
