import { joinedCodeOf } from "../../arabic/shaping/privateCodes";
import type { FontBox } from "../../programs/truetype/readTrueType";
import {
  type FaceParts,
  type FaceProgram,
  hexOf,
  type Type3Glyph,
  type Type3Parts,
  type0Parts,
  type3Parts,
} from "./faceParts";

export type FaceKind = "type0" | "type3";

/** The codes of a Type 3 face: 0 stands for no glyph, and readers take 32 for a blank. */
export const TYPE3_CODES: readonly number[] = Array.from({ length: 255 }, (_, i) => i + 1).filter(
  (code) => code !== 32,
);

const SOFT_HYPHEN = "\u00AD";

/** A hollow box for a private-use character that the user typed, whose own glyph no font of ours knows. */
const ESCAPED_GLYPH_PATH = [
  ...["80 0 m", "520 0 l", "520 700 l", "80 700 l", "h"],
  ...["130 50 m", "130 650 l", "470 650 l", "470 50 l", "h"],
].join("\n");
const ESCAPED_GLYPH_ADVANCE = 600;

/** A character of a letter that one glyph draws; its place is in thousandths of an em, from where the glyph stands. */
export interface GlyphPart {
  readonly char: string;
  readonly x: number;
  readonly y: number;
}

/** The glyphs of `encodeShared` have ids from here downwards: those above belong to hollow boxes. */
const FIRST_SHARED = -0x110000;

const NO_BYTES = new Uint8Array(0);

function isEscaped(codePoint: number): boolean {
  return joinedCodeOf(codePoint) !== null;
}

function codePointOf(char: string): number {
  return char.codePointAt(0) ?? 0;
}

/**
 * One font resource of generated PDF content: it turns text into the hex strings of show-text operators, keeps the
 * glyphs that were used, and gives the parts of a PDF font for exactly those.
 *
 * A "type0" face writes 2-byte glyph ids. A "type3" face hands out one-byte codes as characters come, at most 254:
 * `take` each character while choosing a face, `release` what another face draws after all, `encode` what is drawn.
 */
export class EmbeddedFace {
  readonly program: FaceProgram;
  /** The font's name in resource dictionaries. */
  readonly resourceName: string;
  /** For the callers' kerning; the face doesn't use it. */
  readonly kerningFace: string | null;
  readonly kind: FaceKind;
  /** Glyph id to the character that it was first used for. */
  readonly used = new Map<number, string>();
  /** Glyph id to its one-byte code; this and all below matter to Type 3 faces alone. */
  readonly codes = new Map<number, number>();
  /** Glyphs whose code reached the content and is theirs for good. */
  readonly written = new Set<number>();
  /** Glyphs that everyone released before they were written, the oldest first: their codes may go to others. */
  readonly spare = new Set<number>();
  /** Glyph id to the takes that no write or release has matched yet. */
  readonly pending = new Map<number, number>();

  /** The glyphs of `encodeShared`: their ids by what they draw and the character typed for it, and what they draw. */
  private readonly sharedIds = new Map<string, number>();
  private readonly sharedParts = new Map<number, readonly GlyphPart[]>();

  constructor(program: FaceProgram, resourceName: string, kerningFace: string | null = null, kind: FaceKind = "type0") {
    if (kind === "type3" && !program.outline) {
      throw new Error("EmbeddedFace: a Type 3 face needs the program's outlines");
    }
    this.program = program;
    this.resourceName = resourceName;
    this.kerningFace = kerningFace;
    this.kind = kind;
  }

  /** The glyph that draws a code point, 0 for none. The hollow boxes of a Type 3 face have negative ids. */
  glyphFor(codePoint: number): number {
    return this.kind === "type3" && isEscaped(codePoint) ? -codePoint : this.program.glyphFor(codePoint);
  }

  /** Whether the face can draw a code point now. */
  has(codePoint: number): boolean {
    const glyph = this.glyphFor(codePoint);
    if (glyph === 0) return false;
    if (this.kind === "type0") return true;
    return this.codes.has(glyph) || this.codes.size < TYPE3_CODES.length || this.spare.size > 0;
  }

