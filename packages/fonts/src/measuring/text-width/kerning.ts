import { KERNING } from "../metrics";
import { metricsFamily } from "./families";
import { type FontSpec, fontWeight } from "./fontSpec";

export const SOFT_HYPHEN = "\u00ad";
/** Inter has kerning of two weights; from here on text takes that of the bold one. */
const INTER_BOLD_KERNING = 550;

/** The key of the font's pairs in `KERNING`. */
export function kerningFace(font: FontSpec): string | null {
  const family = metricsFamily(font.family);
  if (family === "other") return null;
  if (family === "helvetica") return font.bold ? "helvetica-bold" : "helvetica";
  if (family === "inter") return fontWeight(font) >= INTER_BOLD_KERNING ? "inter-bold" : "inter";
  const style = `${font.bold ? "bold" : ""}${font.italic ? "italic" : ""}`;
  const face = style ? `${family}-${style}` : family;
  return face in KERNING ? face : null;
}

const kernMaps = new Map<string, ReadonlyMap<string, number>>();

/** The adjustments of a face in 1/1000 em, by the two characters written together. */
export function kernMap(face: string): ReadonlyMap<string, number> {
  const known = kernMaps.get(face);
  if (known) return known;
  const adjustments = new Map<string, number>();
  for (const [adjustment, pairs] of KERNING[face] ?? []) {
    for (let at = 0; at < pairs.length; at += 2) adjustments.set(pairs.slice(at, at + 2), adjustment);
  }
  kernMaps.set(face, adjustments);
  return adjustments;
}

export function kerningPair(face: string | null, first: string, second: string): number {
  return face === null ? 0 : (kernMap(face).get(first + second) ?? 0);
}

/**
 * For each UTF-16 unit of the text, the adjustment in 1/1000 em between it and the next one that is drawn.
 * Soft hyphens are not drawn, so they neither kern nor part a pair.
 */
export function kerningOf(text: string, font: FontSpec): number[] {
  const adjustments = new Array<number>(text.length).fill(0);
  const face = kerningFace(font);
  if (face === null) return adjustments;
  let previous = -1;
  for (let index = 0; index < text.length; index++) {
    if (text[index] === SOFT_HYPHEN) continue;
    if (previous >= 0) adjustments[previous] = kerningPair(face, text[previous], text[index]);
    previous = index;
  }
  return adjustments;
}
