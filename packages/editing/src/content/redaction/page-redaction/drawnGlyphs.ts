/*
 * Finds where glyphs that a font draws with content streams really paint, and whether the areas
 * take them. A glyph's stream is interpreted once to get its box in text space. The text state and
 * matrices of the placed text then carry that box to the page, where it is tested against the
 * areas. Boxes are kept by font and code alone, so the first scope to ask for a glyph settles its
 * box for later callers.
 */
import { numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { isMatrix, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectHeight, rectsOverlap, rectUnionAll, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { PDFDict, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { glyphNamesOf } from "../../../pages/content/font-metrics/glyphNames";
import { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { lookupEntry } from "../../../pages/frame/resolvedValues";
import { interpretContent, type PlacedGlyph, type PlacedText } from "../../stream/interpreter";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { glyphUnderAreas } from "./glyphsUnderAreas";
import { boundsOfItem } from "./itemBounds";

/** In em. What is larger is a picture rather than a letter, and goes as a whole wherever an area touches it. */
const LARGEST_LETTER = 2;

/** A font's glyphs can be drawings, which may lie far from where the text stands. */
export class DrawnGlyphs {
  /**
   * Null is stored too, for a glyph without a box, so only `undefined` means not looked up yet.
   */
  readonly #boxes = new Map<PDFDict, Map<number, Rect | null>>();

  isUnder(areas: readonly Rect[], scope: ResourceScope, font: PDFDict, text: PlacedText, glyph: PlacedGlyph): boolean {
    const box = this.#boxOf(scope, font, glyph.code);
    const drawn = this.placeOf(scope, font, text, glyph);
    if (!box || !drawn || !areas.some((area) => rectsOverlap(drawn, area))) return false;
    // Measured in ems, so a box of 3 by 1 is large at any font size. For it the overlap found
    // above is enough, while a smaller one must also pass the shares of `glyphUnderAreas`.
    const isLarge = Math.max(rectWidth(box), rectHeight(box)) > LARGEST_LETTER;
    return isLarge || glyphUnderAreas(quadFromRect(drawn), areas);
  }

  /** Null for what draws nothing. */
  placeOf(scope: ResourceScope, font: PDFDict, { state, tm, ctm }: PlacedText, glyph: PlacedGlyph): Rect | null {
    const box = this.#boxOf(scope, font, glyph.code);
    if (!box) return null;
    const { size, scale, rise } = state;
    const [a, b, c, d]: Matrix = multiplyMatrices(multiplyMatrices([size * scale, 0, 0, size, 0, rise], tm), ctm);
    const [corner] = glyph.quad;
    const { descent } = state.font;
    // The product gives only the directions; the position comes from the glyph's own quad, whose
    // first corner is taken to lie `descent` ems from the baseline along (c, d). With c = 0, d =
    // 12 and a descent of -0.2, a corner at y = 100 puts the origin at 102.4.
    return transformRect([a, b, c, d, corner.x - c * descent, corner.y - d * descent], box);
  }

  /** In text space, where an em is 1. */
  #boxOf(scope: ResourceScope, font: PDFDict, code: number): Rect | null {
    const boxes = this.#boxes.get(font) ?? new Map<number, Rect | null>();
    this.#boxes.set(font, boxes);
    const known = boxes.get(code);
    if (known !== undefined) return known;
    const box = readBox(scope, font, code);
    boxes.set(code, box);
    return box;
  }
}

function readBox(scope: ResourceScope, font: PDFDict, code: number): Rect | null {
  const name = glyphNamesOf(scope.document, font, null).get(code);
  const glyphs = lookupEntry(font, "CharProcs");
  const glyph = name !== undefined && glyphs instanceof PDFDict ? glyphs.lookup(PDFName.of(name)) : undefined;
  const bytes = glyph instanceof PDFStream ? readStreamBytes(glyph) : null;
  const matrix = numbersEntry(font, "FontMatrix", 6);
  if (!bytes || !isMatrix(matrix)) return null;
  const own = lookupEntry(font, "Resources");
  const inner = new ResourceScope(scope.document, own instanceof PDFDict ? own : undefined, scope.fonts, scope);
  // Starting from the font matrix puts the bounds straight into text space: at a scale of 0.001, a
  // drawing 750 units wide gets a box 0.75 wide.
  const items = interpretContent(parseContentStream(bytes), inner, { ctm: matrix });
  const boxes = items.flatMap((item) => boundsOfItem(item) ?? []);
  return boxes.length > 0 ? rectUnionAll(boxes) : null;
}
