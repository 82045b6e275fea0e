import { type GlyphMatrix, GlyphPathWriter } from "./glyphPath";

/** Where a font file and its glyphs stop, unless a caller allows more. */
export const MAX_FONT_BYTES = 4_194_304;
export const MAX_GLYPHS = 20_000;

export interface FontLimits {
  readonly bytes: number;
  readonly glyphs: number;
}

export const FONT_LIMITS: FontLimits = { bytes: MAX_FONT_BYTES, glyphs: MAX_GLYPHS };

export const MAX_COMMANDS = 20_000;
export const MAX_CALL_DEPTH = 10;

/** A font whose glyphs are small programs. Glyphs are counted from 1; 0 is none. */
export interface GlyphProgram {
  /** One more than there are. */
  readonly numGlyphs: number;
  glyphByName(name: string): number;
  glyphByBuiltinCode(code: number): number;
  /** Only fonts of CIDs have it. */
  glyphByCid?(cid: number): number;
  /** PDF path operators in thousandths of an em. */
  outline(glyph: number): string;
  advance(glyph: number): number;
}

export interface DrawnGlyph {
  readonly outline: string;
  readonly advance: number;
}

const BLANK: DrawnGlyph = { outline: "", advance: 0 };

/** Draws each glyph once. A damaged one keeps what it drew before the fault. */
export class GlyphCache {
  private readonly drawn = new Map<number, DrawnGlyph>();

  constructor(
    private readonly count: number,
    private readonly matrixOf: (glyph: number) => GlyphMatrix,
    /** Gives the advance in the program's units. */
    private readonly draw: (glyph: number, path: GlyphPathWriter) => number,
  ) {}

  get(glyph: number): DrawnGlyph {
    if (!(glyph >= 1 && glyph <= this.count)) return BLANK;
    const known = this.drawn.get(glyph);
    if (known) return known;
    const matrix = this.matrixOf(glyph);
    const path = new GlyphPathWriter(matrix);
    const advance = this.draw(glyph, path) * matrix[0];
    const made = { outline: path.text, advance: Number.isFinite(advance) ? advance : 0 };
    this.drawn.set(glyph, made);
    return made;
  }
}
