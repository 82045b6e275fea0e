/*
 * Turns an annotation element into the fields of its kind. readKind chooses a reader by type and
 * hands it one bundle: the element, the private data, the parsed rectangle and the common fields,
 * which must therefore be read beforehand. Private data refines the result where it still agrees
 * with what the element says or passes a check. Arcs stay outside the switch, with one function to
 * recognise them and another to find their points. Missing or unreadable values mostly end in
 * defaults.
 */
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { openRing } from "@quorvel/core/geometry/polygon";
import { quadsFromQuadPoints } from "@quorvel/core/geometry/quad";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { attributeOf, childElements, localName, textOf } from "@quorvel/core/guardedXml";
import { isPlainObject } from "@quorvel/core/plainObject";
import { countMarkerSize } from "../../geometry/bounds/boxKinds";
import { boxFromFringe } from "../../geometry/bounds/fringe";
import { ZERO_RECT } from "../../geometry/bounds/markupBounds";
import { normaliseLineEnding } from "../../geometry/paths/lineEndings";
import type { PlainObject } from "../../model/kept-extras/jsonObject";
import type { ArcMarkup, LineMarkup, MarkupBase, MarkupOf, MarkupType, NoteMarkup } from "../../model/markupRecord";
import { stampImageFromDataUrl } from "../../model/moves-and-reactions/stampPictures";
import { readRedactionXfdf } from "../redactionXfdf";
import { boundedNumber, fringeFrom, isYes, leadingNumber, numbersOf, pointOf, pointsOf } from "./attributeValues";
import { freeTextFringe, readFreeText } from "./freeText";
import { privateBox } from "./privateData";
import type { SourceElement } from "./sourceElement";
import type { ModelledType } from "./vocabulary";

/**
 * Stands in for a missing rectangle: a note then sits at 0,24, or at the centre 12,12 when it is a
 * sized count marker.
 */
const NOTE_RECT: Rect = Object.freeze({ x1: 0, y1: 0, x2: 24, y2: 24 });
/** The most that the written rotation differs from a turn that was pulled onto a right angle. */
const SNAP_TOLERANCE = 0.501;

/** What the kinds are read from. */
export interface KindSource {
  readonly source: SourceElement;
  /**
   * Parsed but unchecked, so each reader tests the type of a member before using it.
   */
  readonly own: PlainObject;
  /** The `rect` attribute; null when it can't be read. */
  readonly rect: Rect | null;
  readonly swappingProducer: boolean;
  readonly base: MarkupBase;
}

/** The fields of a kind, with the common ones that it sets otherwise. */
type Fields<T extends MarkupType> = T extends unknown
  ? Omit<MarkupOf<T>, keyof MarkupBase | "type"> & Partial<MarkupBase>
  : never;

/**
 * The result may hold common fields too, such as intent or colour, and these have to be laid over
 * those of the base.
 */
export function readKind(type: Exclude<ModelledType, "arc">, from: KindSource): Fields<MarkupType> {
  const { source, own, base } = from;
  switch (type) {
    case "line":
      return readLine(from);
    case "polyline":
      return { points: readVertices(source), ...readEndings(source) };
    case "polygon":
      return readPolygon(from);
    case "square":
    case "circle":
      return readBox(type, from);
    case "caret":
      return { ...readBox(type, from), symbol: source.attribute("symbol")?.trim() === "P" ? "P" : "None" };
    case "stamp": {
      const image = source.childText("imagedata");
      // An empty subject is passed over in favour of "Draft", whereas an empty icon attribute
      // would be taken as it is.
      const name = source.attribute("icon") ?? (base.subject || "Draft");
      return { ...readBox(type, from), name, image: image ? stampImageFromDataUrl(image) : null };
    }
    case "ink": {
      // This intent becomes the highlighter flag, and the intent is cleared so that the two can't
      // disagree.
      const highlighter = base.intent === "InkHighlight";
      return { strokes: readStrokes(source), highlighter, ...(highlighter && { intent: null }) };
    }
    case "freetext":
      return { ...readBox(type, from), ...readFreeText(source, own, base.richContents) };
    case "text":
      return readNote(from);
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      return { quads: readQuads(source) };
    case "redact":
      return readRedactionXfdf(source.element, readQuads(source), from.rect ?? ZERO_RECT, base.data);
  }
}

