/*
 * Gives the attributes and child elements that one kind of markup adds to its XFDF element; the
 * caller adds what all kinds share. A switch on the type picks a small builder, and the builders
 * take the record and return new elements or lists without changing it. In the attribute lists
 * null stands for a value with nothing to tell, such as a leader offset of 0. The popup of a note
 * is looked up by an exported function, because the caller has to leave that same child out of the
 * ones it copies.
 */
import { roundTo } from "@quorvel/core/geometry/numbers";
import { quadsToQuadPoints } from "@quorvel/core/geometry/quad";
import { type AttributeValue, localName, makeElement, withAttribute, type XmlElement } from "@quorvel/core/guardedXml";
import { arcOfThreePoints, arcPoints } from "../../geometry/paths/arcPaths";
import type { Annotation, ArcMarkup, LineMarkup, NoteMarkup } from "../../model/markupRecord";
import { numberList, numberText } from "../../model/numberTexts";
import { redactionXfdf } from "../redactionXfdf";
import { pointListText, pointText, rectText } from "./attributeTexts";
import { defaultAppearanceText, defaultStyleText } from "./freeText";

type Attributes = readonly (readonly [name: string, value: AttributeValue])[];

export interface KindParts {
  readonly attributes: Attributes;
  readonly children: readonly XmlElement[];
}

/** What the element of a kind holds beyond what all have. */
export function partsOfKind(markup: Annotation): KindParts {
  switch (markup.type) {
    case "line":
      return { attributes: lineAttributes(markup), children: [] };
    case "polyline":
      return {
        attributes: [
          ["head", markup.startEnding],
          ["tail", markup.endEnding],
        ],
        children: vertices(markup.points),
      };
    case "polygon":
      return { attributes: [], children: vertices(markup.points) };
    case "ink":
      return { attributes: [], children: [inkList(markup.strokes)] };
    case "arc":
      // The vertices carry the three defining points, while the ink list carries the drawn curve,
      // since an arc goes out as an ink element.
      return { attributes: [], children: [...vertices(markup.points), inkList(arcGestures(markup))] };
    case "freetext":
      return {
        attributes: [
          ["justification", { left: null, centre: "centered", right: "right", justify: null }[markup.align]],
          ...calloutAttributes(markup),
        ],
        children: [
          textElement("defaultappearance", defaultAppearanceText(markup)),
          textElement("defaultstyle", defaultStyleText(markup)),
        ],
      };
    case "text": {
      const popup = popupElement(markup, keptPopup(markup));
      return { attributes: noteAttributes(markup), children: popup ? [popup] : [] };
    }
    case "stamp": {
      const { name, image } = markup;
      // Without an image this stays empty and the stamp gets its icon name but no child.
      const data = image && `data:${image.mimeType};base64,${image.dataBase64}`;
      return { attributes: [["icon", name]], children: data ? [textElement("imagedata", data)] : [] };
    }
    case "caret":
      return { attributes: [["symbol", markup.symbol]], children: [] };
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      // Without quads the text is empty, which `||` turns into null.
      return { attributes: [["coords", numberList(quadsToQuadPoints(markup.quads)) || null]], children: [] };
    case "redact":
      return redactionXfdf(markup);
    default:
      return { attributes: [], children: [] };
  }
}

function textElement(name: string, text: string): XmlElement {
  return makeElement(name, [], [text]);
}

/**
 * The leader's length is given even when it is 0, because it shows that there is a leader;
 * extension and offset are given only when they differ from 0. Without a leader or caption, their
 * entries take over its empty value.
 */
