/*
 * Reads the border of a markup from its style, dashes and intensity attributes. An unknown style
 * gives a warning and a solid border.
 */
import { type MarkupBorder, SOLID_BORDER } from "../../model/markupRecord";
import { leadingNumber, numbersOf } from "./attributeValues";
import type { SourceElement } from "./sourceElement";

const MAX_DASHES = 16;

/** The record draws the last three as solid; their attribute travels along with it. */
const STYLES: ReadonlyMap<string, MarkupBorder["style"]> = new Map([
  ["", "solid"],
  ["solid", "solid"],
  ["dash", "dashed"],
  ["dashed", "dashed"],
  ["cloudy", "cloudy"],
  ["bevelled", "solid"],
  ["beveled", "solid"],
  ["inset", "solid"],
  ["underline", "solid"],
]);

export function borderStyleName(source: SourceElement): string {
  // A missing attribute gives "", which the table knows as solid, so it causes no warning.
  return source.attribute("style")?.trim().toLowerCase() ?? "";
}

export function readBorder(source: SourceElement): MarkupBorder {
  const style = STYLES.get(borderStyleName(source));
  if (style === undefined) {
    source.warn({ code: "bad-attribute", message: `Unknown border style "${source.attribute("style")}"` });
  }
  // Dashes and intensity are not looked at for a solid border.
  if (style === undefined || style === "solid") return SOLID_BORDER;
  // Unreadable and negative lengths go before the list is cut: "3,-1,x,2" gives [3, 2].
  const dashes = numbersOf(source.attribute("dashes"))
    .filter((length) => length >= 0 && Number.isFinite(length))
    .slice(0, MAX_DASHES);
  // An intensity counts only for a cloudy border and only above 0.
  const intensity = style === "cloudy" ? leadingNumber(source.attribute("intensity")) : null;
  return {
    style,
    ...(dashes.length > 0 && { dashes }),
    ...(intensity !== null && intensity > 0 && { cloudIntensity: intensity }),
  };
}
