import {
  BLACK,
  type Colour,
  isTransparent,
  parseHexColour,
  RED,
  rectFromQuad,
  rectHeight,
  withAlpha,
} from "@quorvel/core/geometry";
import { pathItem, present } from "../../drawing/drawing-lists/shapes";
import type { DrawingItem, StrokeStyle, TextItem } from "../../drawing/drawing-lists/types";
import { pathFromPoints } from "../../geometry/paths";
import type { RedactMarkup } from "../markupRecord";

/** Where the settings of a redaction mark stand in its data. */
export const REDACT_KEYS = {
  overlayText: "redact.overlayText",
  /** A "#rrggbb" text. */
  textColour: "redact.textColour",
  fontSize: "redact.fontSize",
  align: "redact.align",
  repeat: "redact.repeat",
  kind: "redact.kind",
  preview: "redact.preview",
} as const;

const REDACTION_KINDS = ["text", "page", "search", "area"] as const;

export type RedactionKind = (typeof REDACTION_KINDS)[number];

export interface RedactionStyle {
  /** What was marked: a stretch of text, a whole page, a search hit or an area. */
  readonly kind: RedactionKind;
  readonly fill: Colour;
  readonly overlayText: string;
  readonly textColour: Colour;
  readonly fontSize: number;
  readonly align: "left" | "centre" | "right";
  /** Whether the overlay text fills the area again and again. */
  readonly repeat: boolean;
  /** The text under the mark, as lists show it. */
  readonly preview: string;
}

const DEFAULT_FONT_SIZE = 12;
const MARK_FILL_ALPHA = 0.18;
const MARK_TEXT_OPACITY = 0.85;
const MIN_TEXT_HEIGHT = 4;

export function redactionStyleOf({ data, quads, fillColour }: RedactMarkup): RedactionStyle {
  const text = (key: string) => {
    const value = data[key];
    return typeof value === "string" ? value : "";
  };
  const kind = REDACTION_KINDS.find((name) => name === data[REDACT_KEYS.kind]);
  const fontSize = data[REDACT_KEYS.fontSize];
  const align = data[REDACT_KEYS.align];
  return {
    kind: kind ?? (quads.length > 1 ? "text" : "area"),
    fill: fillColour,
    overlayText: text(REDACT_KEYS.overlayText),
    textColour: parseHexColour(text(REDACT_KEYS.textColour)) ?? RED,
    fontSize: typeof fontSize === "number" && fontSize > 0 && Number.isFinite(fontSize) ? fontSize : DEFAULT_FONT_SIZE,
    align: align === "centre" || align === "right" ? align : "left",
    repeat: data[REDACT_KEYS.repeat] === true,
    preview: text(REDACT_KEYS.preview),
  };
}

/** The mark as it stands over the page until it is applied. */
export function redactionDrawing(markup: RedactMarkup): DrawingItem[] {
  const { quads, fillColour, colour, strokeWidth } = markup;
  const fill = isTransparent(fillColour) ? null : withAlpha(fillColour, MARK_FILL_ALPHA);
  const stroke: StrokeStyle | null = isTransparent(colour)
    ? null
    : { colour, width: Math.max(0, strokeWidth), dashes: null, cap: "butt", join: "miter" };
  const areas = quads.map((quad) => pathItem(markup, pathFromPoints(quad, true), fill, stroke));
  return present<DrawingItem>([...areas, overlayItem(markup)]);
}

function overlayItem(markup: RedactMarkup): TextItem | null {
  const { overlayText, fontSize, textColour, align } = redactionStyleOf(markup);
  if (overlayText === "" || markup.quads.length === 0) return null;
  const box = rectFromQuad(markup.quads[0]);
  const size = Math.min(fontSize, Math.max(MIN_TEXT_HEIGHT, rectHeight(box)));
  return {
    kind: "text",
    text: overlayText,
    box,
    rotation: 0,
    font: { family: "Helvetica", size, colour: isTransparent(textColour) ? BLACK : textColour },
    align,
    verticalAlign: "middle",
    opacity: MARK_TEXT_OPACITY,
  };
}
