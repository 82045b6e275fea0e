import { numberEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import {
  inflateRect,
  rectContainsPoint,
  rectContainsRect,
  rectFromArray,
  rectIntersection,
  rectsOverlap,
  transformRect,
} from "@quorvel/core/geometry/rect";
import { PDFArray, PDFDict, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { boxEntry, matrixEntry } from "../../../pages/content/pictures/appearancePlacement";
import { lookupEntry } from "../../../pages/frame/resolvedValues";
import { invertIfRegular } from "../../geometry/pathCutting";
import { exactOperation } from "../../stream/exactOperations";
import type { ContentItem } from "../../stream/interpreter";
import type { ContentOp } from "../../stream/operations/contentOp";
import { meshPoints } from "./meshPoints";

type Shading = PDFDict | PDFStream;

const EVERYWHERE: Rect = { x1: -1e9, y1: -1e9, x2: 1e9, y2: 1e9 };
const NOWHERE: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };
const MAX_DECODE = 4 + 2 * 32;
const [FUNCTION_BASED, AXIAL, RADIAL] = [1, 2, 3];

/**
 * Whether a gradient tells what lies under the areas, as a picture does. Others only blend colours that stand beside them.
 */
export function hasDetailUnder(areas: readonly Rect[], shading: Shading, matrix: Matrix): boolean {
  const type = numberEntry(dictOf(shading), "ShadingType");
  if (type === AXIAL || type === RADIAL) return false;
  if (type === FUNCTION_BASED) return hasSamples(dictOf(shading));
  const points = shading instanceof PDFStream ? meshPoints(shading) : null;
  if (!points) return true;
  const placed = points.map((point) => transformPoint(matrix, point));
  return placed.some((point) => areas.some((area) => rectContainsPoint(area, point)));
}

/** Other functions are formulas. */
function hasSamples(shading: PDFDict): boolean {
  const stored = lookupEntry(shading, "Function");
  const functions = stored instanceof PDFArray ? stored.asArray().map((_, index) => stored.lookup(index)) : [stored];
  return functions.some((each) => each instanceof PDFStream && numberEntry(each.dict, "FunctionType") === 0);
}

function dictOf(shading: Shading): PDFDict {
  return shading instanceof PDFStream ? shading.dict : shading;
}

/** The gradient of a pattern that isn't a tile. */
export function shadingOf(pattern: PDFDict): Shading | null {
  const shading = lookupEntry(pattern, "Shading");
  return shading instanceof PDFDict || shading instanceof PDFStream ? shading : null;
}

/**
 * What is painted in place of a gradient that fills `clip`: nothing when an area hides all of it or it has detail there, or
 * else what lies beside the areas. Null where they don't touch it.
 */
export function shadingBesideAreas(
  operation: ContentOp,
  shading: Shading,
  ctm: Matrix,
  clip: Rect,
  areas: readonly Rect[],
): ContentOp[] | null {
  const shown = rectIntersection(transformRect(ctm, boxOf(dictOf(shading))), clip) ?? NOWHERE;
  const touching = areas.filter((area) => rectsOverlap(shown, area));
  if (touching.length === 0) return null;
  const inverse = invertIfRegular(ctm);
  if (!inverse || hasDetailUnder(areas, shading, ctm) || touching.some((area) => rectContainsRect(area, shown)))
    return [];
  const around = inflateRect(shown, 1);
  const clips = touching.flatMap((area) => [
    ...boxOps(around, inverse),
    ...boxOps(rectIntersection(area, around) ?? area, inverse),
    { op: "W*", args: [] },
    { op: "n", args: [] },
  ]);
  return [{ op: "q", args: [] }, ...clips, operation, { op: "Q", args: [] }];
}

/** By operation, what the clips in force let a gradient fill, as far as this content sets them. */
export function shadingClips(ops: readonly ContentOp[], items: readonly ContentItem[]): Map<number, Rect> {
  const paths = new Map(items.map((item) => [item.index, item.kind === "path" && item.clip ? item.bounds : null]));
  const clips = new Map<number, Rect>();
  const saved: Rect[] = [];
  let clip = EVERYWHERE;
  for (const [index, { op }] of ops.entries()) {
    if (op === "q") saved.push(clip);
    else if (op === "Q") clip = saved.pop() ?? clip;
    else if (op === "sh") clips.set(index, clip);
    const path = paths.get(index);
    if (path) clip = rectIntersection(clip, path) ?? NOWHERE;
  }
  return clips;
}

function boxOps({ x1, y1, x2, y2 }: Rect, toContent: Matrix): ContentOp[] {
  const corners = [
    { x: x1, y: y1 },
    { x: x2, y: y1 },
    { x: x2, y: y2 },
    { x: x1, y: y2 },
  ].map((corner) => transformPoint(toContent, corner));
  return [...corners.map(({ x, y }, index) => exactOperation(index === 0 ? "m" : "l", x, y)), { op: "h", args: [] }];
}

/** In the space that the gradient is painted in. */
function boxOf(shading: PDFDict): Rect {
  const box = boxEntry(shading, "BBox");
  if (box) return box;
  const type = numberEntry(shading, "ShadingType");
  if (type === FUNCTION_BASED) {
    const [x1, x2, y1, y2] = numbersEntry(shading, "Domain", 4) ?? [0, 1, 0, 1];
    return transformRect(matrixEntry(shading), { x1, y1, x2, y2 });
  }
  const decode = type === AXIAL || type === RADIAL ? null : numbersEntry(shading, "Decode", MAX_DECODE);
  if (!decode) return EVERYWHERE;
  const [x1, x2, y1, y2] = decode;
  return rectFromArray([x1, y1, x2, y2]);
}
