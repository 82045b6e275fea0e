import { KERNING } from "../metrics/kerning.generated";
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

/** A face's pairs by character codes. Characters that kern alike are known by one of them, the others by themselves. */
interface KernMap {
  readonly firsts: ReadonlyMap<number, number>;
  readonly seconds: ReadonlyMap<number, number>;
  /** In 1/1000 em, by `pairKey`. */
  readonly adjustments: ReadonlyMap<number, number>;
}

const kernMaps = new Map<string, KernMap>();

function kernMap(face: string): KernMap {
  const known = kernMaps.get(face);
  if (known) return known;
  const { firsts, seconds, groups } = KERNING[face] ?? { firsts: [], seconds: [], groups: [] };
  const adjustments = new Map<number, number>();
  for (const [adjustment, pairs] of groups) {
    for (let at = 0; at < pairs.length; at += 2) {
      adjustments.set(pairKey(pairs.charCodeAt(at), pairs.charCodeAt(at + 1)), adjustment);
    }
  }
  const map = { firsts: byEachCharacter(firsts), seconds: byEachCharacter(seconds), adjustments };
  kernMaps.set(face, map);
  return map;
}

function pairKey(first: number, second: number): number {
  return first * 0x10000 + second;
}

function byEachCharacter(alike: readonly string[]): Map<number, number> {
  return new Map(
    alike.flatMap((characters) => Array.from(characters, (char) => [char.charCodeAt(0), characters.charCodeAt(0)])),
  );
}

/** Letters with marks of their own kern with none. */
export function kerningPair(face: string | null, first: string, second: string): number {
  if (face === null || first.length !== 1 || second.length !== 1) return 0;
  return adjustmentIn(kernMap(face), first.charCodeAt(0), second.charCodeAt(0));
}

function adjustmentIn({ firsts, seconds, adjustments }: KernMap, first: number, second: number): number {
  return adjustments.get(pairKey(firsts.get(first) ?? first, seconds.get(second) ?? second)) ?? 0;
}

/**
 * For each UTF-16 unit of the text, the adjustment in 1/1000 em between it and the next one that is drawn.
 * Soft hyphens are not drawn, so they neither kern nor part a pair.
 */
export function kerningOf(text: string, font: FontSpec): number[] {
  const adjustments = new Array<number>(text.length).fill(0);
  const face = kerningFace(font);
  if (face === null) return adjustments;
  const map = kernMap(face);
  let previous = -1;
  for (let index = 0; index < text.length; index++) {
    if (text[index] === SOFT_HYPHEN) continue;
    if (previous >= 0) adjustments[previous] = adjustmentIn(map, text.charCodeAt(previous), text.charCodeAt(index));
    previous = index;
  }
  return adjustments;
}
