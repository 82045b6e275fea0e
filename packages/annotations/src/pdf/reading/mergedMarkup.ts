import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { localName, serializeXml } from "@quorvel/core/guardedXml";
import { isPlainObject } from "@quorvel/core/plainObject";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import { geometryBounds } from "../../geometry/bounds/markupBounds";
import { transformMarkup } from "../../geometry/bounds/moveAndReshape";
import { isCountMarker } from "../../model/data-records/countStyle";
import { CUSTOM_DATA_CHILD } from "../../model/kept-extras/customData";
import type { Annotation, MarkupExtras, MarkupMeasure } from "../../model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "../../model/operations/createAndUpdate";
import { normaliseLineBreaks } from "../../rich-text/lineBreaks";

/** The fields that say where a markup is. */
const PLACES = ["start", "end", "points", "strokes", "quads", "position", "box", "rotation", "callout"];
/** What annotations don't tell, or not by the entries of the markup alone. */
const UNTOLD = new Set(
  (
    "id type page rect createdAt modifiedAt inReplyTo replyType toolName measure data extras state stateModel open " +
    "count"
  ).split(" "),
);
/** Colours are rounded more coarsely than anything else. */
const COARSE: { readonly [key: string]: number } = { r: 2, g: 2, b: 2 };
/** Scales that differ by a smaller share are the same one, rounded. */
const SCALE_TOLERANCE = 1e-4;

/** What other programs read of a markup as it was written and as it now is. */
export interface ToldMarkup {
  readonly before: Annotation;
  readonly now: Annotation;
  /** The annotation's rect then and now. */
  readonly rects: readonly [Rect, Rect];
  /** The margins in it then and now. */
  readonly margins: readonly [readonly number[], readonly number[]];
  /** The rect that its appearance was made for. */
  readonly shown: Rect | null;
}

/** The markup with what others have changed, and all else as it was; the same one when they changed nothing. */
export function mergedMarkup(markup: Annotation, told: ToldMarkup): Annotation {
  const { before, rects, margins } = told;
  if (told.now.type !== before.type) {
    return { ...told.now, id: markup.id, createdAt: markup.createdAt, data: markup.data };
  }
  const isTurned = fieldOf(before, "rotation") !== fieldOf(told.now, "rotation");
  // A wider line makes the box in the same rect smaller, which nobody means.
  const keepsBox = "box" in before && !isTurned && alike(...rects) && alike(...margins);
  const now = keepsBox ? { ...told.now, box: before.box } : told.now;

  const tellsPlace = markup.type !== "text" && (isTurned || alike(placeOf(before), placeOf(markup)));
  const moved = movedMarkup(markup, { ...told, now }, tellsPlace);
  const changes = Object.keys(now)
    .filter((key) => !UNTOLD.has(key) && (tellsPlace || !PLACES.includes(key)))
    .map((key) => [key, merged(fieldOf(moved, key), fieldOf(before, key), fieldOf(now, key))] as const)
    .filter(([key, value]) => !alike(value, fieldOf(moved, key)));
  const measure = mergedMeasure(moved.measure, now.measure);
  const patch = { ...Object.fromEntries(changes), ...(measure !== moved.measure && { measure }) };
  const changed = updateAnnotation(moved, patch as MarkupPatch);
  return withCustomData(changed === markup ? markup : withTrueShape(changed), { before, now });
}

function fieldOf(markup: Annotation, key: string): unknown {
  return (markup as unknown as { readonly [key: string]: unknown })[key];
}

function placeOf(markup: Annotation): unknown[] {
  return PLACES.map((key) => fieldOf(markup, key));
}

/** Moved as a whole where that explains the change, so that cut-outs and labels go with it. */
function movedMarkup(
  markup: Annotation,
  { before, now, rects: [former, present], shown }: ToldMarkup,
  tellsPlace: boolean,
): Annotation {
  const isSamePlace = alike(placeOf(before), placeOf(now));
  // Viewers fit an appearance into the rect, whatever the other entries say.
  if (isSamePlace ? alike(shown, former) : !tellsPlace) return fitted(markup, former, present);
  const [from, to] = [geometryBounds(before), geometryBounds(now)];
  if (isSamePlace || !from || !to) return markup;
  const moved = fitted(markup, from, to);
  return alike(placeOf(moved), placeOf(now)) ? moved : markup;
}

