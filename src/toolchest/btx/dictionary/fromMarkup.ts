/*
 * Makes the item of a .btx tool set from a markup, with its look and geometry as a dictionary in
 * PDF syntax. `formOf` comes first: it gives the type and the entries particular to it, or null,
 * which ends the work. The entries common to markups are then gathered around these in one map and
 * written out as the item's raw text. What is left out here is what the reader fills in by
 * default, so the defaults of the two sides belong together.
 */
import { countMarkerSize, rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import {
  type Annotation,
  type FreeTextMarkup,
  type MarkupPicture,
  newId,
  type StampMarkup,
} from "@quorvel/annotations/model/markupRecord";
import { base64ToBytes } from "@quorvel/core/bytes";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect } from "@quorvel/core/geometry/rect";
import type { BtxItem, BtxResource } from "../file/btxToolSet";
import { BTX_TYPE_PREFIX } from "./annotationTypes";
import { FILL_OPACITY_KEY } from "./btxStyle";
import { colourComponents, fontEntries } from "./fonts";
import { stringOfText } from "./markupDictionary";
import type { MarkupDictValue } from "./markupDictValue";
import { measureEntry } from "./measureText";
import { writeMarkupDictionary } from "./syntax";
import { foldedDegrees } from "./toMarkup";

/**
 * These two limits are applied to ink alone; strokes and points beyond them are left out of the
 * tool.
 */
const MAX_STROKES = 500;
const MAX_POINTS = 10_000;
const COUNT_SIZE = 12;
const CLOUD = 2;
const DASH = [3];
/**
 * The Print flag of a PDF annotation, without which it would show on the screen but not on paper.
 */
const PRINTED = 4;

/** In bytes. */
export const MAX_TOOL_PICTURE: { readonly [type in MarkupPicture["mimeType"]]: number } = {
  "image/jpeg": 900_000,
  "image/png": 280_000,
};

/**
 * Pairs rather than a map, so that groups can be spread into one list. Should a key come twice,
 * the later pair wins once the map is built.
 */
type Entries = [key: string, value: MarkupDictValue][];

interface Form {
  /** The other program's name for it, without the prefix. */
  readonly type: string;
  /**
   * The PDF subtype, which can differ from the type: a count is written as a Circle and a picture
   * as a Square.
   */
  readonly subtype: string;
  readonly entries?: Entries;
  readonly resources?: readonly BtxResource[];
}

/** Null for a markup that has no place in a .btx file. */
export function markupToBtxAnnotation(
  markup: Annotation,
  options: { readonly name?: string; readonly mode?: BtxItem["mode"]; readonly scale?: string } = {},
): BtxItem | null {
  const form = formOf(markup);
  if (!form) return null;
  const isCount = markup.type === "text";
  // Empty texts are passed over as well as missing ones. A count without a subject in the group
  // "Lamps" is named Lamps, and its Subj says the same.
  const name = options.name || markup.subject || (isCount && markup.count?.group) || "";
  // Quantities are summed up by it: a second "Door" tool, called "Door (2)", still counts doors.
  const subject = markup.subject || name;
  const rect = writtenRect(markup);
  const intent = intentOf(markup);
  const measure = options.scale ? measureEntry(options.scale) : null;
  // The contents of a count are not written. A given scale goes into Measure, while the `scale` of
  // the item itself stays null.
  const dictionary = new Map<string, MarkupDictValue>([
    ["Subtype", nameValue(form.subtype)],
    ["Rect", [rect.x1, rect.y1, rect.x2, rect.y2]],
    ["F", PRINTED],
    ...lookEntries(markup),
    ...optional(subject !== "", ["Subj", stringOfText(subject)]),
    ...optional(markup.contents !== "" && !isCount, ["Contents", stringOfText(markup.contents)]),
    ...optional(intent !== null, ["IT", nameValue(intent ?? "")]),
    ...rotationEntries(markup),
    ...(form.entries ?? []),
    ...borderEntries(markup),
    ...optional(measure !== null, ["Measure", measure]),
  ]);
  return {
    ...{ id: newId(), name, type: BTX_TYPE_PREFIX + form.type, raw: writeMarkupDictionary(dictionary) },
    ...{ x: rect.x1, y: rect.y1, index: 0, version: 1, mode: options.mode ?? (isCount ? "properties" : "drawing") },
    ...{ scale: null, children: [], resources: form.resources ?? [], sequence: null, action: null, unknown: [] },
  };
}

function formOf(markup: Annotation): Form | null {
  switch (markup.type) {
    case "square":
      return { type: "AnnotationSquare", subtype: "Square" };
    case "circle":
      return { type: "AnnotationCircle", subtype: "Circle" };
    case "line": {
      const ends: Entries = [
        ["L", numbersIn([markup.start, markup.end])],
        ["LE", endings(markup)],
      ];
      return { type: "AnnotationLine", subtype: "Line", entries: ends };
    }
    case "polyline": {
      const path: Entries = [
        ["Vertices", numbersIn(markup.points)],
        ["LE", endings(markup)],
      ];
      return { type: "AnnotationPolyline", subtype: "PolyLine", entries: path };
    }
    case "polygon":
      return { type: "AnnotationPolygon", subtype: "Polygon", entries: [["Vertices", numbersIn(markup.points)]] };
    case "freetext":
      return { type: "AnnotationFreeText", subtype: "FreeText", entries: textEntries(markup) };
    case "ink": {
      // InkList holds one flat list of numbers for each stroke, unlike Vertices, which is a single
      // list.
      const strokes = markup.strokes.slice(0, MAX_STROKES).map((stroke) => numbersIn(stroke.slice(0, MAX_POINTS)));
      return { type: "AnnotationInk", subtype: "Ink", entries: [["InkList", strokes]] };
    }
    case "stamp":
      return stampForm(markup);
    case "text":
      // A note without a count has no form, and so gives no tool.
      return markup.count && { type: "AnnotationMeasureCount", subtype: "Circle" };
    default:
      return null;
  }
}

