import type { Matrix } from "@quorvel/core/geometry/geometry";
import { composeMatrices, IDENTITY_MATRIX, translationMatrix } from "@quorvel/core/geometry/matrix";
import type { ShownGlyph, VectorFont } from "../fonts/vectorFaces";
import { type PageProgram, psMatrix } from "../pageProgram";
import { refuseVector, VECTOR_LIMITS, VectorRefusal } from "../vectorLimits";
import { colourCommand, type DrawingState, type VectorTextState } from "./drawingState";

/** The ways to draw glyphs; the one between the first two draws their edges. */
const [FILL, FILL_AND_STROKE, INVISIBLE] = [0, 2, 3];
/** The ways to draw that also clip stand behind those that don't. */
const CLIPPING = 4;

const OPERATORS: Readonly<Record<string, string>> = { m: "moveto", l: "lineto", c: "curveto", h: "closepath" };

/** Draws text as outlines. Each glyph is written once a page, as a procedure. */
export class GlyphDrawing {
  #matrix: Matrix = IDENTITY_MATRIX;
  #line: Matrix = IDENTITY_MATRIX;
  /** Glyphs that what follows the text is cut to. */
  #clip: string[] = [];
  #count = 0;
  readonly #fonts = new Map<VectorFont, number>();
  readonly #written = new Map<string, boolean>();

  constructor(private readonly program: PageProgram) {}

  begin(): void {
    this.place(IDENTITY_MATRIX);
    this.#clip = [];
  }

  end(): void {
    if (this.#clip.length > 0) this.program.write(`newpath ${this.#clip.join("\n")} clip newpath`);
    this.#clip = [];
  }

  place(matrix: Matrix): void {
    this.#matrix = matrix;
    this.#line = matrix;
  }

  moveLine(x: number, y: number): void {
    this.place(composeMatrices(translationMatrix(x, y), this.#line));
  }

  /** Moves on within a line; numbers in text arrays are thousandths of the font size, taken back. */
  moveBack(thousandths: number, { font, size, horizontalScale }: VectorTextState): void {
    const distance = (-thousandths / 1000) * size;
    if (font?.isVertical) this.#moveOn(0, distance);
    else this.#moveOn(distance * horizontalScale, 0);
  }

  /** Gives the state behind the text: its colour may have been set. */
  show(bytes: Uint8Array, state: DrawingState): DrawingState {
    const { text } = state;
    const { font, size, mode } = text;
    if (!font) refuseVector("text with no font set");
    const isDrawn = size !== 0 && mode !== INVISIBLE && mode !== INVISIBLE + CLIPPING;
    const isClipping = size !== 0 && mode >= CLIPPING;
    let { colour } = state;
    for (const glyph of readable(() => font.glyphs(bytes), "text that cannot be read")) {
      const name = isDrawn || isClipping ? this.#glyphName(font, glyph) : null;
      const matrix = composeMatrices(glyphMatrix(glyph, text), this.#matrix);
      this.#advance(glyph, text);
      if (!name || isFlatMatrix(matrix)) continue; // a flat one shows nothing, and stops a printer
      if (isDrawn && mode % CLIPPING === FILL && colour !== colourCommand(state.fill)) {
        colour = colourCommand(state.fill);
        this.program.write(colour);
      }
      if (isDrawn) this.program.write(`gsave ${drawing(mode % CLIPPING, name, psMatrix(matrix), state)} grestore`);
      if (isClipping) this.#clip.push(`matrix currentmatrix ${psMatrix(matrix)} concat ${name} setmatrix`);
    }
    return { ...state, colour };
  }

  /** Null for a glyph that draws nothing. */
  #glyphName(font: VectorFont, { id }: ShownGlyph): string | null {
    if (++this.#count > VECTOR_LIMITS.glyphs) refuseVector("too much text");
    const number = this.#fonts.get(font) ?? this.#fonts.size;
    this.#fonts.set(font, number);
    const name = `qo${number}g${id}`;
    const isKnown = this.#written.get(name);
    if (isKnown !== undefined) return isKnown ? name : null;
    const outline = readable(() => font.outline(id), "a glyph that cannot be read").trim();
    this.#written.set(name, outline !== "");
    if (outline === "") return null;
    const path = outline.split(/\s+/).map((token) => OPERATORS[token] ?? token);
    if (path.length > VECTOR_LIMITS.procedureItems) refuseVector("a glyph too large");
    this.program.write(`/${name} { ${path.join(" ")} } bind def`);
    return name;
  }

  #advance({ width, isSpace, vertical }: ShownGlyph, text: VectorTextState): void {
    const spacing = text.characterSpacing + (isSpace ? text.wordSpacing : 0);
    if (vertical) this.#moveOn(0, (vertical.w1 / 1000) * text.size + spacing);
    else this.#moveOn(((width / 1000) * text.size + spacing) * text.horizontalScale, 0);
  }

  #moveOn(x: number, y: number): void {
    this.#matrix = composeMatrices(translationMatrix(x, y), this.#matrix);
  }
}

/** Readers of fonts throw where a file is damaged. */
function readable<Result>(read: () => Result, reason: string): Result {
  try {
    return read();
  } catch (error) {
    throw error instanceof VectorRefusal ? error : new VectorRefusal(reason);
  }
}

/** From thousandths of the font size to the space of the text. */
function glyphMatrix({ vertical, stretch = 1 }: ShownGlyph, { size, horizontalScale, rise }: VectorTextState): Matrix {
  const scaled: Matrix = [(size * horizontalScale * stretch) / 1000, 0, 0, size / 1000, 0, rise];
  return vertical ? composeMatrices(translationMatrix(-vertical.vx, -vertical.vy), scaled) : scaled;
}

/** Lines are as wide as the page has them, so they are drawn in its space and not in that of the glyph. */
function drawing(mode: number, name: string, matrix: string, { fill, stroke }: DrawingState): string {
  if (mode === FILL) return `${matrix} concat newpath ${name} fill`;
  const filling = mode === FILL_AND_STROKE ? `gsave ${colourCommand(fill)} fill grestore ` : "";
  const path = `matrix currentmatrix ${matrix} concat newpath ${name}`;
  return `${path} ${filling}setmatrix ${colourCommand(stroke)} stroke`;
}

export function isFlatMatrix([a, b, c, d]: Matrix): boolean {
  const size = Math.max(Math.abs(a), Math.abs(b)) * Math.max(Math.abs(c), Math.abs(d));
  return !(Math.abs(a * d - b * c) > size * 1e-6) || size < 1e-20;
}
