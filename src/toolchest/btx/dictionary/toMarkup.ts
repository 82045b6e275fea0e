/*
 * Turns a tool of a tool set into an annotation on a page. The tool's dictionary is parsed once
 * and travels with its item, page and style in one `Tool` record, from which the maker for its
 * kind reads the geometry. A maker gives null when the geometry it needs is absent or unusable,
 * while lesser entries fall back to defaults. Markups are built where their dictionary puts them
 * and moved afterwards; only counts take the wanted point directly.
 */
import { countMarkerSize } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { moveMarkup } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import { LINE_ENDINGS, type LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import type { Annotation, MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees, roundTo } from "@quorvel/core/geometry/numbers";
import { inflateRect, rectCentre, rectFromArray, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { checkRasterBudget, currentRasterBudget } from "../../raster/content/budget";
import type { BtxItem } from "../file/btxToolSet";
import { btxMarkupKind } from "./annotationTypes";
import { type BtxStyle, btxStyleOf } from "./btxStyle";
import { btxTextPlaceOf } from "./fonts";
import {
  entryList,
  entryName,
  entryNumber,
  entryNumbers,
  entryPoints,
  type MarkupDictionary,
  stringOf,
  textOfString,
} from "./markupDictionary";
import type { MarkupDictValue } from "./markupDictValue";
import { findMarkupDictionary } from "./syntax";

const MAX_STROKES = 500;
const MAX_POINTS = 10_000;
const MAX_ROTATION = 1e6;
/** In points; a smaller text box can't hold a letter. */
const MIN_TEXT_SIDE = 4;

/**
 * Without a `point`, a markup stays at the coordinates of its own dictionary. `pictureOf` is asked
 * only for stamps whose rectangle is at least 1 wide and 1 high.
 */
export interface BtxReading {
  /** Where the markup's centre goes. */
  readonly point?: Point;
  /** Finds the picture of a stamp tool. */
  readonly pictureOf: (item: BtxItem) => MarkupPicture | null;
}

/** Null for a tool that can't become a markup. Throws only when the import has taken too long. */
export function btxAnnotationToMarkup(item: BtxItem, page: PageIndex, reading: BtxReading): Annotation | null {
  // Stands outside any `try`, so a spent budget reaches the caller and isn't mistaken for one tool
  // that can't be read.
  checkRasterBudget(currentRasterBudget());
  const kind = btxMarkupKind(item);
  const dictionary = kind && findMarkupDictionary(item.raw);
  if (!dictionary) return null;
  const tool: Tool = { item, page, dictionary, style: btxStyleOf(dictionary, kind === "freetext") };
  // Returns before the move below, since a count has already used the point as its position.
  if (kind === "count") return countMarkup(tool, reading.point);
  const markup = kind === "stamp" ? stampMarkup(tool, reading) : MAKERS[kind](tool);
  if (!markup || !reading.point) return markup;
  // The centre comes from the finished markup, whose rectangle may differ from the `Rect` entry.
  const centre = rectCentre(markup.rect);
  return moveMarkup(markup, reading.point.x - centre.x, reading.point.y - centre.y);
}

interface Tool {
  readonly item: BtxItem;
  readonly page: PageIndex;
  readonly dictionary: MarkupDictionary;
  readonly style: BtxStyle;
}

/**
 * Makers spread these fields first, so that their own can replace them, as a plain text box does
 * with `intent`. The font is left out because only `textMarkup` passes it on. An empty subject
 * counts as missing and gives way to the tool's name.
 */
function commonFields({ item, page, dictionary, style }: Tool) {
  const { font: _, ...look } = style;
  return {
    ...{ ...look, page, subject: style.subject || item.name || null },
    contents: textOfString(stringOf(dictionary.get("Contents")) ?? ""),
    intent: entryName(dictionary.get("IT")),
  };
}

/**
 * Stamps and counts are not in here, because they also need the reading's picture or point.
 */
const MAKERS = {
  square: (tool: Tool) => boxMarkup(tool, "square"),
  circle: (tool: Tool) => boxMarkup(tool, "circle"),
  freetext: textMarkup,
  ink: inkMarkup,
  line: lineMarkup,
  polyline(tool: Tool): Annotation | null {
    // A perimeter may be closed.
    if (entryName(tool.dictionary.get("Subtype")) === "Polygon") return MAKERS.polygon(tool);
    const points = verticesOf(tool, 2);
    return points && createAnnotation("polyline", { ...commonFields(tool), ...endingsOf(tool), points });
  },
  polygon(tool: Tool): Annotation | null {
    const points = verticesOf(tool, 3);
    return points && createAnnotation("polygon", { ...commonFields(tool), points, shape: "free", cloudArcs: "equal" });
  },
};

/**
 * The box runs along the middle of the stroke. With a `Rect` from 0 to 100, differences of 1 and a
 * stroke 2 wide, the inside goes from 1 to 99 and the box from 2 to 98.
 */
function boxMarkup(tool: Tool, type: "square" | "circle"): Annotation | null {
  const rect = rectOf(tool);
  if (!rect) return null;
  // The whole rectangle serves where `RD` is missing, doesn't have four numbers or leaves nothing.
  const inside = withoutDifferences(rect, entryNumbers(tool.dictionary.get("RD"))) ?? rect;
  const box = inflateRect(inside, -tool.style.strokeWidth / 2);
  return createAnnotation(type, { ...commonFields(tool), box, rotation: rotationOf(tool) });
}

function rectOf({ dictionary }: Tool): Rect | null {
  const numbers = entryNumbers(dictionary.get("Rect"));
  return numbers?.length === 4 ? rectFromArray(numbers) : null;
}

/** What the differences of a rectangle (left, bottom, right, top) leave of it; null when they leave nothing. */
function withoutDifferences(rect: Rect, differences: readonly number[] | null): Rect | null {
  if (differences?.length !== 4) return null;
  // Each difference moves its side inwards: 10, 10, 110, 60 with 1, 2, 3, 4 leaves 11, 12, 107,
  // 56.
  const [left, bottom, right, top] = differences;
  // As exact as files tell it, so that no dust gathers.
  const sides = [rect.x1 + left, rect.y1 + bottom, rect.x2 - right, rect.y2 - top].map((side) => roundTo(side, 5));
  const inside = { x1: sides[0], y1: sides[1], x2: sides[2], y2: sides[3] };
  // A side of length zero is still allowed; only crossed sides count as nothing.
  return inside.x1 <= inside.x2 && inside.y1 <= inside.y2 ? inside : null;
}

function rotationOf({ dictionary }: Tool): number {
  const degrees = entryNumber(dictionary.get("Rotate"));
  // A missing or absurdly large angle means no rotation, and doesn't cost the markup.
  return degrees !== null && Math.abs(degrees) <= MAX_ROTATION ? foldedDegrees(degrees) : 0;
}

/** Into [0, 360), with four decimals. */
export function foldedDegrees(degrees: number): number {
  // Rounding can reach 360 again, as 359.99999 does, so the second pass brings that back to 0.
  return normaliseDegrees(roundTo(normaliseDegrees(degrees), 4));
}

function textMarkup(tool: Tool): Annotation | null {
  const rect = rectOf(tool);
  if (!rect) return null;
  // The font is asserted below because this maker runs only for `freetext`, the kind for which the
  // style was asked with `true`.
  const { dictionary, style } = tool;
  const text = {
    ...{ ...commonFields(tool), font: style.font! },
    ...{ ...btxTextPlaceOf(dictionary), autoSize: "none" as const },
  };
  const points = calloutPoints(tool);
  // A callout whose line can't be used also ends up here, as a plain text box; its intent is
  // cleared so that it no longer calls itself a callout.
  if (!points) {
    const plain = { ...text, intent: null, kind: "plain", callout: null } as const;
    return createAnnotation("freetext", { ...plain, box: rect, rotation: rotationOf(tool) });
  }
  // A callout has a single ending name here, not the pair that `endingsOf` reads.
  const ending = endingOf(dictionary.get("LE")) ?? "OpenArrow";
  const box = calloutTextBox(rect, points, entryNumbers(dictionary.get("RD")));
  return createAnnotation("freetext", { ...text, kind: "callout", callout: { points, ending }, box, rotation: 0 });
}

function calloutPoints({ dictionary }: Tool): readonly Point[] | null {
  if (entryName(dictionary.get("IT")) !== "FreeTextCallout") return null;
  const points = entryPoints(dictionary.get("CL"), 2);
  return points && points.length <= 3 ? points : null;
}

/** The part of a callout's rectangle that its text has, beside the line. */
function calloutTextBox(rect: Rect, points: readonly Point[], differences: readonly number[] | null): Rect {
  // A negative difference would push a side outwards, so such a list is ignored as a whole.
  const isTold = differences?.every((difference) => difference >= 0);
  const told = isTold ? withoutDifferences(rect, differences) : null;
  if (told && isLargeEnough(told)) return told;
  const first = points[0];
  const last = points.at(-1)!;
  // Without usable differences, the line's longer extent tells which side it is on. For a line
  // from (0, 10) to (40, 10) in a rectangle from x 0 to 100, `x1` becomes 40 and the text has 40
  // to 100.
  const isBeside = Math.abs(first.x - last.x) > Math.abs(first.y - last.y);
  const side = isBeside ? (first.x < last.x ? "x1" : "x2") : first.y < last.y ? "y1" : "y2";
  const cut = { ...rect, [side]: isBeside ? last.x : last.y };
  return isLargeEnough(cut) ? cut : rect;
}

function isLargeEnough(box: Rect): boolean {
  return rectWidth(box) >= MIN_TEXT_SIDE && rectHeight(box) >= MIN_TEXT_SIDE;
}

function inkMarkup(tool: Tool): Annotation | null {
  // The limit is applied before unusable strokes are dropped, so those count towards it. A stroke
  // with too many points is cut short, not refused.
  const strokes = (entryList(tool.dictionary.get("InkList")) ?? [])
    .slice(0, MAX_STROKES)
    .flatMap((stroke) => [entryPoints(stroke, 2)?.slice(0, MAX_POINTS) ?? []])
    .filter((points) => points.length > 0);
  if (strokes.length === 0) return null;
  const fields = commonFields(tool);
  return createAnnotation("ink", { ...fields, strokes, highlighter: fields.intent === "InkHighlight" });
}

function lineMarkup(tool: Tool): Annotation | null {
  const points = entryPoints(tool.dictionary.get("L"), 2);
  // A line needs exactly two points; more are refused and not shortened.
  if (points?.length !== 2) return null;
  const [start, end] = points;
  const ends = { ...endingsOf(tool), start, end };
  return createAnnotation("line", { ...commonFields(tool), ...ends, leader: null, caption: null });
}

/**
 * Too many points refuse the whole shape, since cutting them off would change its outline.
 */
function verticesOf({ dictionary }: Tool, least: number): readonly Point[] | null {
  const points = entryPoints(dictionary.get("Vertices"), least);
  return points && points.length <= MAX_POINTS ? points : null;
}

function endingsOf({ dictionary }: Tool) {
  // Without a list, both ends get `None`, as does an end whose name is unknown.
  const [start, end] = entryList(dictionary.get("LE")) ?? [];
  return { startEnding: endingOf(start) ?? "None", endEnding: endingOf(end) ?? "None" };
}

function endingOf(value: MarkupDictValue | undefined): LineEnding | null {
  const name = entryName(value);
  return LINE_ENDINGS.find((ending) => ending === name) ?? null;
}

function stampMarkup(tool: Tool, { pictureOf }: BtxReading): Annotation | null {
  const rect = rectOf(tool);
  const image = rect && rectWidth(rect) >= 1 && rectHeight(rect) >= 1 ? pictureOf(tool.item) : null;
  if (!rect || !image) return null;
  const name = tool.style.subject || tool.item.name || "Image";
  return createAnnotation("stamp", { ...commonFields(tool), box: rect, rotation: rotationOf(tool), name, image });
}

function countMarkup(tool: Tool, point: Point | undefined): Annotation | null {
  const rect = rectOf(tool);
  // The wanted point goes first, then the centre of the rectangle, then the first vertex.
  const position = point ?? (rect && rectCentre(rect)) ?? entryPoints(tool.dictionary.get("Vertices"), 1)?.[0];
  if (!position) return null;
  // The longer side decides. Without a rectangle, or with an empty one, `size` is left out
  // altogether.
  const side = rect ? Math.max(rectWidth(rect), rectHeight(rect)) : 0;
  const size = side > 0 ? countMarkerSize(side) : null;
  const count = { group: tool.item.name || "Count", ...(size !== null && { size }) };
  // Spread after the common fields, so its null `intent` replaces the one from the dictionary.
  const note = { icon: "Circle", open: false, state: null, stateModel: null, intent: null } as const;
  return createAnnotation("text", { ...commonFields(tool), ...note, position, count });
}
