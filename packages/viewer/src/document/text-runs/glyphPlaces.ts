import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { type DrawnGlyph, drawnGlyphs, fontsOf } from "../drawnGlyphs";
import { ANNOTATION_MODE, type OptionalContentConfig, type RendererPage } from "../renderer/rendererLibrary";

/** Runs and letters are placed by the same figures, but not in the same steps. */
const SAME_PLACE = 0.05;

/** A text without its blanks, and with ligatures as their letters. */
export function lettersOf(text: string): string {
  return text.normalize("NFKC").replace(/\s/g, "");
}

/** Finds letters of a page by where they begin. Their texts are as `lettersOf` gives them. */
export class GlyphPlaces {
  /** By square of the page, one unit wide. */
  readonly #squares = new Map<string, number[]>();

  constructor(readonly glyphs: readonly DrawnGlyph[]) {
    for (const [index, { origin }] of glyphs.entries()) {
      const square = squareOf(origin.x, origin.y);
      const others = this.#squares.get(square);
      if (others) others.push(index);
      else this.#squares.set(square, [index]);
    }
  }

  /** With the layers, each letter tells whether it lies on a hidden one. */
  static async of(page: RendererPage, layers?: OptionalContentConfig): Promise<GlyphPlaces> {
    const list = await page.getOperatorList({ annotationMode: ANNOTATION_MODE.none });
    return new GlyphPlaces(drawnGlyphs(list, await fontsOf(page, list), lettersOf, layers).glyphs);
  }

  at(point: Point): number[] {
    const steps = [-SAME_PLACE, SAME_PLACE];
    const squares = new Set(steps.flatMap((dx) => steps.map((dy) => squareOf(point.x + dx, point.y + dy))));
    return [...squares]
      .flatMap((square) => this.#squares.get(square) ?? [])
      .filter((index) => pointDistance(this.glyphs[index]!.origin, point) <= SAME_PLACE);
  }
}

const squareOf = (x: number, y: number) => `${Math.floor(x)} ${Math.floor(y)}`;