function stampForm({ image }: StampMarkup): Form | null {
  const data = image && base64ToBytes(image.dataBase64);
  // The limit is compared with the decoded bytes, not with the longer base64 text. A stamp without
  // a picture, or with one over the limit for its type, gives null and so no tool at all.
  if (!data || data.length > MAX_TOOL_PICTURE[image.mimeType]) return null;
  return { type: "AnnotationBBImage", subtype: "Square", resources: [{ id: "Image0", data }] };
}

function textEntries(markup: FreeTextMarkup): Entries {
  const { callout, rect, box } = markup;
  // A callout line has two or three points; with any other number just the font entries are
  // written.
  if (!callout || callout.points.length < 2 || callout.points.length > 3) return fontEntries(markup);
  // RD holds the distances from the outer rectangle to the text box, in the order left, y1 side,
  // right, y2 side. With x from 0 to 100 outside and from 10 to 90 inside, the first and third are
  // both 10.
  return [
    ...fontEntries(markup),
    ["CL", numbersIn(callout.points)],
    ["LE", nameValue(callout.ending)],
    // Where the text stands beside its line.
    ["RD", [box.x1 - rect.x1, box.y1 - rect.y1, rect.x2 - box.x2, rect.y2 - box.y2]],
  ];
}

function numbersIn(points: readonly Point[]): readonly number[] {
  return points.flatMap(({ x, y }) => [x, y]);
}

function endings({ startEnding, endEnding }: { readonly startEnding: string; readonly endEnding: string }) {
  return [nameValue(startEnding), nameValue(endEnding)];
}

function nameValue(text: string): MarkupDictValue {
  return { kind: "name", text };
}

/**
 * The entry is built before this is called, even if it is then dropped. Its value must therefore
 * be valid for null as well, which is why the intent above falls back on an empty text.
 */
function optional(isThere: boolean, entry: Entries[number]): Entries {
  return isThere ? [entry] : [];
}

/**
 * The rectangle of a square or circle takes in half the stroke on each side: a box from 11 to 109
 * with a width of 2 is written as 10 to 110, and the reader takes that off again. A count gets a
 * square about its position, and a callout the rectangle around both text and line.
 */
function writtenRect(markup: Annotation): Rect {
  switch (markup.type) {
    case "text": {
      const size = countMarkerSize(markup.count?.size) ?? COUNT_SIZE;
      return rectAbout(markup.position, size, size);
    }
    case "square":
    case "circle":
      return inflateRect(markup.box, markup.strokeWidth / 2);
    case "stamp":
      return markup.box;
    case "freetext":
      return markup.callout ? markup.rect : markup.box;
    default:
      return markup.rect;
  }
}

function lookEntries({ type, colour, fillColour, opacity }: Annotation): Entries {
  // Full opacity is not written, as a missing CA is read as 1. The fill opacity is written only
  // between 0 and 1, the range in which the reader heeds it, and a line gets no fill entries.
  return [
    ["C", colourComponents(colour)],
    ...optional(fillColour.a > 0 && type !== "line", ["IC", colourComponents(fillColour)]),
    ...optional(fillColour.a > 0 && fillColour.a < 1 && type !== "line", [FILL_OPACITY_KEY, fillColour.a]),
    ...optional(opacity < 1, ["CA", opacity]),
  ];
}

/** Some markups are told from others of their type by their intent alone. */
function intentOf(markup: Annotation): string | null {
  // For these markups the fixed intent replaces whatever `markup.intent` says; others keep their
  // own.
  if (markup.type === "stamp") return "SquareImage";
  if (markup.type === "freetext" && markup.callout) return "FreeTextCallout";
  return markup.type === "ink" && markup.highlighter ? "InkHighlight" : markup.intent;
}

function rotationEntries(markup: Annotation): Entries {
  // A plain text also has the field `callout`, with null in it, so the value is tested and not
  // just the field: plain texts keep their rotation and callouts lose it.
  const isTurned = "rotation" in markup && !("callout" in markup && markup.callout);
  const rotation = isTurned ? markup.rotation : 0;
  // NaN is unequal to 0 and would pass the first test, hence the second one.
  return optional(rotation !== 0 && Number.isFinite(rotation), ["Rotate", foldedDegrees(rotation)]);
}

function borderEntries({ border, strokeWidth }: Annotation): Entries {
  const line: Entries = [
    ["W", strokeWidth],
    ["S", nameValue(border.style === "dashed" ? "D" : "S")],
  ];
  if (border.style === "dashed") line.push(["D", border.dashes ?? DASH]);
  // The width stands in BS, so this is written for cloudy borders too, with the style S. BE then
  // adds the cloud, which the reader looks for before the line style.
  const entries: Entries = [["BS", new Map(line)]];
  if (border.style === "cloudy") {
    entries.push([
      "BE",
      new Map<string, MarkupDictValue>([
        ["S", nameValue("C")],
        ["I", border.cloudIntensity ?? CLOUD],
      ]),
    ]);
  }
  return entries;
}