  /** Whether the face can draw every character that shows. */
  hasAll(text: string): boolean {
    return [...text.replace(/[\u00AD\n\r]/g, "")].every((char) => this.has(codePointOf(char)));
  }

  /** As `has`, and keeps the character's code for the caller until it is encoded or released. */
  take(codePoint: number): boolean {
    if (!this.has(codePoint)) return false;
    if (this.kind === "type0") return true;
    return this.takeGlyph(this.glyphFor(codePoint), String.fromCodePoint(codePoint));
  }

  private takeGlyph(glyph: number, text: string): boolean {
    this.spare.delete(glyph);
    if (!this.codes.has(glyph) && !this.assignCode(glyph, text)) return false;
    this.pending.set(glyph, (this.pending.get(glyph) ?? 0) + 1);
    return true;
  }

  /** Keeps the codes for what `encodeShared` is to show. The letter's characters have been taken too. */
  takeShared(letter: string, typed: string): boolean {
    if (this.kind === "type0") return true;
    const taken: number[] = [];
    for (const { glyph, char } of this.sharedGlyphs(letter, typed)) {
      if (!this.takeGlyph(glyph, char)) {
        for (const given of taken) this.releaseGlyph(given);
        return false;
      }
      taken.push(glyph);
    }
    return true;
  }

  /** The first glyph draws the whole letter, the others nothing: readers copy one typed character from each. */
  private sharedGlyphs(letter: string, typed: string): { readonly glyph: number; readonly char: string }[] {
    return Array.from(typed, (char, index) => {
      const key = `${index === 0 ? letter : ""} ${char}`;
      const glyph = this.sharedIds.get(key) ?? FIRST_SHARED - this.sharedIds.size;
      this.sharedIds.set(key, glyph);
      return { glyph, char };
    });
  }

  /** Gives one `take` of a code point back. */
  release(codePoint: number): void {
    if (this.kind === "type3") this.releaseGlyph(this.glyphFor(codePoint));
  }

  private releaseGlyph(glyph: number): void {
    if (this.unpend(glyph) === 0 && this.codes.has(glyph) && !this.written.has(glyph)) this.spare.add(glyph);
  }

  /** Takes one off a glyph's pending takes and gives the rest. */
  unpend(glyph: number): number {
    const left = Math.max((this.pending.get(glyph) ?? 0) - 1, 0);
    if (left > 0) this.pending.set(glyph, left);
    else this.pending.delete(glyph);
    return left;
  }

  /** The code for the next new glyph of a Type 3 face; null when all are in use. */
  nextCode(): number | null {
    const fresh = TYPE3_CODES[this.codes.size];
    if (fresh !== undefined) return fresh;
    for (const glyph of this.spare) {
      this.spare.delete(glyph);
      const code = this.codes.get(glyph);
      if (code === undefined || this.written.has(glyph)) continue;
      this.codes.delete(glyph);
      this.used.delete(glyph);
      return code;
    }
    return null;
  }

  private assignCode(glyph: number, char: string): boolean {
    const code = this.nextCode();
    if (code === null) return false;
    this.codes.set(glyph, code);
    this.used.set(glyph, char);
    return true;
  }

  /** In thousandths of an em, as all measures below. */
  advance(char: string): number {
    const codePoint = codePointOf(char);
    if (this.kind === "type3" && isEscaped(codePoint)) return ESCAPED_GLYPH_ADVANCE;
    return this.scaled(this.program.advance(this.program.glyphFor(codePoint)));
  }

  width(text: string): number {
    return [...text].reduce((sum, char) => (char === SOFT_HYPHEN ? sum : sum + this.advance(char)), 0);
  }

  /** The box of what a character draws; null when it draws nothing. */
  inkBox(char: string): FontBox | null {
    const box = this.program.glyphBox?.(this.program.glyphFor(codePointOf(char)));
    if (!box) return null;
    const [xMin, yMin, xMax, yMax] = box;
    return [this.scaled(xMin), this.scaled(yMin), this.scaled(xMax), this.scaled(yMax)];
  }