function readBox(
  type: MarkupType,
  { source, own, rect, swappingProducer, base }: KindSource,
): { box: Rect; rotation: number } {
  // The rotation comes first because the fringe and the box are both worked out from it.
  const rotation = readRotation(source, own);
  const box = privateBox(own);
  // A box from the private data is final; the rect and fringe attributes are then not consulted.
  if (box) return { box, rotation };
  const { strokeWidth } = base;
  const written = fringeFrom(source.attribute("fringe"));
  // Only free text has its fringe put in order; other kinds take the sides as written.
  const fringe =
    type === "freetext" ? freeTextFringe(source, rect, written, strokeWidth, rotation, swappingProducer) : written;
  const hasCallout = source.attribute("callout") !== null;
  // A square with rect 10,20,110,120 and fringe 1,2,3,4 gets the box 11.5,24.5 to 106.5,117.5: the
  // fringe goes left, top, right, bottom, and half the stroke width of 1 comes off each side too.
  return { box: boxFromFringe(type, rect ?? ZERO_RECT, fringe, strokeWidth, rotation, hasCallout), rotation };
}

/** The markup's own turn counts unless another program has turned it since. */
function readRotation(source: SourceElement, { turn }: PlainObject): number {
  const written = normaliseDegrees(leadingNumber(source.attribute("rotation")) ?? 0);
  // The private turn is the finer value, but it is usable only as a finite number.
  if (typeof turn !== "number" || !Number.isFinite(turn)) return written;
  // The smaller way round is compared, so that angles on both sides of 0 count as close. A turn of
  // 359.8 with 0 written differs by 0.2 and is kept; a turn of 45 with 90 written differs by 45,
  // so the written 90 wins.
  const difference = normaliseDegrees(turn - written);
  return Math.min(difference, 360 - difference) <= SNAP_TOLERANCE ? turn : written;
}

function readEndings(source: SourceElement): Pick<LineMarkup, "startEnding" | "endEnding"> {
  return {
    startEnding: normaliseLineEnding(source.attribute("head")),
    endEnding: normaliseLineEnding(source.attribute("tail")),
  };
}

function readLine({ source, rect }: KindSource): Fields<"line"> {
  // An end that can't be read falls back to its corner of the rectangle, so the line still spans
  // it, and to the origin without a rectangle.
  return {
    start: pointOf(source.attribute("start")) ?? (rect ? { x: rect.x1, y: rect.y1 } : ORIGIN),
    end: pointOf(source.attribute("end")) ?? (rect ? { x: rect.x2, y: rect.y2 } : ORIGIN),
    ...readEndings(source),
    leader: readLeader(source),
    caption: readCaption(source),
  };
}

function readLeader(source: SourceElement): LineMarkup["leader"] {
  const length = boundedNumber(source.attribute("leaderLength"));
  const extension = boundedNumber(source.attribute("leaderExtend"), 0);
  // The dashed spelling is tried first, and the other one when it gives no number.
  const offset =
    boundedNumber(source.attribute("leader-offset"), 0) ?? boundedNumber(source.attribute("leaderOffset"), 0);
  // No leader at all is told apart from one with zeros: leaderOffset="3" alone gives length 0,
  // extension 0 and offset 3.
  if (length === null && extension === null && offset === null) return null;
  return { length: length ?? 0, extension: extension ?? 0, offset: offset ?? 0 };
}

function readCaption(source: SourceElement): LineMarkup["caption"] {
  const caption = source.attribute("caption");
  const style = source.attribute("caption-style");
  const offsets = [source.attribute("caption-offset-h"), source.attribute("caption-offset-v")];
  const [x, y] = offsets.map((offset) => boundedNumber(offset));
  // Null means that the line says nothing readable about a caption, which differs from a caption
  // that is switched off.
  if (caption === null && style === null && x === null && y === null) return null;
  // One unreadable offset voids both, as half a shift would put the caption somewhere nobody
  // chose: "x" and "5" give 0,0. A missing or blank offset merely counts as 0.
  const unreadable = offsets.some((offset, index) => offset?.trim() && [x, y][index] === null);
  return {
    show: isYes(caption),
    position: style?.trim().toLowerCase() === "top" ? "top" : "inline",
    offset: unreadable ? ORIGIN : { x: x ?? 0, y: y ?? 0 },
  };
}

