import { parseHexColour, RED } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { REDACT_KEYS } from "../dataKeys";
import type { RedactMarkup } from "../markupRecord";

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