  inkMiddle(char: string): number | null {
    const box = this.inkBox(char);
    return box && (box[0] + box[2]) / 2;
  }

  private scaled(value: number): number {
    return (value * 1000) / this.program.unitsPerEm;
  }

  /** The digits of the PDF hex string that shows the text. */
  encode(text: string): string {
    const chars = [...text].filter((char) => char !== SOFT_HYPHEN);
    return chars.map((char) => (this.kind === "type0" ? this.encodeGlyph(char) : this.encodeCode(char))).join("");
  }

  private encodeGlyph(char: string): string {
    const glyph = this.glyphFor(codePointOf(char));
    if (glyph !== 0 && !this.used.has(glyph)) this.used.set(glyph, char);
    return hexOf(glyph, 4);
  }

  private encodeCode(char: string): string {
    const glyph = this.glyphFor(codePointOf(char));
    if (glyph !== 0 && !this.codes.has(glyph)) this.assignCode(glyph, char);
    return this.writeCode(glyph);
  }

  private writeCode(glyph: number): string {
    const code = this.codes.get(glyph);
    if (code === undefined) return "00";
    this.written.add(glyph);
    this.spare.delete(glyph);
    this.unpend(glyph);
    return hexOf(code, 2);
  }

  /**
   * The digits of each glyph that shows a letter for which several characters were typed: one that draws it together with
   * its marks, and one that draws nothing for each character after the first. Null for a composite face, which has the
   * font's own glyphs alone, and when all codes are in use.
   */
  encodeShared(letter: string, typed: string, parts: readonly GlyphPart[]): readonly string[] | null {
    if (this.kind === "type0") return null;
    const glyphs = this.sharedGlyphs(letter, typed);
    if (!glyphs.every(({ glyph, char }) => this.codes.has(glyph) || this.assignCode(glyph, char))) return null;
    for (const { char } of parts) this.release(codePointOf(char));
    return glyphs.map(({ glyph }, index) => {
      this.sharedParts.set(glyph, index === 0 ? parts : []);
      return this.writeCode(glyph);
    });
  }

  get isUsed(): boolean {
    return this.used.size > 0;
  }

  /** The parts of a PDF font for the glyphs used so far. */
  parts(): FaceParts {
    if (this.kind === "type0") return type0Parts(this.program, this.used);
    const type3 = this.type3Parts();
    const { fontName, toUnicode, descriptor } = type3;
    return {
      baseFont: fontName,
      fontFile: NO_BYTES,
      cidToGidMap: NO_BYTES,
      widths: [],
      toUnicode,
      descriptor,
      type3,
    };
  }

  /** The parts of a Type 3 font: only what was written counts. */
  type3Parts(): Type3Parts {
    const glyphs = [...this.written].map((glyph) => ({
      code: this.codes.get(glyph)!,
      char: this.used.get(glyph)!,
      ...this.drawingOf(glyph),
    }));
    return type3Parts(this.program, glyphs);
  }

  private drawingOf(glyph: number): Pick<Type3Glyph, "width" | "path"> {
    const parts = this.sharedParts.get(glyph);
    if (parts) {
      const drawings = parts.map(({ char }) => this.drawingOf(this.glyphFor(codePointOf(char))));
      const paths = parts.map(({ x, y }, index) => movedPath(drawings[index]!.path, x, y));
      return { width: drawings[0]?.width ?? 0, path: paths.filter(Boolean).join("\n") };
    }
    if (glyph < 0) return { width: ESCAPED_GLYPH_ADVANCE, path: ESCAPED_GLYPH_PATH };
    return {
      width: Math.round(this.scaled(this.program.advance(glyph))),
      path: this.program.outline?.(glyph) ?? "",
    };
  }
}

/** Path operators take pairs of coordinates. */
function movedPath(path: string, x: number, y: number): string {
  const moved = (value: string, by: number) => Number((Number(value) + by).toFixed(2));
  return path.replace(/(-?[\d.]+) (-?[\d.]+)/g, (_, px: string, py: string) => `${moved(px, x)} ${moved(py, y)}`);
}
