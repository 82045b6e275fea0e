/*
 * Reads the fields that free text has beyond other markups, and puts its fringe in order. The
 * default appearance and default style are parsed first, then merged with plain attributes, each
 * field having its own order of precedence. The fringe has a separate function, since the box is
 * worked out from it elsewhere and needs the rotation and stroke width as well.
 */
import { BLACK, parseHexColour, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { type Fringe, fringeOrder, swapFringe } from "../../geometry/bounds/fringe";
import { normaliseLineEnding } from "../../geometry/paths/lineEndings";
import { CUSTOM_DATA_CHILD } from "../../model/kept-extras/customData";
import type { PlainObject } from "../../model/kept-extras/jsonObject";
import type { FreeTextMarkup, MarkupBase, MarkupFont, TextAlign } from "../../model/markupRecord";
import { leadingNumber, pointsOf } from "./attributeValues";
import { alignOf, parseDefaultAppearance, parseDefaultStyle, type TextDefaults } from "./defaultStyles";
import type { SourceElement } from "./sourceElement";

const DEFAULT_SIZE = 12;
/**
 * Larger sizes are cut to this, while unusable ones fall back to DEFAULT_SIZE.
 */
const MAX_SIZE = 1000;

type FreeTextFields = Omit<FreeTextMarkup, keyof MarkupBase | "type" | "box" | "rotation"> &
  Pick<MarkupBase, "colour" | "intent">;

/**
 * Box and rotation are left out of the result because readBox supplies them.
 */
export function readFreeText(source: SourceElement, own: PlainObject, richContents: string | null): FreeTextFields {
  const appearance = parseDefaultAppearance(styleText(source, "defaultappearance"));
  const style = parseDefaultStyle(styleText(source, "defaultstyle"));
  const intent = source.attribute("IT");
  const isCallout = intent === "FreeTextCallout";
  const isTypewriter = intent === "FreeTextTypeWriter";
  // Private data is unchecked, so anything but the three known words counts as "none".
  const { autoSize } = own;
  // The markup's colour comes from the default appearance and the font's from the default style
  // first, so red in the one and blue in the other give a red markup with blue text. The callout
  // and typewriter intents become the kind, and the intent itself is cleared so that it isn't held
  // twice.
  return {
    colour: own.noBorder ? TRANSPARENT : (appearance.colour ?? BLACK),
    intent: isCallout || isTypewriter ? null : intent,
    kind: isCallout ? "callout" : isTypewriter ? "typewriter" : "plain",
    callout: isCallout ? readCallout(source) : null,
    font: readFont(source, style, appearance),
    align: readAlign(source, style, richContents),
    verticalAlign: style.verticalAlign ?? "top",
    autoSize: autoSize === "auto" || autoSize === "fixed-width" || autoSize === "fixed-height" ? autoSize : "none",
  };
}

/**
 * The child element wins over an attribute of the same name; the empty string lets the parsers run
 * without a null check.
 */
function styleText(source: SourceElement, name: string): string {
  return source.childText(name) ?? source.attribute(name) ?? "";
}

function readCallout(source: SourceElement): FreeTextMarkup["callout"] {
  const points = source.attribute("callout");
  // The kind stays "callout" even when there are no points to read.
  if (points === null) return null;
  return { points: pointsOf(points), ending: normaliseLineEnding(source.attribute("head") ?? "OpenArrow") };
}

function readFont(source: SourceElement, style: TextDefaults, appearance: TextDefaults): MarkupFont {
  // The first source that gives a number wins, even if it is unusable: a style size of 0 ends as
  // 12 and doesn't fall back to the appearance. A size of 1500 becomes 1000.
  const size = style.size ?? appearance.size ?? leadingNumber(source.attribute("FontSize")) ?? DEFAULT_SIZE;
  const textColour = parseHexColour(source.attribute("TextColor")?.trim() ?? "");
  // The flags are left out when they don't hold, so a plain font has no bold key. Underline and
  // strikeout are taken from the default style alone.
  return {
    family: style.family ?? appearance.family ?? "Helvetica",
    size: size > 0 && Number.isFinite(size) ? Math.min(size, MAX_SIZE) : DEFAULT_SIZE,
    colour: style.colour ?? textColour ?? appearance.colour ?? BLACK,
    ...((style.bold ?? appearance.bold) && { bold: true }),
    ...((style.italic ?? appearance.italic) && { italic: true }),
    ...(style.underline && { underline: true }),
    ...(style.strikeout && { strikeout: true }),
  };
}

function readAlign(source: SourceElement, style: TextDefaults, richContents: string | null): TextAlign {
  // The rich text is searched only when the default style names no alignment, and only its first
  // text-align counts.
  const inRichText = style.align ? null : /text-align\s*:\s*([\w-]+)/i.exec(richContents ?? "");
  // Justified text is settled before the justification attribute is looked at, so "justify" wins
  // over justification="left". Other alignments found in the rich text are ignored.
  if (style.align === "justify" || (inRichText && alignOf(inRichText[1]) === "justify")) return "justify";
  const justification = source.attribute("justification");
  return justification === null ? (style.align ?? "left") : alignOf(justification);
}

/** The fringe with its top at the larger y, whichever way the writing program put it. */
export function freeTextFringe(
  source: SourceElement,
  rect: Rect | null,
  fringe: Fringe | null,
  strokeWidth: number,
  rotation: number,
  swappingProducer: boolean,
): Fringe | null {
  if (!rect || !fringe) return fringe;
  // Any one of these marks is enough to count the writer as one that may swap top and bottom;
  // fringeOrder weighs that against the geometry.
  const swappedWriter =
    swappingProducer ||
    source.attribute("TextColor") !== null ||
    source.attribute("FontSize") !== null ||
    source.child(CUSTOM_DATA_CHILD) !== null;
  const calloutPoints = pointsOf(source.attribute("callout"));
  const order = fringeOrder({ fringe, swappedWriter, rect, calloutPoints, strokeWidth, rotation });
  return order === "swapped" ? swapFringe(fringe) : fringe;
}
