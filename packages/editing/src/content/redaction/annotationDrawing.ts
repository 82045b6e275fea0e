import { dictEntry, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { rectContainsRect, rectFromPoints, rectsOverlap, transformRect } from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, type PDFPageLeaf, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import { appearancePlacement, boxEntry, matrixEntry } from "../../pages/content/pictures/appearancePlacement";
import { readStreamBytes } from "../../pages/content/streams/streamBytes";
import { noRotateMatrix } from "../../pages/output/flatten/placementMatrix";
import { rotationOf } from "../../pages/sequence/pageGeometry";
import { flattenSegments, polygonRectOverlapArea, segmentRangeInRect } from "../geometry/pathCutting";
import { type ContentItem, interpretContent, type PlacedPath } from "../stream/interpreter";
import { parseContentStream } from "../stream/operations/parseContentStream";
import { MOST_FORMS } from "./page-redaction/contentRedactor";
import { glyphUnderAreas } from "./page-redaction/glyphsUnderAreas";

const NO_ROTATE = 16;
const MAX_DEPTH = 12;
const MIN_OVERLAP = 1e-9;

/** These show what their texts say, also where no appearance is stored. */
const WRITTEN: ReadonlySet<string | null> = new Set(["FreeText", "Stamp"]);
/** Their lines tell of a place and not of what stands there: a cloud round a redacted name stays. */
const OUTLINES: ReadonlySet<string | null> = new Set(["Line", "Square", "Circle", "Polygon", "PolyLine"]);

/** What the annotations of a page show, as their own appearances draw it. */
export class AnnotationDrawing {
  readonly #scope: ResourceScope;
  /** Forms can draw one another without end. */
  readonly #forms = { left: MOST_FORMS };

  constructor(
    document: PDFDocument,
    private readonly page: PDFPageLeaf,
  ) {
    this.#scope = new ResourceScope(document, undefined);
  }

  /**
   * Whether an annotation shows letters, a picture or handwriting under the areas. A bar that is painted on the page doesn't
   * take them out of the file, and in most programs lies below them.
   */
  isUnder(annotation: PDFDict, areas: readonly Rect[]): boolean {
    const box = boxEntry(annotation, "Rect");
    if (!box) return false;
    const isFixed = ((numberEntry(annotation, "F") ?? 0) & NO_ROTATE) !== 0;
    const turnBack = isFixed ? noRotateMatrix(rotationOf(this.page), box) : null;
    const seen = turnBack ? transformRect(turnBack, box) : box;
    if (!areas.some((area) => rectsOverlap(seen, area))) return false;
    const subtype = nameEntry(annotation, "Subtype");
    const looks = appearancesOf(annotation);
    if (looks.length === 0) return WRITTEN.has(subtype);
    return looks.some((look) => {
      const own = matrixEntry(look.dict);
      const placed = multiplyMatrices(own, appearancePlacement(box, boxEntry(look.dict, "BBox") ?? box, own));
      const matrix = turnBack ? multiplyMatrices(placed, turnBack) : placed;
      return new DrawingSearch(subtype, areas, this.#forms).isUnder(look, this.#scope, matrix);
    });
  }
}

/** All of them: what shows only under the pointer, or in another state, is in the file just the same. */
function appearancesOf(annotation: PDFDict): PDFStream[] {
  const entries = (dict: PDFDict) => dict.keys().map((key) => dict.lookup(key));
  const looks = dictEntry(annotation, "AP");
  const values = looks ? entries(looks).flatMap((look) => (look instanceof PDFDict ? entries(look) : [look])) : [];
  return values.filter((look) => look instanceof PDFStream);
}

class DrawingSearch {
  constructor(
    private readonly subtype: string | null,
    private readonly areas: readonly Rect[],
    private readonly forms: { left: number },
  ) {}

  isUnder(form: PDFStream, outer: ResourceScope, matrix: Matrix, depth = 0): boolean {
    const bytes = depth < MAX_DEPTH && this.forms.left-- > 0 ? readStreamBytes(form) : null;
    if (!bytes) return this.#isTouched(boxEntry(form.dict, "BBox"), matrix);
    const scope = outer.child(form);
    return interpretContent(parseContentStream(bytes), scope, { ctm: matrix }).some((item) =>
      item.kind === "form" ? this.isUnder(item.stream, scope, item.ctm, depth + 1) : this.#isItemUnder(item),
    );
  }

  /** What can't be read may hold anything. */
  #isTouched(box: Rect | null, matrix: Matrix): boolean {
    return !box || this.areas.some((area) => rectsOverlap(transformRect(matrix, box), area));
  }

  #isItemUnder(item: Exclude<ContentItem, { kind: "form" }>): boolean {
    const { areas } = this;
    switch (item.kind) {
      case "text":
        return item.glyphs.some(({ unicode, quad }) => unicode?.trim() !== "" && glyphUnderAreas(quad, areas));
      case "image":
        return areas.some((area) => polygonRectOverlapArea(item.quad, area) > MIN_OVERLAP);
      case "path":
        return item.paint !== "n" && !OUTLINES.has(this.subtype) && this.#isSignUnder(item);
      case "shading":
        return false;
    }
  }

  /** Letters can be drawn as lines: stamps have them as shapes of their own, handwriting in strokes of any length. */
  #isSignUnder({ segments, ctm }: PlacedPath): boolean {
    return flattenSegments(segments).some(({ points }) => {
      const line = points.map((point) => transformPoint(ctm, point));
      if (this.subtype !== "Ink") return this.areas.some((area) => rectContainsRect(area, rectFromPoints(line)));
      return this.areas.some((area) =>
        line.some((to, index) => index > 0 && segmentRangeInRect(line[index - 1], to, area) !== null),
      );
    });
  }
}
