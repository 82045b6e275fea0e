/*
 * Draws the text of one content stream glyph by glyph on the context's canvas and keeps track of
 * where the next glyph goes. `show` turns character codes into glyphs through the current font,
 * paints their polygons and moves on by their widths. A font has to be set first, as without one
 * `show` neither draws nor moves. Glyph and point counts go into the shared context, so they add
 * up across painters that use it.
 */
import type { Matrix } from "@quorvel/core/geometry/geometry";
import {
  IDENTITY_MATRIX,
  matrixScale,
  multiplyMatrices,
  transformPoint,
  translationMatrix,
} from "@quorvel/core/geometry/matrix";
import { glyphPolygons } from "../fonts/rasterFont";
import type { RasterContext } from "./context";
import { fillPainting, type PaintState, strokePainting } from "./graphicsState";
import { SAMPLES } from "./rasterCanvas";
import type { RasterFont } from "./readParts";

const MAX_GLYPHS = 20_000;
const MAX_SIZE = 1000;
const BLANK = 32;
/** Of the rendering modes; the ones from 4 on also clip, which isn't done here. */
const FILLS = [0, 2, 4, 6];
const STROKES = [1, 2, 5, 6];

/** Shows the texts of one content stream. */
export class TextPainter {
  font: RasterFont | null = null;
  characterSpacing = 0;
  wordSpacing = 0;
  /** 1 is the natural width. */
  horizontalScale = 1;
  leading = 0;
  rise = 0;
  mode = 0;
  private size = 0;
  private matrix = IDENTITY_MATRIX;
  private lineMatrix = IDENTITY_MATRIX;

  constructor(private readonly context: RasterContext) {}

  setFont(font: RasterFont | null, size: number): void {
    this.font = font;
    this.size = Math.min(Math.abs(size), MAX_SIZE);
  }

  /**
   * Both matrices start out equal. Showing text moves only `matrix`, so `nextLine` still measures
   * from the start of the line.
   */
  place(matrix: Matrix): void {
    this.matrix = matrix;
    this.lineMatrix = matrix;
  }

  nextLine(x: number, y: number): void {
    this.place(multiplyMatrices(translationMatrix(x, y), this.lineMatrix));
  }

  /** In thousandths of the font size, to the left. */
  moveBack(distance: number): void {
    this.advance((-distance / 1000) * this.size);
  }

  /**
   * The shift is multiplied in front, so it counts in text units before the text matrix scales or
   * turns it.
   */
  private advance(distance: number): void {
    this.matrix = multiplyMatrices(translationMatrix(distance * this.horizontalScale, 0), this.matrix);
  }

  show(text: string, state: PaintState): void {
    const { font, context } = this;
    if (!font) return;
    const length = font.type0 ? 2 : 1;
    // An odd last byte of a two-byte font is dropped.
    for (let at = 0; at + length <= text.length && !context.isExhausted; at += length) {
      const code = font.type0 ? text.charCodeAt(at) * 256 + text.charCodeAt(at + 1) : text.charCodeAt(at);
      const glyph = font.glyph(code);
      // Glyph 0 draws nothing, but its width still moves the text on.
      if (glyph > 0) this.drawGlyph(font, glyph, state);
      const wordSpacing = code === BLANK && !font.type0 ? this.wordSpacing : 0;
      this.advance((font.width(code, glyph) / 1000) * this.size + this.characterSpacing + wordSpacing);
    }
  }

  private drawGlyph(font: RasterFont, glyph: number, state: PaintState): void {
    const { context, size, mode } = this;
    const isFilled = FILLS.includes(mode);
    const isStroked = STROKES.includes(mode);
    if ((!isFilled && !isStroked) || context.glyphs >= MAX_GLYPHS) return;
    context.glyphs++;
    context.hasShapes = true;
    // At size 12 and natural width, 500 glyph units become 6 text units.
    const ofGlyph: Matrix = [(size * this.horizontalScale) / 1000, 0, 0, size / 1000, 0, this.rise];
    const toPixels = multiplyMatrices(multiplyMatrices(ofGlyph, this.matrix), state.matrix);
    const toSamples = multiplyMatrices(toPixels, [SAMPLES, 0, 0, SAMPLES, 0, 0]);
    const rings = glyphPolygons(font, glyph).map((ring) => ring.map((point) => transformPoint(toSamples, point)));
    context.pathPoints += rings.reduce((sum, { length }) => sum + length, 0);
    if (isFilled) context.canvas.fill(rings, false, fillPainting(state));
    if (!isStroked) return;
    // The line width follows the graphics state's matrix, not the font size or the text matrix.
    const width = state.lineWidth * matrixScale(state.matrix) * SAMPLES;
    const outlines = rings.map((points) => ({ points, isClosed: true }));
    context.canvas.stroke(outlines, { ...state, width }, strokePainting(state));
  }
}
