/*
 * Finds the filled rectangles of a page that hide whatever was drawn earlier beneath them. One
 * pass over the operations carries the part of the graphics state that decides whether a fill is
 * solid, and collects the index of each fill that passes. Those indexes are then matched with the
 * interpreted paths, so `ops` and `items` must stem from the same content. Doubtful fills are left
 * out, because a missed cover merely leaves hidden things in place, while a wrong one would count
 * visible things as hidden.
 */
import { nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectFromPoints } from "@quorvel/core/geometry/rect";
import { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import type { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import { type ContentItem, FIRST_CLIPPING_MODE, type PlacedPath } from "../stream/interpreter";
import { type ContentOp, finiteOr, isNameOperand } from "../stream/operations/contentOp";
import type { Cover } from "./coverGrid";
import { FILLING } from "./drawnPaths";

interface FillState {
  /** The rendering mode of texts. */
  readonly render: number;
  /**
   * Set by "W", "W*" and text in a clipping mode; nothing but "Q" takes it back, since content can
   * narrow a clip but not widen it.
   */
  readonly isClipped: boolean;
  readonly alpha: number;
  readonly blends: boolean;
  readonly isMasked: boolean;
  readonly isPattern: boolean;
}

const START: FillState = { render: 0, isClipped: false, alpha: 1, blends: false, isMasked: false, isPattern: false };
const SHOWING: readonly string[] = ["Tj", "TJ", "'", '"'];
const PLAIN_BLENDS: readonly string[] = ["Normal", "Compatible"];
const SAME_PLACE = 1e-6;
/** Covers hide what reaches over their edge by less. */
const COVER_MARGIN = 0.01;

/** The rectangles of a page that hide whatever was drawn before them, whichever layers are shown. */
export function opaqueCovers(ops: readonly ContentOp[], items: readonly ContentItem[], scope: ResourceScope): Cover[] {
  const opaque = opaqueFills(ops, scope);
  return items.flatMap((item) => {
    const rect = item.kind === "path" && opaque.has(item.index) ? uprightRect(item) : null;
    return rect ? [{ index: item.index, rect: inflateRect(rect, COVER_MARGIN) }] : [];
  });
}

/** The places of the operations that fill with nothing shining through. */
function opaqueFills(ops: readonly ContentOp[], scope: ResourceScope): Set<number> {
  const fills = new Set<number>();
  // States are replaced and not changed in place, so "q" can save the object itself without
  // copying it.
  const saved: FillState[] = [];
  // One entry for each open marked section, true for a layer. With a plain section inside a layer
  // this is [true, false]: the first "EMC" pops false and `layers` stays 1, the second brings it
  // to 0.
  const marks: boolean[] = [];
  let layers = 0;
  let state = START;
  for (const [index, { op, args }] of ops.entries()) {
    const hasName = args.some(isNameOperand);
    if (op === "q") saved.push(state);
    else if (op === "Q") state = saved.pop() ?? state;
    else if (op === "W" || op === "W*") state = { ...state, isClipped: true };
    else if (op === "Tr") state = { ...state, render: finiteOr(args[0]) };
    else if (SHOWING.includes(op)) {
      if (state.render >= FIRST_CLIPPING_MODE) state = { ...state, isClipped: true };
    } else if (op === "gs") state = { ...state, ...changesOf(scope, args[0]) };
    else if (op === "cs") state = { ...state, isPattern: isNameOperand(args[0]) && args[0].name === "Pattern" };
    else if (op === "sc" || op === "scn") state = { ...state, isPattern: hasName };
    else if (op === "g" || op === "rg" || op === "k") state = { ...state, isPattern: false };
    else if (op === "BDC" || op === "BMC") {
      const isLayer = isNameOperand(args[0]) && args[0].name === "OC";
      marks.push(isLayer);
      if (isLayer) layers++;
    } else if (op === "EMC") {
      if (marks.pop()) layers--;
    } else if (FILLING.has(op) && layers === 0) {
      const { isClipped, alpha, blends, isMasked, isPattern } = state;
      // "W" comes before the operator that paints its path, so a path that both clips and fills is
      // left out too.
      if (!isClipped && alpha >= 1 && !blends && !isMasked && !isPattern) fills.add(index);
    }
  }
  return fills;
}

/** What a graphics state changes of how fills look. One that isn't there may do anything. */
function changesOf(scope: ResourceScope, name: ContentOp["args"][number] | undefined): Partial<FillState> {
  const look = isNameOperand(name) ? scope.extGState(name.name) : undefined;
  // Lasts until "Q" or until later states set both the alpha and the blend mode again.
  if (!look) return { alpha: 0, blends: true };
  const alpha = numberEntry(look, "ca");
  const blend = nameEntry(look, "BM");
  const mask = lookupEntry(look, "SMask");
  // Only entries that are present get a key. The caller spreads the result over the current state,
  // so an undefined value here would wipe out what an earlier "gs" has set.
  return {
    ...(alpha !== null && { alpha }),
    // A list of blend modes is taken for one that blends.
    ...(lookupEntry(look, "BM") && { blends: blend === null || !PLAIN_BLENDS.includes(blend) }),
    ...(mask && { isMasked: mask instanceof PDFDict || mask.toString() !== "/None" }),
  };
}

/** The rectangle that a path is, if its sides are level and upright. */
function uprightRect({ segments, ctm }: PlacedPath): Rect | null {
  const points: Point[] = [];
  for (const [index, segment] of segments.entries()) {
    if (segment.op === "Z") continue;
    // Curves end the search, and so does a second "M": a path of several parts could have holes.
    if (segment.op !== (index === 0 ? "M" : "L")) return null;
    // Corners are compared after the matrix is applied, so a box turned by 90 degrees still counts
    // and one turned by 45 does not.
    points.push(transformPoint(ctm, segment.p));
  }
  const isSame = (a: number, b: number) => Math.abs(a - b) <= SAME_PLACE;
  const [first, , , , fifth] = points;
  if (points.length === 5 && isSame(first.x, fifth.x) && isSame(first.y, fifth.y)) points.pop();
  if (points.length !== 4) return null;
  const sides = points.map((point, index) => {
    const next = points[(index + 1) % 4];
    return { isLevel: isSame(point.y, next.y), isUpright: isSame(point.x, next.x) };
  });
  // Sides must take turns. For (0,0), (10,0), (10,5), (0,5) they are level, upright, level,
  // upright; a path that starts with an upright side needs the other order.
  const alternates = (isLevelFirst: boolean) =>
    sides.every(({ isLevel, isUpright }, index) => ((index % 2 === 0) === isLevelFirst ? isLevel : isUpright));
  return alternates(true) || alternates(false) ? rectFromPoints(points) : null;
}
