import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { greyAt } from "@quorvel/text/ocr/engine/pageKind";
import { drawPageForOcr, ocrRenderScale } from "@quorvel/text/ocr/engine/readPage";
import type { DrawnGlyph } from "@quorvel/viewer/document/drawnGlyphs";
import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { joinGlyphs, linesOfGlyphs } from "./checkedGlyphs";
import { wholeWords } from "./searchTerms";

/** Pixels for a point: enough to tell letters from an even surface. */
const SCALE = 2;
/** The part of the letters that every word fills, from the baseline up, in em. */
const BAND = [0.1, 0.5] as const;
/** Between paper and ink, of 255. What covers a word in a scan is not quite even. */
const LEAST_CONTRAST = 40;

/**
 * The invisible letters of the terms that people can read all the same, as the page shows something under them: a scan, or a
 * text that is drawn as lines.
 */
export async function readableUnder(
  page: RendererPage,
  hidden: readonly DrawnGlyph[],
  terms: readonly string[],
): Promise<ReadonlySet<DrawnGlyph>> {
  const { text, sources } = joinGlyphs(hidden);
  const lower = text.toLowerCase();
  const glyphAt = sources.flatMap((source, at) => (text[at] === "İ" ? [source, source] : source)); // longer in lower case
  const words = terms.flatMap((term) =>
    Array.from(wholeWords(lower, term), ({ start, end }) =>
      glyphAt.slice(start, end).flatMap((source) => hidden[source] ?? []),
    ),
  );
  if (words.length === 0) return new Set();
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(SCALE, ocrRenderScale(width, height)) });
  const canvas = await drawPageForOcr(page, viewport);
  const toPixels = viewport.transform as unknown as Matrix;
  const isReadable = (line: readonly DrawnGlyph[]) => showsSomething(canvas, bandOf(line, toPixels));
  return new Set(words.filter((letters) => linesOfGlyphs(letters).some(isReadable)).flat());
}

function bandOf(line: readonly DrawnGlyph[], toPixels: Matrix): Rect {
  const corners = line.flatMap(({ origin, along, up }) =>
    [0, 1].flatMap((a) =>
      BAND.map((u) => ({ x: origin.x + a * along.x + u * up.x, y: origin.y + a * along.y + u * up.y })),
    ),
  );
  return rectFromPoints(corners.map((corner) => transformPoint(toPixels, corner)));
}

function showsSomething(canvas: OffscreenCanvas, { x1, y1, x2, y2 }: Rect): boolean {
  // Letters can be as large as they like, and lie beside the page.
  const [left, top] = [Math.max(0, Math.floor(x1)), Math.max(0, Math.floor(y1))];
  const [width, height] = [Math.min(canvas.width, Math.ceil(x2)) - left, Math.min(canvas.height, Math.ceil(y2)) - top];
  if (width <= 0 || height <= 0) return false;
  const { data } = canvas.getContext("2d")!.getImageData(left, top, width, height);
  let [darkest, lightest] = [255, 0];
  for (let pixel = 0; pixel < width * height; pixel++) {
    const grey = greyAt(data, pixel);
    darkest = Math.min(darkest, grey);
    lightest = Math.max(lightest, grey);
  }
  return lightest - darkest >= LEAST_CONTRAST;
}
