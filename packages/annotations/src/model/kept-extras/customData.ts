/*
 * Builds and updates the JSON object that another viewer keeps in a child element of a markup.
 * `captionCustomData` makes a new child for an area with a turned caption. `refreshCustomData`
 * brings an existing one through an edit in two steps: `stillHolds` first filters the old keys,
 * then `staleValues` compares the markup before and after and gives values to set or keys to
 * remove. The filter has to run first, since the caption values are renewed only where their keys
 * survived it.
 */
import { normaliseDegrees, snapDegrees } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { attributeOf, makeElement, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { annotationRect } from "../../geometry/bounds/markupBounds";
import type { Annotation, FreeTextMarkup, MarkupMeasure } from "../markupRecord";
import { numberList, numberText, roundUp } from "../numberTexts";
import { type PlainObject, parseJsonObject } from "./jsonObject";

/** The child in which another viewer keeps its own state of a markup, as a JSON object in the attribute "bytes". */
export const CUSTOM_DATA_CHILD = "trn-custom-data";
export const CAPTION_OPTIONS_KEY = "trn-measurement-caption-options";
export const CAPTION_TURN_KEY = "trn-caption-rotation";

/** A smaller turn, in degrees, is none. */
const LEAST_TURN = 1e-6;
const OWN_PREFIX = "trn-";
/**
 * Not among the lasting keys, because it holds only while text, font and size stay as they were.
 */
const WRAPPED_LINES_KEY = "trn-wrapped-text-lines";

/** Keys of that viewer which no edit makes stale, or which are brought up to date; its other keys are dropped. */
const LASTING_KEYS = new Set([
  CAPTION_OPTIONS_KEY,
  CAPTION_TURN_KEY,
  "trn-unrotated-rect",
  "trn-auto-size-type",
  "trn-behavior-type",
  "trn-random-arc",
  "trn-is-count",
  "trn-annot-no-move",
  "trn-annot-no-resize",
  "trn-annot-no-delete",
  "trn-annot-clickable-outside-rect",
  "trn-annot-maintain-aspect-ratio",
  "trn-annot-listable",
  "trn-rotation-handle-enabled",
  "trn-associated-number",
  "trn-attachments",
  "trn-skip-auto-link",
  "trn-redaction-type",
  "trn-signature-type",
  "trn-field-user",
  "trn-viewstate",
  "trn-custom-stamp",
  "trn-original-image",
  "trn-original-url",
  "trn-pdf-stamp-template-id",
  "trn-pdf-stamp-source-key",
]);

/**
 * Null for "none" makes `refreshCustomData` remove the key.
 */
const AUTO_SIZE_TYPES = { none: null, auto: "auto", "fixed-width": "fixedWidth", "fixed-height": "fixedHeight" };

/** Tells the other viewer where an area's turned caption stands; null for markups that have none. */
export function captionCustomData({ type, measure }: Annotation): XmlElement | null {
  if (type !== "polygon" || measure?.kind !== "area" || measure.captionTurn === undefined) return null;
  // A caption counts as shown unless `showCaption` is false, so an absent setting enables it.
  const options = { isEnabled: measure.showCaption !== false, ...captionPlace(measure) };
  // The options are a JSON text within the JSON object, so they are serialised twice.
  const data = { [CAPTION_OPTIONS_KEY]: JSON.stringify(options), [CAPTION_TURN_KEY]: turnText(measure.captionTurn) };
  return makeElement(CUSTOM_DATA_CHILD, [["bytes", JSON.stringify(data)]]);
}

/** Its y runs downwards. */
function captionPlace({ captionOffset }: MarkupMeasure): object {
  // The offset's y changes its sign: { x: 3, y: 4 } is written as { x: 3, y: -4 }. Without an
  // offset both are 0.
  return { captionOffset: { x: captionOffset?.x ?? 0, y: -(captionOffset?.y ?? 0) }, captionRect: "0,0,0,0" };
}

function turnText(turn: number | undefined): string {
  return numberText(captionTurnOf(turn) ?? 0);
}

/** Into [0, 360); null for what is no turn, a full one included. */
export function captionTurnOf(degrees: unknown): number | null {
  if (typeof degrees !== "number" || !Number.isFinite(degrees)) return null;
  const turn = normaliseDegrees(degrees);
  // Both ends of the circle count as no turn: -90 becomes 270 and stays, while 1e-7 and 360 - 1e-7
  // give null.
  return turn > LEAST_TURN && turn < 360 - LEAST_TURN ? turn : null;
}

/** The other viewer's data after an edit; null when nothing of it still holds. */
export function refreshCustomData(child: XmlElement, before: Annotation, after: Annotation): XmlElement | null {
  const old = parsedOrNull(attributeOf(child, "bytes"));
  if (!old) return null;
  const data = new Map(Object.entries(old).filter(([key]) => stillHolds(key, before, after)));
  // The set is a copy of the keys after the filter, so changes to the map during the loop don't
  // affect what the generator sees as present.
  for (const [key, value] of staleValues(new Set(data.keys()), old, before, after)) {
    if (value === null) data.delete(key);
    else data.set(key, value);
  }
  if (data.size === 0) return null;
  const text = JSON.stringify(Object.fromEntries(data));
  // The same child comes back when no value changed, as `refreshKeptExtras` compares children by
  // identity. Comparing with the serialised `old` keeps mere spacing in the stored text from
  // counting as a change.
  return text === JSON.stringify(old) ? child : withAttribute(child, "bytes", text);
}

function parsedOrNull(text: unknown): PlainObject | null {
  try {
    // A missing attribute becomes the text "undefined" or "null". Neither gives an object, so both
    // end as null, like broken JSON.
    return parseJsonObject(String(text));
  } catch {
    return null;
  }
}

function stillHolds(key: string, before: Annotation, after: Annotation): boolean {
  if (key === WRAPPED_LINES_KEY) return !textOrSizeDiffers(before, after);
  // Keys without the prefix stay through every edit; prefixed ones stay only when listed.
  return !key.startsWith(OWN_PREFIX) || LASTING_KEYS.has(key);
}

function differs(a: unknown, b: unknown): boolean {
  return a !== b && JSON.stringify(a) !== JSON.stringify(b);
}

function textOrSizeDiffers(before: Annotation, after: Annotation): boolean {
  // Takes sizes and not places: a box moved from 0–10 to 5–15 is still 10 wide, so its wrapped
  // lines hold.
  const layout = (markup: Annotation) => [
    markup.contents,
    markup.richContents,
    "box" in markup && [Math.abs(rectWidth(markup.box)), Math.abs(rectHeight(markup.box))],
    markup.type === "freetext" && [markup.font, markup.autoSize, markup.strokeWidth],
  ];
  return differs(layout(before), layout(after));
}

/** New values of what the edit made stale; null removes the key. */
function* staleValues(
  present: ReadonlySet<string>,
  old: PlainObject,
  before: Annotation,
  after: Annotation,
): Generator<[key: string, value: string | null]> {
  const changed = (read: (markup: Annotation) => unknown) => differs(read(before), read(after));

  // Doesn't ask whether the key was present, so a moved, resized or turned box can gain one. The
  // caption values below are only renewed, not added.
  if (hasUnrotatedRect(after) && changed(boxOf)) yield ["trn-unrotated-rect", unrotatedRect(after)];
  const { measure } = after;
  if (measure && present.has(CAPTION_OPTIONS_KEY) && (changed(shapeOf) || changed(captionOf))) {
    const { showCaption } = measure;
    // Options that this code doesn't know are carried over. The stored `isEnabled` stays when the
    // record has no `showCaption`, and the place comes last so that it replaces the old one.
    const options = {
      ...captionOptions(old[CAPTION_OPTIONS_KEY]),
      ...(showCaption !== undefined && { isEnabled: showCaption }),
      ...captionPlace(measure),
    };
    yield [CAPTION_OPTIONS_KEY, JSON.stringify(options)];
  }
  // An absent turn equals 0 here, so going from one to the other is no change.
  if (present.has(CAPTION_TURN_KEY) && changed((markup) => markup.measure?.captionTurn ?? 0)) {
    yield [CAPTION_TURN_KEY, turnText(measure?.captionTurn)];
  }
  if (after.type === "freetext" && changed((markup) => (markup as FreeTextMarkup).autoSize)) {
    yield ["trn-auto-size-type", AUTO_SIZE_TYPES[after.autoSize]];
  }
  if (after.type === "polygon" && before.type === "polygon") {
    if (after.shape !== before.shape) {
      yield ["trn-behavior-type", after.shape === "rectangle" ? "rectangle" : "normal"];
    }
    if (after.cloudArcs !== before.cloudArcs) {
      yield ["trn-random-arc", after.cloudArcs === "random" ? "true" : null];
    }
  }
  if (after.type === "text" && changed(isCount)) yield ["trn-is-count", isCount(after) ? "true" : null];
}

type UnrotatedKind = Extract<Annotation, { readonly type: "square" | "circle" | "freetext" | "stamp" }>;

function hasUnrotatedRect({ type }: Annotation): boolean {
  return type === "square" || type === "circle" || type === "freetext" || type === "stamp";
}

function boxOf(markup: Annotation): unknown {
  // False for markups without a box, which then compare as equal.
  return "box" in markup && [markup.box, markup.rotation];
}

function shapeOf(markup: Annotation): unknown {
  return [boxOf(markup), "points" in markup && markup.points, markup.type === "line" && [markup.start, markup.end]];
}

function captionOf({ measure }: Annotation): unknown {
  return [measure?.captionOffset, measure?.showCaption];
}

function isCount(markup: Annotation): boolean {
  return markup.type === "text" && markup.count !== null;
}

/** Stored as a JSON text, by some versions as the object itself. */
function captionOptions(stored: unknown): object {
  // An object is serialised first, so that it passes the same checks as a text. What can't be read
  // gives no options, and the caller fills in its own.
  return parsedOrNull(typeof stored === "string" ? stored : JSON.stringify(stored)) ?? {};
}

/** The rect before the turn; none for boxes that stand level or upright, but always one for stamps. */
function unrotatedRect(markup: Annotation): string | null {
  const { type, rotation } = markup as UnrotatedKind;
  // Null removes the key, so a box turned back to level loses the rect that it had while it was
  // slanted.
  if (type !== "stamp" && snapDegrees(rotation) % 90 === 0) return null;
  const { x1, y1, x2, y2 } = annotationRect({ ...markup, rotation: 0 } as UnrotatedKind);
  return numberList([x1, y1, x2, y2].map(roundUp));
}
