/*
 * Carries a page's geographic maps over to another page. Each viewport whose measure has the
 * subtype GEO is cloned, and the clone gets a box and a measure that fit the place where `way`
 * puts it. The box has to be known first, because the points in the measure are shares of it.
 * Viewports of other kinds, or without four corners, are left out.
 */
import { dictEntry, dictsEntry, nameEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices, invertMatrix, transformPoint } from "@quorvel/core/geometry/matrix";
import { rectFromArray, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { type PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";

const MAX_NUMBERS = 128;
/** The whole box, where a map names no bounds. */
const WHOLE = [0, 0, 0, 1, 1, 1, 1, 0];

/** The parts of a page that are maps, as they lie on another page after the way there. */
export function movedMaps(page: PDFDict, way: Matrix): PDFDict[] {
  return Array.from(dictsEntry(page, "VP")).flatMap((viewport) => {
    const measure = dictEntry(viewport, "Measure");
    const corners = numbersEntry(viewport, "BBox", 4);
    if (!measure || nameEntry(measure, "Subtype") !== "GEO" || corners?.length !== 4) return [];
    const box = transformRect(way, rectFromArray(corners));
    const moved = viewport.clone();
    moved.set(PDFName.of("BBox"), page.context.obj([box.x1, box.y1, box.x2, box.y2]));
    moved.set(PDFName.of("Measure"), movedMeasure(measure, way, corners, box));
    return [moved];
  });
}

function movedMeasure(measure: PDFDict, way: Matrix, corners: readonly number[], box: Rect): PDFDict {
  const moved = measure.clone();
  const set = (key: string, numbers: readonly number[]) =>
    moved.set(PDFName.of(key), measure.context.obj([...numbers]));
  // Its points are told as shares of the box, which may be turned by now.
  const [x1, y1, x2, y2] = corners;
  // Each pair goes from a share of the old box to a place on the old page, through `way`, and back
  // to a share of the new box. With a quarter turn that takes the box [60 20 190 90] to [70 10 140
  // 140], the share (0, 0) is the corner (60, 20), which lands on (70, 140) and so becomes (0, 1).
  const sharesOf = (shares: readonly number[]) =>
    shares.flatMap((share, index) => {
      // Numbers are taken in pairs at the even indexes; a last one without a partner is dropped.
      if (index % 2 === 1 || index + 1 === shares.length) return [];
      const { x, y } = transformPoint(way, { x: x1 + share * (x2 - x1), y: y1 + shares[index + 1] * (y2 - y1) });
      return [(x - box.x1) / rectWidth(box), (y - box.y1) / rectHeight(box)];
    });
  const bounds = numbersEntry(measure, "Bounds", MAX_NUMBERS) ?? WHOLE;
  set("Bounds", sharesOf(bounds));
  // The fallback is the bounds as they were before the move, since `sharesOf` moves them itself.
  // The order of the points stays, so they still match the untouched `GPTS` one by one.
  set("LPTS", sharesOf(numbersEntry(measure, "LPTS", MAX_NUMBERS) ?? bounds));

  const grid = numbersEntry(measure, "PCSM", 12);
  if (grid?.length !== 12) return moved;
  const [a, b, z1, c, d, z2, z3, z4, z5, e, f, z6] = grid;
  // The matrix starts from places on the page, so a new place first has to go back to the old
  // page, and then through the old matrix.
  const [na, nb, nc, nd, ne, nf] = composeMatrices(invertMatrix(way), [a, b, c, d, e, f]);
  set("PCSM", [na, nb, z1, nc, nd, z2, z3, z4, z5, ne, nf, z6]);
  return moved;
}
