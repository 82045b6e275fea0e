import { colourFromPdf, toHexColour } from "@quorvel/core/geometry/colour";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { quadsToQuadPoints } from "@quorvel/core/geometry/quad";
import { rectCorners } from "@quorvel/core/geometry/rect";
import { attributeOf, childNamed, makeElement, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import { isAxisAlignedRectangle } from "../geometry/bounds/boxKinds";
import { type RedactionKind, redactionStyleOf } from "../model/data-records/redaction";
import { REDACT_KEYS } from "../model/dataKeys";
import type { MarkupData, PlainValue, RedactMarkup } from "../model/markupRecord";
// Not from the index there: it needs this module.
import { colourOperands, numberList, numberText } from "../model/numberTexts";

/** What the XFDF element of a redaction mark holds beyond what every markup's does. */
export function redactionXfdf(markup: RedactMarkup): {
  readonly attributes: readonly (readonly [name: string, value: string])[];
  readonly children: readonly XmlElement[];
} {
  const { kind, overlayText, repeat, align, textColour, fontSize } = redactionStyleOf(markup);
  const attributes: [string, string][] = [];
  if (needsCoords(kind, markup.quads)) attributes.push(["coords", numberList(quadsToQuadPoints(markup.quads))]);
  if (overlayText) attributes.push(["overlay-text", overlayText]);
  if (repeat) attributes.push(["overlay-text-repeat", "true"]);
  if (align !== "left") attributes.push(["justification", align === "centre" ? "Centered" : "Right-justified"]);
  const appearance = `${colourOperands(textColour)} rg /Helv ${numberText(fontSize)} Tf`;
  return { attributes, children: [makeElement("defaultappearance", [], [appearance])] };
}

/** The rect says it all for an upright area; a turned one would come back larger than it was. */
function needsCoords(kind: RedactionKind, quads: readonly Quad[]): boolean {
  if (kind === "text" || kind === "search") return quads.length > 0;
  return quads.length > 1 || (quads.length === 1 && !isAxisAlignedRectangle(quads[0]));
}

/** The quads and data of a redaction mark, from what the element gave so far; `rect` stands in for missing quads. */
export function readRedactionXfdf(
  element: XmlElement,
  quads: readonly Quad[],
  rect: Rect,
  data: MarkupData,
): { readonly quads: readonly Quad[]; readonly data: MarkupData } {
  const hasQuads = quads.length > 0;
  const read = { ...data, ...readOverlay(element), ...readAppearance(element) };
  const kind = data[REDACT_KEYS.kind] ?? (hasQuads ? "text" : "area");
  return { quads: hasQuads ? quads : [rectCorners(rect)], data: { ...read, [REDACT_KEYS.kind]: kind } };
}

function readOverlay(element: XmlElement): Record<string, PlainValue> {
  const text = attributeOf(element, "overlay-text");
  const repeat = attributeOf(element, "overlay-text-repeat");
  const justification = attributeOf(element, "justification");
  return {
    ...(text !== null && { [REDACT_KEYS.overlayText]: text }),
    ...(repeat !== null && { [REDACT_KEYS.repeat]: /^(true|yes|1)$/i.test(repeat) }),
    ...(justification !== null && { [REDACT_KEYS.align]: alignmentOf(justification) }),
  };
}

function alignmentOf(justification: string): "left" | "centre" | "right" {
  if (/^cent/i.test(justification)) return "centre";
  return /^right/i.test(justification) ? "right" : "left";
}

function readAppearance(element: XmlElement): Record<string, PlainValue> {
  const child = childNamed(element, "defaultappearance");
  const tokens = child
    ? textOf(child)
        .trim()
        .split(/\s+|(?=\/)/)
    : [];
  const colour = operandsBefore(tokens, "rg", 3);
  const size = operandsBefore(tokens, "Tf", 1)?.[0] ?? 0;
  return {
    ...(colour && { [REDACT_KEYS.textColour]: toHexColour(colourFromPdf(colour)) }),
    ...(size > 0 && { [REDACT_KEYS.fontSize]: size }),
  };
}

/** The numbers before the first such operator; null when one is missing or no number. */
function operandsBefore(tokens: readonly string[], operator: string, count: number): number[] | null {
  const end = tokens.indexOf(operator);
  if (end < count) return null;
  const numbers = tokens.slice(end - count, end).map(Number);
  return numbers.every(Number.isFinite) ? numbers : null;
}