function lineAttributes({ start, end, startEnding, endEnding, leader, caption }: LineMarkup): Attributes {
  return [
    ["start", pointText(start)],
    ["end", pointText(end)],
    ["head", startEnding],
    ["tail", endEnding],
    ["leaderLength", leader && numberText(leader.length)],
    ["leaderExtend", leader && otherThanZero(leader.extension)],
    ["leader-offset", leader && otherThanZero(leader.offset)],
    ["caption", caption && (caption.show ? "yes" : "no")],
    ["caption-style", caption && (caption.position === "top" ? "Top" : "Inline")],
    ["caption-offset-h", caption && otherThanZero(caption.offset.x)],
    ["caption-offset-v", caption && otherThanZero(caption.offset.y)],
  ];
}

function otherThanZero(value: number): string | null {
  return value === 0 ? null : numberText(value);
}

function calloutAttributes(markup: Extract<Annotation, { readonly type: "freetext" }>): Attributes {
  const { kind, callout } = markup;
  // The kind decides: points left on a text box of another kind are not written.
  if (kind !== "callout" || !callout) return [];
  return [
    ["callout", numberList(callout.points.flatMap(({ x, y }) => [x, y])) || null],
    ["head", callout.ending],
  ];
}

function noteAttributes({ icon, state, stateModel }: NoteMarkup): Attributes {
  // A model on the record wins. Otherwise "Marked" and "Unmarked" belong to the model "Marked",
  // and any other state to "Review". Without a state no model is written at all.
  const model = stateModel ?? (state === "Marked" || state === "Unmarked" ? "Marked" : "Review");
  return [
    ["icon", icon],
    ["state", state],
    ["statemodel", state === null ? null : model],
  ];
}

type Points = ArcMarkup["points"] | readonly ArcMarkup["points"][number][];

/**
 * Gives a list rather than an element or null, so that callers can spread it and no points means
 * no child.
 */
function vertices(points: Points): XmlElement[] {
  return points.length > 0 ? [textElement("vertices", pointListText(points))] : [];
}

function inkList(strokes: readonly Points[]): XmlElement {
  // Strokes without points are dropped, but the ink list itself is written even when none is left.
  const drawn = strokes.filter((stroke) => stroke.length > 0);
  return makeElement(
    "inklist",
    [],
    drawn.map((stroke) => textElement("gesture", pointListText(stroke))),
  );
}

/** The arc as other programs draw it: the curve, then its two radii. */
function arcGestures(markup: ArcMarkup): Points[] {
  // From the vertices as they are written, so that the arc is written the same when it has been read back.
  const [start, through, end] = markup.points.map(({ x, y }) => ({ x: roundTo(x, 6), y: roundTo(y, 6) }));
  const points = [start, through, end] as const;
  // Null when no circle goes through the points; then the curve is written without radii.
  const circle = arcOfThreePoints(points);
  const radii = circle
    ? [
        [start, circle.centre],
        [circle.centre, end],
      ]
    : [];
  return [arcPoints(points), ...radii];
}

/**
 * The caller uses this too and drops the child found here from the kept ones. Both have to agree
 * on the element, or the popup would be written twice.
 */
export function keptPopup({ extras }: NoteMarkup): XmlElement | null {
  return extras?.children.find(({ name }) => localName(name) === "popup") ?? null;
}

const POPUP_GAP = 24;
const POPUP_WIDTH = 180;
const POPUP_HEIGHT = 120;

/** A note's window: the one it was read with, or a new one for an open note. */
function popupElement({ page, position: { x, y }, open }: NoteMarkup, kept: XmlElement | null): XmlElement | null {
  // Only the open state is brought up to date; the place, size and other attributes of a kept
  // popup stay as they were read.
  if (kept) return withAttribute(kept, "open", open ? "yes" : null);
  if (!open) return null;
  // The window stands to the right of the note with its top at the note's height: a note at (100,
  // 500) gets x from 124 to 304 and y from 380 to 500.
  const left = x + POPUP_GAP;
  return makeElement("popup", [
    ["page", page],
    ["rect", rectText({ x1: left, y1: y - POPUP_HEIGHT, x2: left + POPUP_WIDTH, y2: y })],
    ["open", "yes"],
  ]);
}