function readVertices(source: SourceElement): Point[] {
  return pointsOf(source.childText("vertices"));
}

function readPolygon({ source, own }: KindSource): Fields<"polygon"> {
  const points = openRing(readVertices(source));
  // The private shape is believed only while four points remain, so a polygon that gained a vertex
  // elsewhere becomes free.
  return {
    points,
    shape: own.shape === "rectangle" && points.length === 4 ? "rectangle" : "free",
    cloudArcs: own.arcs === "random" ? "random" : "equal",
  };
}

function readStrokes(source: SourceElement): Point[][] {
  const list = source.child("inklist");
  if (!list) return [];
  // Gestures without a point that can be read are dropped, so each stroke returned has at least
  // one.
  return childElements(list)
    .filter(({ name }) => localName(name) === "gesture")
    .map((gesture) => pointsOf(textOf(gesture)))
    .filter((stroke) => stroke.length > 0);
}

/** An arc comes as ink that says so, or in the way of another viewer. */
export function isArcElement(source: SourceElement, own: PlainObject): boolean {
  if (source.name !== "ink") return false;
  // The foreign form needs both marks, the exact subject "Arc" and a vertices child, since ink
  // with that subject may be an ordinary drawing. The vertices needn't be usable; readArcPoints
  // copes with that.
  return own.kind === "arc" || (source.attribute("subject") === "Arc" && source.child("vertices") !== null);
}

/** Without three vertices, the first, middle and last point of the longest stroke. */
export function readArcPoints(source: SourceElement): ArcMarkup["points"] | null {
  const vertices = readVertices(source);
  if (vertices.length === 3) return [vertices[0], vertices[1], vertices[2]];
  const list = source.child("inklist");
  let longest: Point[] = [];
  for (const gesture of list ? childElements(list) : []) {
    const stroke = pointsOf(textOf(gesture));
    // The strict comparison keeps the first of several strokes of equal length.
    if (stroke.length > longest.length) longest = stroke;
  }
  // Two points don't determine an arc, so the caller gets null.
  if (longest.length < 3) return null;
  // Five points give those at indexes 0, 2 and 4.
  return [longest[0], longest[Math.floor(longest.length / 2)], longest[longest.length - 1]];
}

function readNote({ source, own, rect }: KindSource): Fields<"text"> {
  const count = readCount(own);
  const { x1, y2 } = rect ?? NOTE_RECT;
  // Whether the note is open is written on its popup child, so a note without one is closed.
  const popup = source.child("popup");
  return {
    // Sized count markers are centred on their position, others hang from it.
    position: count?.size === undefined ? { x: x1, y: y2 } : rectCentre(rect ?? NOTE_RECT),
    icon: source.attribute("icon") ?? "Comment",
    open: popup !== null && isYes(attributeOf(popup, "open")),
    ...readState(source),
    count,
  };
}

function readCount({ count }: PlainObject): NoteMarkup["count"] {
  // A count needs its group; without one the note is an ordinary note.
  if (!isPlainObject(count) || typeof count.group !== "string") return null;
  const size = countMarkerSize(count.size);
  // An unusable size is left out, not set to null, because readNote tests it against undefined to
  // choose the position.
  return { group: count.group, ...(size !== null && { size }) };
}

function readState(source: SourceElement): Pick<NoteMarkup, "state" | "stateModel"> {
  const state = source.attribute("state")?.trim();
  const model = source.attribute("statemodel")?.trim().toLowerCase();
  // Somebody who takes a decision back says so by "None".
  if (!state || (state === "None" && model !== "review")) return { state: null, stateModel: null };
  // A known model wins over what the state's word suggests.
  if (model === "marked" || model === "review") return { state, stateModel: model === "marked" ? "Marked" : "Review" };
  // Without a known model the word decides: "Marked" and "Unmarked" belong to one model, and
  // another word, such as "Accepted", counts as a review.
  return { state, stateModel: state === "Marked" || state === "Unmarked" ? "Marked" : "Review" };
}

function readQuads(source: SourceElement): Quad[] {
  const numbers = numbersOf(source.attribute("coords")).filter(Number.isFinite);
  // A quad takes eight numbers and an incomplete one at the end is cut off: twelve numbers give
  // one quad, seven give none.
  return quadsFromQuadPoints(numbers.slice(0, numbers.length - (numbers.length % 8)));
}