function fitted(markup: Annotation, from: Rect, to: Rect): Annotation {
  const target = markup.type === "text" ? iconIn(to, { width: rectWidth(from), height: rectHeight(from) }, markup) : to;
  if (alike(from, target)) return markup;
  const ratio = (size: (rect: Rect) => number) => (size(from) > 0 && size(target) > 0 ? size(target) / size(from) : 1);
  const [x, y] = [ratio(rectWidth), ratio(rectHeight)];
  return transformMarkup(markup, [x, 0, 0, y, target.x1 - x * from.x1, target.y1 - y * from.y1]);
}

/** Notes hang on the upper left corner of their icons, which are as large as each program likes. */
function iconIn(rect: Rect, { width, height }: Size, markup: Annotation): Rect {
  if (isCountMarker(markup)) return rectAbout(rectCentre(rect), width, height);
  return { x1: rect.x1, y1: rect.y2 - height, x2: rect.x1 + width, y2: rect.y2 };
}

/** A value with the changes between two others, member by member. */
function merged(own: unknown, before: unknown, now: unknown): unknown {
  if (alike(before, now)) return own;
  if (!isPlainObject(own) || !isPlainObject(before) || !isPlainObject(now)) return now;
  if (own.a === 0) return now; // no colour, of which nothing is to be kept
  const members = Object.keys({ ...own, ...now }).map((key) => [key, merged(own[key], before[key], now[key])]);
  return Object.fromEntries(members.filter(([, value]) => value !== undefined));
}

/** Whether two values are the same but for rounding. */
function alike(a: unknown, b: unknown, tolerance = 0.01): boolean {
  if (typeof a === "number" && typeof b === "number") return Math.abs(a - b) <= tolerance + 1e-5 * Math.abs(a);
  if (typeof a === "string" && typeof b === "string") return normaliseLineBreaks(a) === normaliseLineBreaks(b);
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((item, at) => alike(item, b[at]));
  if (!isPlainObject(a) || !isPlainObject(b)) return a === b;
  return Object.keys({ ...a, ...b }).every((key) => alike(a[key], b[key], COARSE[key]));
}

/** Another unit for the same scale is no other scale. */
function mergedMeasure(own: MarkupMeasure | null, now: MarkupMeasure | null): MarkupMeasure | null {
  if (!own || !now) return own ?? now;
  const ratio = worldMetresPerPoint(now.settings.scale) / worldMetresPerPoint(own.settings.scale);
  return Math.abs(ratio - 1) <= SCALE_TOLERANCE ? own : { ...own, settings: now.settings };
}

/** One moved corner makes a rectangle any polygon. */
function withTrueShape(markup: Annotation): Annotation {
  if (markup.type !== "polygon" || markup.shape !== "rectangle") return markup;
  const [a, b, c, d] = markup.points;
  const isRectangle =
    markup.points.length === 4 &&
    alike([a.x + c.x, a.y + c.y, pointDistance(a, c)], [b.x + d.x, b.y + d.y, pointDistance(b, d)]);
  return isRectangle ? markup : { ...markup, shape: "free" };
}

/** Another viewer's own state of the markup is its to change. */
function withCustomData(markup: Annotation, { before, now }: Pick<ToldMarkup, "before" | "now">): Annotation {
  const dataOf = ({ extras }: Annotation) => extras?.children.find(({ name }) => localName(name) === CUSTOM_DATA_CHILD);
  const [old, data, own] = [before, now, markup].map(dataOf);
  if (!data || (old && serializeXml(old) === serializeXml(data))) return markup;
  const extras: MarkupExtras = markup.extras ?? { attributes: [], children: [], raw: {} };
  return { ...markup, extras: { ...extras, children: [...extras.children.filter((child) => child !== own), data] } };
}
